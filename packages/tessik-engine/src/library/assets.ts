import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { type Asset, pitchName } from '@lumivane/core/music';
import { looksLikeKit } from '../samplers/index.ts';
import {
  BUILT_IN_VOICE,
  BUILT_IN_VOICE_FOLDER,
  describeVoice,
  holdsVoice,
  knownRange,
  type VoiceDescription,
} from '../singer/index.ts';
import { readPresets } from '../sound/index.ts';
import { INSTALLED_FILE, readInstalled } from './catalogue/installed.ts';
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

const AMP = '.nam';

/** What a song makes itself is no instrument. Files for other programs go into `export`, unless the user names another. */
const OWN_FOLDERS = new Set(['audio', 'recordings', 'bounces', 'listen', 'exports', 'export', 'aaf']);
/** Phrases by which sounds are heard before they are chosen. */
export const PREVIEWS = 'previews';
const DEEPEST = 8;
const MOST_FILES = 20_000;

/** The sounds that come with the engine, by program and bank. */
function builtInSounds(): Asset[] {
  return readPresets().map((preset) => ({ type: 'synth', ...preset, family: familyOf(preset) }));
}

/** What can be heard below a folder. */
export interface Sounds {
  files: string[];
  /** Folders that are one singer each; their files are not among the others. */
  voices: string[];
  /** Trained models of guitar amps, which are effects. */
  amps: string[];
}

/** Links to folders are not followed. */
export async function soundsIn(folder: string, skip: ReadonlySet<string> = new Set(), depth = 0): Promise<Sounds> {
  let isFile = false;
  const entries: Dirent[] = await readdir(folder, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
    isFile = error.code === 'ENOTDIR';
    return [];
  });
  const found: Sounds = { files: [], voices: [], amps: [] };
  if (isFile) return depth === 0 && TYPES[extname(folder).toLowerCase()] ? { ...found, files: [folder] } : found;
  // Of a pack from the catalogue only the instruments: most of its files are what they are made of.
  const pack = entries.some(({ name }) => name === INSTALLED_FILE) ? await readInstalled(folder) : undefined;
  if (pack) {
    const [files, voices] = [true, false].map((isFile) =>
      pack.instruments.filter((entry) => !!TYPES[extname(entry).toLowerCase()] === isFile),
    );
    const placed = (paths: string[]) => paths.map((entry) => join(folder, entry));
    return { ...found, files: placed(files), voices: placed(voices) };
  }
  const names = entries.filter((entry) => entry.isFile()).map(({ name }) => name);
  if (await holdsVoice(folder, names)) return { ...found, voices: [folder] };
  for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
    if (entry.name.startsWith('.') || found.files.length > MOST_FILES) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      if (depth === DEEPEST || (depth === 0 && skip.has(entry.name))) continue;
      const below = await soundsIn(path, skip, depth + 1);
      found.files.push(...below.files);
      found.voices.push(...below.voices);
      found.amps.push(...below.amps);
    } else if (TYPES[extname(entry.name).toLowerCase()]) found.files.push(path);
    else if (extname(entry.name).toLowerCase() === AMP) found.amps.push(path);
  }
  return found;
}

/** Every sound file below a folder, but none of a voice. */
export const filesIn = async (folder: string, skip?: ReadonlySet<string>): Promise<string[]> =>
  (await soundsIn(folder, skip)).files;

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
  const type = ending.toLowerCase() === AMP ? 'amp' : (TYPES[ending.toLowerCase()] ?? 'one_shot');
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

function rangeOf(path: string) {
  const known = knownRange(path);
  if (!known) return { low: null, high: null, source: 'unknown' };
  const { low, high } = known;
  return { low, high, lowName: pitchName(low), highName: pitchName(high), source: 'measured' };
}

/** How a song names the folder of a singer, which may be a whole pack. */
export function singerNamed(places: Pick<Places, 'folder' | 'libraryRoot'>, path: string) {
  if (path === BUILT_IN_VOICE_FOLDER) return { packId: BUILT_IN_VOICE, path: '.' };
  const isPack = places.libraryRoot !== '' && dirname(path) === places.libraryRoot;
  return isPack ? { packId: basename(path), path: '.' } : namedFor(places, path);
}

async function describeSinger(places: Places, path: string): Promise<Asset[]> {
  const voice = await describeVoice(path);
  if (!voice) return [];
  const named = singerNamed(places, path);
  return [
    {
      name: voice.name,
      type: voice.type,
      path: named.packId === BUILT_IN_VOICE ? 'builtin' : named.path,
      absolutePath: path,
      ...(named.packId !== undefined && { pack: { id: named.packId, entry: named.path } }),
      asset: { ...named, type: voice.type },
      languages: voice.languages,
      capabilities: {
        vocal: { ...voice.capabilities, range: rangeOf(path) },
        speakers: voice.speakers,
      },
    },
  ];
}

export const isSinger = (type: string): type is VoiceDescription['type'] => type === 'utau' || type === 'diffsinger';

export async function listAssets(places: Places, { dirs, builtin = true, types }: AssetQuery = {}): Promise<Asset[]> {
  const isWanted = ({ type }: Asset) =>
    !types?.length || types.includes(type) || (isSinger(type) && types.includes('voicebank'));
  const found = await Promise.all(
    dirs
      ? dirs.map((dir) => soundsIn(resolve(places.folder, dir)))
      : soundFolders(places).map(([dir, skip]) => soundsIn(dir, skip)),
  );
  const voices = new Set([...(builtin ? [BUILT_IN_VOICE_FOLDER] : []), ...found.flatMap((sounds) => sounds.voices)]);
  const singers = await Promise.all([...voices].map((path) => describeSinger(places, path)));
  const byFolder = Map.groupBy(new Set(found.flatMap(({ files }) => files)), dirname);
  const own = [...byFolder].flatMap(([folder, paths]) => {
    const kits = looksLikeKit(paths.map((path) => basename(path))) ? [folder] : [];
    return [...kits, ...paths].map((path) => describe(places, path));
  });
  const amps = [...new Set(found.flatMap((sounds) => sounds.amps))].map((path) => describe(places, path));
  return [...(builtin ? builtInSounds() : []), ...singers.flat(), ...own, ...amps].filter(isWanted);
}
