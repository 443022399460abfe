/*
 * Finds, reserves, lists and trashes music projects from two sources: the folders in the library
 * and a stored list of what was opened. `open`, `dirOf`, `touch` and `trash` let a path through
 * only if `known` accepts it, while `picked` and `adopt` check the file itself. Reserving claims a
 * folder and a list entry but writes no project, so an entry can be missing on disk until the
 * engine saves it; `forget` undoes such a claim. The list is read from its file at each question,
 * so no copy is held here.
 */
import { existsSync, mkdirSync, rmdirSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type { MusicOpen, MusicProjectEntry } from '@lumivane/core/channels';
import { fromDiskName, toDiskName } from '../../disk-names/index.ts';
import { statOf } from '../../regular-files/index.ts';
import { inOrder, makeFolder } from '../../save/index.ts';
import { isInside } from '../../workspace/index.ts';
import { cacheRootIn, openingOf } from '../opening.ts';
import { type Entry, isProjectName, PROJECT_EXT, storedList, titleOf } from './list.ts';
import { shortName, slug } from './names.ts';

export { isProjectName, PROJECT_EXT } from './list.ts';

/** In the library folder; each project made here has a folder of its own in it. */
export const MUSIC_DIR = '.music';

export interface ProjectsOptions {
  /**
   * Both folders are asked for at each use, so a library that changes while the program runs is
   * followed.
   */
  vaultRoot(): string;
  userData(): string;
  /** The name of a project without a title. */
  untitled(): string;
  /** Closes a project in the engine for everybody, or it would be written again where it has been taken away. */
  closeProject(path: string): Promise<void>;
  now?(): number;
}

/**
 * Song.tessik.json has its history in Song.tessik.history.json, which doesn't end like a project
 * and so is never listed as one.
 */
const historyOf = (project: string) => project.replace(/\.json$/i, '.history.json');

/**
 * rmdirSync refuses a folder with something in it, and that refusal is what protects recordings
 * and other files here.
 */
function removeIfEmpty(folder: string): void {
  try {
    rmdirSync(folder);
  } catch {}
}

export type Projects = ReturnType<typeof createProjects>;

/** Where music projects live and which were opened lately. No path is used that it doesn't know. */
export function createProjects({ vaultRoot, userData, untitled, closeProject, now = Date.now }: ProjectsOptions) {
  const home = () => join(resolve(vaultRoot()), MUSIC_DIR);
  const stored = storedList(() => join(userData(), 'music.json'));
  // Exactly one folder deep: .music/Song/Song.tessik.json is here, .music/Song.tessik.json and
  // .music/a/b/Song.tessik.json are not.
  const isHere = (path: string) => dirname(dirname(path)) === home();
  const openingAt = (path: string): MusicOpen => openingOf(cacheRootIn(userData()), path);

  // The file needn't exist, since a reserved project has none yet. The path is resolved before it
  // is compared, so that '..' can't lead out of the library.
  function known(path: unknown): path is string {
    if (typeof path !== 'string' || !isProjectName(path)) return false;
    const place = resolve(path);
    return isHere(place) || stored.find(place) !== undefined;
  }

  function placeOf(path: unknown): string {
    if (!known(path)) throw new Error('not a known music project');
    return resolve(path);
  }

  async function inFolder(folder: string): Promise<Entry[]> {
    const names = (await readdir(folder).catch(() => [])).filter(isProjectName);
    const found = names.map(async (name) => {
      const path = join(folder, name);
      const info = await stat(path).catch(() => null);
      // Only what is surely not a file is dropped. If stat fails, the entry stays with 0 as its
      // time and sorts last.
      if (info && !info.isFile()) return [];
      return [{ path, title: fromDiskName(titleOf(path)), opened: info?.mtimeMs ?? 0 }];
    });
    return (await Promise.all(found)).flat();
  }

  async function scan(): Promise<Entry[]> {
    // A library without a music folder gives an empty list. Folders that begin with a dot are
    // passed over.
    const folders = (await readdir(home()).catch(() => [])).filter((name) => !name.startsWith('.'));
    return (await Promise.all(folders.map((name) => inFolder(join(home(), name))))).flat();
  }

  async function list(): Promise<MusicProjectEntry[]> {
    const entries = stored.entries();
    const listed = new Set(entries.map(({ path }) => path));
    // A project in both sources is taken from the stored list, which has the title given by the
    // user and the time it was opened; the scan knows just the file's name and its last change.
    const all = [...entries, ...(await scan()).filter(({ path }) => !listed.has(path))];
    const rows = all.map(async (entry) => ({
      ...entry,
      external: !isInside(entry.path, home()),
      missing: !(await stat(entry.path).catch(() => null)),
    }));
    return (await Promise.all(rows)).sort((one, other) => other.opened - one.opened);
  }

  /** Takes a free name; the engine writes the project there. */
  async function reserve(title: unknown): Promise<MusicOpen & { title: string }> {
    // The word for an untitled project goes through slug too, and 'Untitled' steps in if nothing
    // of it is left.
    const base = slug(title, slug(untitled(), 'Untitled'));
    await makeFolder(home());
    let name = base;
    // With Song and Song 2 taken, the third is Song 3. There is no await from here to mkdirSync,
    // so two calls in this process can't settle on the same name.
    for (let n = 2; existsSync(join(home(), toDiskName(name))); n += 1) name = `${base} ${n}`;
    const folder = join(home(), toDiskName(name));
    mkdirSync(folder);
    const path = join(folder, toDiskName(`${name}${PROJECT_EXT}`));
    try {
      stored.putFirst({ path, title: name, opened: now() });
    } catch (error) {
      // Without its list entry the folder would keep the name taken for nothing.
      removeIfEmpty(folder);
      throw error;
    }
    return { ...openingAt(path), title: name };
  }

  function picked(path: string): MusicOpen {
    if (!isProjectName(path) || !statOf(path)?.isFile()) throw new Error('not a music project file');
    return openingAt(path);
  }

  /** Lists a file that the user has picked in a dialog. */
  function adopt(path: string): MusicOpen {
    const opening = picked(path);
    // Picking a listed project again keeps the title it has there.
    const title = stored.find(opening.path)?.title ?? fromDiskName(titleOf(opening.path));
    stored.putFirst({ path: opening.path, title, opened: now() });
    return opening;
  }

  function touch(project: unknown, title?: unknown): void {
    const path = placeOf(project);
    // Cut by code points, so no surrogate pair is split. A title that is blank or no string leaves
    // the former one.
    const given = typeof title === 'string' ? [...title.trim()].slice(0, 200).join('') : '';
    const former = stored.find(path)?.title ?? fromDiskName(titleOf(path));
    stored.putFirst({ path, title: given || former, opened: now() });
  }

  /** What was reserved and never made leaves no folder behind. */
  function forget(project: string): void {
    const path = resolve(project);
    stored.remove(path);
    // A folder that holds a saved project isn't empty and stays.
    if (isHere(path)) removeIfEmpty(dirname(path));
  }

  /** Other arrangements of the song keep their folder, and with it the recordings that they share. */
  async function moveAway(path: string, destination: string): Promise<void> {
    const folder = dirname(path);
    const others = (await readdir(folder)).filter((name) => isProjectName(name) && name !== basename(path));
    // A project directly in the music folder counts as shared, or the whole library would move
    // along with it.
    const isShared = folder === home() || others.length > 0;
    // When the whole folder moves, it becomes the destination itself, so only the parent is made
    // beforehand.
    await makeFolder(isShared ? destination : dirname(destination));
    if (!isShared) return inOrder([folder], ({ move }) => move(folder, destination));

    const history = historyOf(path);
    const inTrash = (file: string) => join(destination, basename(file));
    await inOrder([path, history], async ({ move }) => {
      const hasHistory = existsSync(history);
      // The history goes first and is put back if the project can't follow, so that a failure
      // doesn't part the two.
      if (hasHistory) await move(history, inTrash(history));
      try {
        await move(path, inTrash(path));
      } catch (error) {
        if (hasHistory) await move(inTrash(history), history);
        removeIfEmpty(destination);
        throw error;
      }
    });
  }

  /** Moves a project of the library into its trash and says where it lies now; any other only leaves the list. */
  async function trash(project: unknown): Promise<string | null> {
    const path = placeOf(project);
    // This asks for any depth inside the library, unlike `isHere`, so a picked project that lies
    // deeper is moved too.
    if (!isInside(path, home()) || !existsSync(path)) {
      forget(path);
      return null;
    }
    // If closing fails, trash rejects here with the files and the list untouched.
    await closeProject(path);
    // Colons and dots become dashes, as in 2024-05-01T10-20-30-400Z, since some file systems allow
    // no colon in names.
    const stamp = new Date(now()).toISOString().replace(/[:.]/g, '-');
    const destination = join(resolve(vaultRoot()), '.trash', `music ${shortName(basename(dirname(path)))} ${stamp}`);
    await moveAway(path, destination);
    // Taken off the list only after the move, so a project that couldn't be moved is still listed.
    stored.remove(path);
    return destination;
  }

  return {
    home,
    known,
    open: (path: unknown): MusicOpen => openingAt(placeOf(path)),
    dirOf: (path: unknown): string => dirname(placeOf(path)),
    list,
    reserve,
    picked,
    adopt,
    touch,
    forget,
    trash,
  };
}
