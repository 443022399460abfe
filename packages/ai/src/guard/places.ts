import { below, collapse, isDrivePath } from './paths.ts';
import { wildcardMatches } from './wildcard.ts';

/** What the guard may know of the file system. Paths are absolute, with forward slashes. */
export interface Disk {
  /** A link's target as it is stored; null for anything else. */
  readLink(path: string): string | null;
  /** The names in a folder; null for anything else. */
  list(folder: string): string[] | null;
  /** Whether even a reading git command may start a program there, or show files from elsewhere. */
  gitIsMisled?(folder: string): boolean;
  /** All files that the repository there keeps, as absolute paths; null when that cannot be told. */
  trackedFiles?(folder: string): string[] | null;
}

/** Where a path leads. */
export interface Place {
  /** Absolute, with no link followed. Rules are tried on this and on `real`. */
  written: string;
  real: string;
  /** Below the project's real root; null outside it. */
  relative: string | null;
}

const MAX_PATH = 4096;
const MAX_LINKS = 40;
const MAX_MATCHES = 2000;
const MAX_WALKED = 1000;

/** Resolves the paths of one call. Without a disk they are judged by their text. */
export function createPlaces(projectRoot: string | undefined, homeFolder: string | undefined, disk?: Disk) {
  const windows = isDrivePath(projectRoot || homeFolder || '');
  const slashed = (path: string) => (windows ? path.replaceAll('\\', '/') : path);
  const home = homeFolder ? collapse(slashed(homeFolder)) : null;
  const root = projectRoot ? collapse(slashed(projectRoot)) : null;

  function absolute(path: string, base: string | null): string | null {
    const text = slashed(path);
    if (text.includes('\0')) return null;
    if (windows && isDrivePath(text)) return text;
    // A share, a device, another drive's current folder or a PowerShell provider.
    if (windows && /^(\/\/|\w+:)/.test(text)) return null;
    if (text.startsWith('/')) return windows ? `${(base ?? 'c:').slice(0, 2)}${text}` : text;
    return base === null ? null : `${base}/${text}`;
  }

  /** As the system walks it: `..` after a link climbs from the link's target, and a link to nothing still counts. */
  function follow(path: string): string | null {
    if (path.length > MAX_PATH) return null;
    let drive = windows ? path.slice(0, 2).toLowerCase() : '';
    let walked: string[] = [];
    const ahead = path.slice(drive.length).split('/').reverse();
    for (let links = 0, name = ahead.pop(); name !== undefined; name = ahead.pop()) {
      if (name === '..') walked.pop();
      if (name === '' || name === '.' || name === '..') continue;
      const link = disk?.readLink(`${drive}/${[...walked, name].join('/')}`);
      if (!link) {
        walked.push(name);
        continue;
      }
      let target = slashed(link);
      if (++links > MAX_LINKS || (windows && target.startsWith('//'))) return null;
      if (windows && isDrivePath(target)) [drive, target] = [target.slice(0, 2).toLowerCase(), target.slice(2)];
      if (target.startsWith('/')) walked = [];
      ahead.push(...target.split('/').reverse());
    }
    return `${drive}/${walked.join('/')}`;
  }

  const realRoot = root && follow(root);

  /**
   * Every place that a path may mean, null for one that cannot be known. Programs differ on whether they resolve `..`
   * before or after links, so such a path has two.
   */
  function locate(path: string, base = root): (Place | null)[] {
    const joined = absolute(path, base);
    if (joined === null) return [null];
    const written = collapse(joined);
    const reals = new Set(joined.includes('..') ? [follow(written), follow(joined)] : [follow(written)]);
    return [...reals].map((real) =>
      real === null ? null : { written, real, relative: realRoot === null ? null : below(realRoot, real) },
    );
  }

  /** At least the names that a shell wildcard stands for, spelled like the pattern; null when that cannot be told. */
  function expand(pattern: string, base: string): string[] | null {
    if (!disk || pattern.includes('**')) return null;
    let found = [''];
    for (const [index, segment] of pattern.split('/').entries()) {
      const loose = segment.replace(/\[.*/s, '*').replaceAll('?', '*').toLowerCase();
      found = found.flatMap((start) => {
        const folder = index === 0 ? '' : `${start}/`;
        if (!loose.includes('*')) return folder + segment;
        return ['..', ...(disk.list(absolute(folder, base) ?? '') ?? [])]
          .filter(
            (name) => (!name.startsWith('.') || loose.startsWith('.')) && wildcardMatches(loose, name.toLowerCase()),
          )
          .map((name) => folder + name);
      });
      if (found.length > MAX_MATCHES) return null;
    }
    return found;
  }

  /** A leading `~` as the home folder; null when that is unknown or somebody else's. */
  function fromHome(path: string): string | null {
    if (!path.startsWith('~')) return path;
    return home !== null && /^~($|[/\\])/.test(path) ? home + path.slice(1) : null;
  }

  const list = (folder: string) => disk?.list(folder) ?? null;

  /** Without a disk everything may exist. */
  function exists({ real }: Place): boolean {
    const cut = real.lastIndexOf('/') + 1;
    return (
      !disk || (list(real.slice(0, cut)) ?? []).some((name) => name.toLowerCase() === real.slice(cut).toLowerCase())
    );
  }

  /** The path and all that lies below it; null when that is too much to look at. */
  function allBelow(top: string): string[] | null {
    const paths = [top];
    for (const path of paths) {
      const names = list(path) ?? [];
      if (paths.length + names.length > MAX_WALKED) return null;
      paths.push(...names.map((name) => `${path}/${name}`));
    }
    return paths;
  }

  const trackedFiles = ({ real }: Place) => disk?.trackedFiles?.(real) ?? null;

  const repositories = new Map<string, boolean>();

  function gitIsMisled({ real }: Place): boolean {
    if (!repositories.has(real)) repositories.set(real, disk?.gitIsMisled?.(real) ?? false);
    return repositories.get(real) === true;
  }

  return {
    ...{ root, realRoot, home, windows, locate, expand, fromHome },
    ...{ list, exists, allBelow, trackedFiles, gitIsMisled },
  };
}

export type Places = ReturnType<typeof createPlaces>;
