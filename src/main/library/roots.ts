import { existsSync, realpathSync } from 'node:fs';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { isAway, isFolder, isMounted, namesIn, requireFolder } from '../regular-files/index.ts';

export interface RootPorts {
  /** The folder that the user chose, from the settings. */
  chosen(): string | undefined;
  /** Whether a disk showed in that folder when it was open last. */
  hadDisk?(): boolean;
  /** The library folder of someone who has chosen none. */
  standard(): string;
  toDiskPath(path: string): string;
  /** Whether a page may follow no link out of the library: it is a phone's, or works for bots. */
  staysInside?(page: number): boolean;
}

/** One load of a page: after a reload it is another one. */
export interface PageLoad {
  readonly page: number;
  readonly load: number;
}

/** Where a path really leads; what does not exist yet would stand in its folder. */
function realPath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    const folder = dirname(path);
    return folder === path ? path : join(realPath(folder), basename(path));
  }
}

/** What the disk calls a place in a library, in lower case. Links lead there too, and short names on Windows. */
export const plainPathIn = (root: string, place: string): string =>
  relative(realPath(root), realPath(place)).split(sep).join('/').toLowerCase();

/** No disk takes a longer one. */
const LONGEST_NAME = 255;

const isWithin = (path: string, root: string) =>
  path === root || path.startsWith(root.endsWith(sep) ? root : root + sep);

export const hasSets = (root: string) =>
  namesIn(root)?.some((name) => existsSync(join(root, name, '.set.json'))) === true;

/** Which folder library paths belong to, for the whole process and for each page. */
export function createRoots(ports: RootPorts) {
  const { chosen, hadDisk = () => false, standard, toDiskPath, staysInside = () => false } = ports;
  let current: string | null = null;
  let mayReturn = false;
  /**
   * The root that each load of a page was given. When the user chooses another library, the last saves of the other
   * windows arrive while they reload, and they belong to the former one.
   */
  const given = new Map<number, Map<number, string>>();
  /** Libraries in which something goes on that no choice of another one ends. No page has its loads. */
  const kept: string[] = [];
  const givenTo = (asker?: PageLoad) => asker && (kept[-asker.load - 1] ?? given.get(asker.page)?.get(asker.load));

  function give({ page, load }: PageLoad, root: string): string {
    current = resolve(root);
    const loads = given.get(page) ?? new Map();
    given.set(page, loads.set(load, current));
    return current;
  }

  function stored(): string {
    const path = chosen();
    if (!path || !isFolder(path)) return standard();
    // Where the disk was, its empty folder stays. Somebody may also have moved the library from the disk into that.
    const isLeft = !isMounted(path) && hadDisk() && !hasSets(path);
    return isLeft ? standard() : resolve(path);
  }

  /** Where a page begins that asks for the first time. No other library takes the place of one that has gone away. */
  function firstFor(asker: PageLoad): string {
    const root = resolve(stored());
    if (current !== null && current !== root && root === resolve(standard())) requireFolder(current);
    // Who writes in a library that stands in for another is asked first, also when a phone connects meanwhile.
    return give(asker, current === null || mayReturn ? root : current);
  }

  function rootFor(asker?: PageLoad): string {
    const root = givenTo(asker) ?? current;
    if (!root) throw new Error(tx('尚未打开书库'));
    return root;
  }

  function place(rel: string, asker?: PageLoad): string {
    const root = rootFor(asker);
    if (rel.includes('\0')) throw outside(rel);
    if (rel.split(/[\\/]/).some((name) => name.length > LONGEST_NAME))
      throw new Error(tx('名字太长了，请换一个短一些的'));
    const path = resolve(root, toDiskPath(rel));
    if (!isWithin(path, root)) throw outside(rel);
    if (asker && staysInside(asker.page) && !isWithin(realPath(path), realPath(root))) throw outside(rel);
    return path;
  }

  return {
    current: () => current,
    /** Where the library is, also before any window has opened it. */
    resolved: () => current ?? stored(),
    /** The same for a page, which may still work in a library that has been left. */
    of: (asker: PageLoad): string => givenTo(asker) ?? current ?? stored(),
    /** Whether the disk of the chosen library has come back, while another one stands in for it. */
    hasReturned: () => current !== null && resolve(stored()) !== current,
    /** Lets the next page that opens have it. */
    goBack(): void {
      mayReturn = true;
    },
    /** The user's library while its folder can't be found, whether or not another one stands in. */
    missing(): string | undefined {
      const path = chosen();
      const root = current ?? stored();
      if (path && resolve(path) !== root) return path;
      return isAway(root) ? root : undefined;
    },
    /** Gives a page the stored root, which becomes that of the process. Who has one already goes on with it. */
    open: (asker: PageLoad) => givenTo(asker) ?? firstFor(asker),
    choose: (asker: PageLoad, root: string) => give(asker, root),
    /** Whoever goes on for a page in its present library, whatever is chosen there. */
    stay<A extends PageLoad>(asker: A, root = givenTo(asker) ?? current): A {
      if (root === null) return asker;
      if (!kept.includes(root)) kept.push(root);
      return { ...asker, load: -kept.indexOf(root) - 1 };
    },
    knows: (page: number) => given.has(page),
    forget: (page: number) => void given.delete(page),
    /** Whether a page still works in a library that has been left. */
    isBehind: (asker: PageLoad) => (givenTo(asker) ?? current) !== current,
    /** The absolute place of a library path; throws when it is outside the library. */
    place,
    /** The same for what will be replaced, moved or removed, which the root itself must never be. */
    placeBelow(rel: string, asker?: PageLoad): string {
      const path = place(rel, asker);
      if (path === rootFor(asker)) throw outside(rel);
      return path;
    },
    /** Where a library path leads that leaves the library by a link; else null. */
    linkTarget(rel: string, asker?: PageLoad): string | null {
      const target = realPath(place(rel, asker));
      return isWithin(target, realPath(rootFor(asker))) ? null : target;
    },
  };
}

export type Roots = ReturnType<typeof createRoots>;

const outside = (rel: string) => new Error(tx('路径越界：{rel}', { rel }));
