import { below, collapse, driveOf, foldPath, isDrivePath, windowsPath } from './paths.ts';
import { wildcardMatches } from './wildcard.ts';

/** What the guard may know of the file system. Paths are absolute, with forward slashes. */
export interface Disk {
  /** A link's target as it is stored; null for anything else. */
  readLink(path: string): string | null;
  /** The names in a folder; null for anything else. */
  list(folder: string): string[] | null;
  /** What the disk itself calls the part of a path that exists, with the rest as it is written. */
  ownName(path: string): string;
  /** Whether even a reading git command may start a program there, or show files from elsewhere. */
  gitIsMisled?(folder: string): boolean;
  /** All files that the repository there keeps, as absolute paths; null when that cannot be told. */
  trackedFiles?(folder: string): string[] | null;
  /** The names in a folder that may be folders themselves. */
  folders?(folder: string): string[] | null;
}

/** Where a path leads. */
export interface Place {
  /** Absolute, with no link followed. Rules are tried on this and on `real`. */
  written: string;
  /** By the disk's own names, as far as it exists. */
  real: string;
  /** Below the project's real root; null outside it. */
  relative: string | null;
}

const MAX_PATH = 4096;
const MAX_LINKS = 40;
const MAX_MATCHES = 2000;
const MAX_WALKED = 1000;
const MAX_SEEN = 5000;
/** Folders of others' code and of tests, whose keys are no secrets. */
const FOREIGN =
  /^(?:\.git|node_modules|vendor|site-packages|\.?venv|dist|build|target|tests?|__tests__|spec|testdata|fixtures|examples?)$/i;

export interface PlacesOptions {
  root?: string | undefined;
  home?: string | undefined;
  /** Whether the paths are those of a Windows computer. */
  windows: boolean;
  /** Without it paths are judged by their text. */
  disk?: Disk | undefined;
  /** Further folders, whose network shares are known as well. */
  known?: readonly string[];
}

/** How Git's bash and its relatives write a drive. */
const UNIX_DRIVE = /^\/(?:cygdrive\/|mnt\/)?([a-z])(?=\/|$)/i;
/** `env:NAME` and the like. After a colon and a blank comes an ordinary text, not a name. */
const PROVIDER = /^\w+:(?!\s)|::/;
/** Names of files that no rule would know. */
const DISGUISED = /^[\\/]{2}[^\s\\/]+[\\/]|\bfilesystem::|::\$|^\w{2,}:[\\/](?![\\/])/i;

/** Resolves the paths of one call. */
export function createPlaces({ root: projectRoot, home: homeFolder, windows, disk, known = [] }: PlacesOptions) {
  const slashed = (path: string) => (windows ? path.replaceAll('\\', '/') : path);
  const drive = (path: string) => (windows ? driveOf(path) : '');
  const settled = (path: string) => collapse(path, drive(path));
  const home = homeFolder ? settled(slashed(homeFolder)) : null;
  const root = projectRoot ? settled(slashed(projectRoot)) : null;
  const shares = [projectRoot, homeFolder, ...known].map((path) => drive(slashed(path ?? '')));

  function absolute(path: string, base: string | null): string | null {
    if (path.includes('\0')) return null;
    if (windows) return windowsPath(path, base, shares);
    if (path.startsWith('/')) return path;
    return base === null ? null : `${base}/${path}`;
  }

  /** As the system walks it: `..` after a link climbs from the link's target, and a link to nothing still counts. */
  function follow(path: string): string | null {
    if (path.length > MAX_PATH) return null;
    let start = drive(path);
    let walked: string[] = [];
    const ahead = path.slice(start.length).split('/').reverse();
    for (let links = 0, name = ahead.pop(); name !== undefined; name = ahead.pop()) {
      if (name === '..') walked.pop();
      if (name === '' || name === '.' || name === '..') continue;
      const link = disk?.readLink(`${start}/${[...walked, name].join('/')}`);
      if (!link) {
        walked.push(name);
        continue;
      }
      const target = windows && /^([a-z]:)?[\\/]/i.test(link) ? windowsPath(link, `${start}/`, shares) : link;
      if (++links > MAX_LINKS || target === null) return null;
      const onto = drive(target);
      if (onto) start = onto;
      if (onto || target.startsWith('/')) walked = [];
      ahead.push(...slashed(target.slice(onto.length)).split('/').reverse());
    }
    const followed = `${start}/${walked.join('/')}`;
    return disk ? settled(slashed(disk.ownName(followed))) : followed;
  }

  const realRoot = root && follow(root);
  if (realRoot) shares.push(drive(realRoot));

  /** What a path may mean, null for what cannot be known. */
  function meaningsOf(path: string, base: string | null): (string | null)[] {
    const plain = absolute(path, base);
    if (!windows) return [plain];
    const [unixDrive, letter] = UNIX_DRIVE.exec(path) ?? [];
    if (unixDrive) return [plain, absolute(`${letter}:/${path.slice(unixDrive.length)}`, base)];
    const colon = path.indexOf(':', isDrivePath(path) ? 2 : 0);
    if (plain !== null || colon < 0) return [plain];
    // The stream of a file, or a path behind its provider's name.
    const file = absolute(path.slice(0, colon), base);
    const isStream = file !== null && existsAt(file);
    const inner = /::(.+)$/s.exec(path)?.[1];
    return [
      ...(file === null || isStream || PROVIDER.test(path) ? [null] : []),
      ...(file === null ? [] : [file]),
      ...(inner ? [absolute(inner, base)] : []),
    ];
  }

  /**
   * Every place that a path may mean, null for one that cannot be known. Programs differ on whether they resolve `..`
   * before or after links, so such a path has two.
   */
  function locate(path: string, base = root): (Place | null)[] {
    return meaningsOf(path, base).flatMap((joined) => {
      if (joined === null) return [null];
      const written = settled(joined);
      const reals = new Set(joined.includes('..') ? [follow(written), follow(joined)] : [follow(written)]);
      return [...reals].map((real) =>
        real === null ? null : { written, real, relative: realRoot === null ? null : below(realRoot, real) },
      );
    });
  }

  /** Whether a file may be meant by a name that no rule can be tried on. */
  const isDisguised = (path: string): boolean => windows && DISGUISED.test(path);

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

  function existsAt(path: string): boolean {
    const cut = path.lastIndexOf('/') + 1;
    const name = foldPath(path.slice(cut));
    return !disk || (list(path.slice(0, cut)) ?? []).some((one) => foldPath(one) === name);
  }

  /** Without a disk everything may exist. */
  const exists = ({ real }: Place): boolean => existsAt(real);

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

  /** A file below a folder by its path from there. The nearest names must do, since most projects hold more. */
  function findBelow(top: string, isMeant: (path: string) => boolean, skipped = FOREIGN): string | undefined {
    const folders = [top];
    let seen = 0;
    for (const folder of folders) {
      const inner = disk?.folders && new Set(disk.folders(folder));
      for (const name of list(folder) ?? []) {
        if (++seen > MAX_SEEN) return undefined;
        if (skipped.test(name)) continue;
        const path = `${folder}/${name}`;
        if (isMeant(path.slice(top.length + 1)) && list(path) === null) return path;
        if (inner?.has(name) ?? true) folders.push(path);
      }
    }
    return undefined;
  }

  const trackedFiles = ({ real }: Place) => disk?.trackedFiles?.(real) ?? null;

  const repositories = new Map<string, boolean>();

  function gitIsMisled({ real }: Place): boolean {
    if (!repositories.has(real)) repositories.set(real, disk?.gitIsMisled?.(real) ?? false);
    return repositories.get(real) === true;
  }

  return {
    ...{ root, realRoot, home, windows, locate, expand, fromHome, isDisguised },
    /** Where a path that begins with a slash starts. */
    top: `${drive(root ?? '')}/`,
    ...{ list, exists, allBelow, findBelow, trackedFiles, gitIsMisled },
  };
}

export type Places = ReturnType<typeof createPlaces>;
