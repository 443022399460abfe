import { existsSync, mkdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { isRecord, listOf } from '@lumivane/core/formats';
import { isPackRef, type LibraryUsage, pathValues, prepareArgs, REFUSALS, type ToolSpec } from '@lumivane/core/music';
import type { Context, Song } from './contract.ts';
import { refusal } from './refusal.ts';

export const isAgent = (actor: string): boolean => actor.startsWith('agent:');

/** Where a path really leads, also when its last parts don't exist yet. */
function realPathOf(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    const folder = dirname(path);
    return folder === path ? path : resolve(realPathOf(folder), path.slice(folder.length).replace(/^[\\/]/, ''));
  }
}

/** Whether a path ends up in a folder once its links are followed; relative paths are taken against the folder. */
export function leadsInto(folder: string, path: string): boolean {
  const root = realPathOf(folder);
  const target = realPathOf(resolve(folder, path));
  return target === root || target.startsWith(root.endsWith(sep) ? root : root + sep);
}

/** Another computer that a Windows path leads to. */
function serverIn(path: string): string | undefined {
  const [, name] = /^[\\/]{2}(?:[?.][\\/]UNC[\\/])?([^\\/]+)/i.exec(path) ?? [];
  return name === '?' || name === '.' ? undefined : name?.toLowerCase();
}

const chosenServers = new Set<string>();
let memory: string | undefined;

/** Songs whose sounds lie on another computer have them after a restart, too. */
export function rememberServers(folder: string): void {
  memory = join(folder, 'servers.json');
  try {
    for (const server of JSON.parse(readFileSync(memory, 'utf8'))) chosenServers.add(String(server));
  } catch {
    // None was chosen yet.
  }
}

/** Notes that a person, and not a song, has named this file. */
export function choose(path: string): void {
  const server = serverIn(path);
  if (!server || chosenServers.has(server)) return;
  chosenServers.add(server);
  if (!memory) return;
  try {
    mkdirSync(dirname(memory), { recursive: true });
    writeFileSync(memory, JSON.stringify([...chosenServers]));
  } catch {
    // It holds until the engine ends.
  }
}

/** No file on Windows has such a name. */
const NOWHERE = '?';

/**
 * The place that a song or an instrument names. Windows signs the user in to whatever computer a path names as soon as
 * somebody looks there: only those count where the folder itself lies, or from which the user has chosen a file.
 */
export function placeNamed(folder: string, path: string, system = process.platform): string {
  const server = system === 'win32' ? serverIn(path) : undefined;
  const isKnown = server === undefined || server === serverIn(folder) || chosenServers.has(server);
  return resolve(folder, isKnown ? path : NOWHERE);
}

/** Where a file lies that a song names. On its way between computers a name like "é" may have got its other form. */
export function placeOf(folder: string, path: string): string {
  const forms = [path, path.normalize('NFC'), path.normalize('NFD')].map((form) => placeNamed(folder, form));
  return forms.find((form) => existsSync(form)) ?? forms[0];
}

type Mount = LibraryUsage['mounts'][number];

/** In the sound library, what the user has put there. */
export const SHELF_FILE = 'library.json';

export const mountsIn = (stored: unknown): Mount[] =>
  listOf(Object(stored).mounts).filter(
    (one): one is Mount =>
      isRecord(one) && [one.id, one.path, one.name].every((text) => text && typeof text === 'string'),
  );

/** Folders of the user's own that the library uses where they lie. */
function mountedIn(libraryRoot: string): string[] {
  try {
    return mountsIn(JSON.parse(readFileSync(join(libraryRoot, SHELF_FILE), 'utf8'))).map(({ path }) => path);
  } catch {
    return [];
  }
}

/** A pack of the library may lie on another disk, with a link in its place. */
function inLibrary(libraryRoot: string, path: string): boolean {
  const [pack] = relative(libraryRoot, path).split(sep);
  if (leadsInto(libraryRoot, path) || (pack !== '' && pack !== '..' && leadsInto(join(libraryRoot, pack), path)))
    return true;
  return mountedIn(libraryRoot).some((mount) => leadsInto(mount, path));
}

/**
 * Refuses paths that lead out of the project's folder and, where it is given, the sound library. With `source` the refusal
 * names that and not the path.
 */
export function confine(paths: readonly unknown[], folder: string, libraryRoot?: string, source?: string): void {
  const isInside = (path: string) => leadsInto(folder, path) || (!!libraryRoot && inLibrary(libraryRoot, path));
  const allowed = (path: unknown) =>
    typeof path === 'string' &&
    path !== '' &&
    [...new Set([placeNamed(folder, path), placeOf(folder, path)])].every(isInside);
  const stray = paths.find((path) => !allowed(path));
  if (stray === undefined) return;
  const named = source ?? stray;
  if (libraryRoot)
    throw refusal(
      REFUSALS.pathRefused,
      `要在工程文件夹或音源库里：${named}`,
      `This must be inside the project folder or the sound library: ${named}`,
    );
  throw refusal(REFUSALS.pathRefused, `要在工程文件夹里：${named}`, `This must be inside the project folder: ${named}`);
}

/** Where tools write unless they are told otherwise. */
const WRITTEN = ['bounces', 'exports', 'listen'];
const writes = (param: string) => param === 'out' || param === 'outDir';

/** A tool's arguments, checked: an agent's by its rules, anybody's when the caller asks for it. */
export function toolArguments(
  { name, pathParams = [] }: ToolSpec,
  args: Record<string, unknown>,
  { folder }: Song,
  { actor, confinePaths, context }: { actor: string; confinePaths: boolean; context: Context },
): Record<string, unknown> {
  const { libraryRoot } = context.options;
  const agent = isAgent(actor);
  const prepared = agent
    ? prepareArgs(name, args, {
        ...{ dir: folder, libraryRoot, pathParams, lang: context.lang() },
        mounts: mountedIn(libraryRoot),
      })
    : args;
  if (!agent && !confinePaths) {
    for (const path of pathValues(prepared, pathParams)) if (typeof path === 'string') choose(path);
    return prepared;
  }
  // A song from elsewhere may have links in their place.
  if (agent && pathParams.some(writes)) confine(WRITTEN, folder);
  const paths = pathValues(prepared, pathParams).filter((path) => typeof path !== 'string' || !isPackRef(path));
  confine(paths, folder, confinePaths ? undefined : libraryRoot);
  return prepared;
}
