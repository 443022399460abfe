import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import type { Asset } from '@lumivane/core/music';
import { looksLikeKit } from '../samplers/index.ts';
import { readPresets } from '../sound/index.ts';
import { familyOf } from './families.ts';

export interface AssetQuery {
  dirs?: string[];
  /** False leaves out what comes with the engine. */
  builtin?: boolean;
  types?: string[];
}

interface Places {
  /** The project's folder. */
  folder: string;
  /** Each folder in it is a pack. */
  libraryRoot: string;
  /** Folders of the user's own, used where they lie. */
  mounts?: string[];
}

const TYPES: Record<string, Asset['type']> = { '.sf2': 'sf2', '.sf3': 'sf2', '.sfz': 'sfz' };
for (const ending of ['.wav', '.flac', '.ogg', '.opus', '.mp3', '.m4a', '.aif', '.aiff']) TYPES[ending] = 'one_shot';

/** What a song makes itself is no instrument. Files for other programs go into `export`, unless the user names another. */
const OWN_FOLDERS = new Set(['audio', 'recordings', 'bounces', 'listen', 'exports', 'export']);
/** Phrases by which sounds are heard before they are chosen. */
export const PREVIEWS = 'previews';
const DEEPEST = 8;
const MOST_FILES = 20_000;

/** The sounds that come with the engine, by program and bank. */
function builtInSounds(): Asset[] {
  return readPresets().map((preset) => ({ type: 'synth', ...preset, family: familyOf(preset) }));
}

/** Every sound file below a folder; links to folders are not followed. */
export async function filesIn(folder: string, skip: ReadonlySet<string> = new Set(), depth = 0): Promise<string[]> {
  let isFile = false;
  const entries: Dirent[] = await readdir(folder, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
    isFile = error.code === 'ENOTDIR';
    return [];
  });
  if (isFile) return depth === 0 && TYPES[extname(folder).toLowerCase()] ? [folder] : [];
  const found: string[] = [];
  for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
    if (entry.name.startsWith('.') || found.length > MOST_FILES) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      if (depth < DEEPEST && !(depth === 0 && skip.has(entry.name)))
        found.push(...(await filesIn(path, skip, depth + 1)));
    } else if (TYPES[extname(entry.name).toLowerCase()]) found.push(path);
  }
  return found;
}

const within = (folder: string, path: string): string | undefined => {
  const inside = relative(folder, path);
  return inside === '' || inside.startsWith('..') || isAbsolute(inside) ? undefined : inside.split(sep).join('/');
};

/** How a song names a file: by its pack, from its own folder, or by its whole path. */
export function namedFor({ folder, libraryRoot }: Places, path: string): { packId?: string; path: string } {
  const [packId, ...entry] = (libraryRoot && within(libraryRoot, path)?.split('/')) || [];
  if (packId && entry.length > 0) return { packId, path: entry.join('/') };
  return { path: within(folder, path) ?? path };
}

function describe(places: Places, absolutePath: string): Asset {
  const ending = extname(absolutePath);
  // A folder is a drum kit.
  const type = TYPES[ending.toLowerCase()] ?? 'one_shot';
  const { packId, path } = namedFor(places, absolutePath);
  return {
    name: basename(absolutePath, ending),
    type,
    path,
    absolutePath,
    ...(packId !== undefined && { pack: { id: packId, entry: path } }),
    asset: { ...(packId !== undefined && { packId }), path, type },
  };
}

/** Where sounds are looked for, each folder with what is left out of it. */
export const soundFolders = ({ folder, libraryRoot, mounts = [] }: Places): [folder: string, skip: Set<string>][] => [
  [folder, OWN_FOLDERS],
  ...(libraryRoot ? [[libraryRoot, new Set([PREVIEWS])] as [string, Set<string>]] : []),
  ...mounts.map((mount): [string, Set<string>] => [mount, new Set()]),
];

export async function listAssets(places: Places, { dirs, builtin = true, types }: AssetQuery = {}): Promise<Asset[]> {
  const isWanted = ({ type }: Asset) => !types || types.length === 0 || types.includes(type);
  const files = await Promise.all(
    dirs
      ? dirs.map((dir) => filesIn(resolve(places.folder, dir)))
      : soundFolders(places).map(([dir, skip]) => filesIn(dir, skip)),
  );
  const byFolder = Map.groupBy(new Set(files.flat()), dirname);
  const own = [...byFolder].flatMap(([folder, paths]) => {
    const kits = looksLikeKit(paths.map((path) => basename(path))) ? [folder] : [];
    return [...kits, ...paths].map((path) => describe(places, path));
  });
  return [...(builtin ? builtInSounds() : []), ...own].filter(isWanted);
}
