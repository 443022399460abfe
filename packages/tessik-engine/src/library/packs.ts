/*
 * Gathers what can be played into packs of instruments, whatever the source: built-in presets, a
 * built-in singer, library folders, catalogue entries and the user's own folders. A folder is
 * either scanned for sounds or, when its install record names the catalogue pack of the same id,
 * described from the catalogue instead. Both ways fill the same defaults, so callers see one
 * shape. The finished list is kept for a short while and shared between callers until it ages out,
 * fails or is forgotten.
 */
import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, relative, sep } from 'node:path';
import type { LibraryInstrument, Tier } from '@lumivane/core/music';
import type { Context } from '../engine/index.ts';
import { looksLikeKit } from '../samplers/index.ts';
import {
  BUILT_IN_VOICE,
  BUILT_IN_VOICE_FOLDER,
  describeVoice,
  knownRange,
  type VoiceDescription,
} from '../singer/index.ts';
import { DRUMS, type Preset, readPresets } from '../sound/index.ts';
import { PREVIEWS, soundsIn } from './assets.ts';
import {
  type Bilingual,
  type Catalogue,
  type CatalogueFile,
  type CataloguePack,
  filesFor,
  versionOf,
} from './catalogue/catalogue.ts';
import { readInstalled } from './catalogue/installed.ts';
import { familyOf } from './families.ts';
import type { Locations } from './locations.ts';
import { shelfOf } from './shelf.ts';

export const BUILT_IN = 'builtin';

/**
 * Takes just the id, so it also works for callers that hold no whole pack.
 */
export const isBuiltIn = ({ id }: Pick<Pack, 'id'>): boolean => id === BUILT_IN || id === BUILT_IN_VOICE;

/** One sound that a track can play. */
export interface Instrument extends LibraryInstrument {
  type: 'sf2' | 'sfz' | 'drums' | 'utau' | 'diffsinger';
  /** Where the name is another one in each language. */
  names?: Bilingual;
  tags: string[];
  languages: string[];
  favorite: boolean;
  tier: Tier;
}

export interface Pack {
  id: string;
  name: string;
  /**
   * Null for the built-in presets, and for catalogue packs that are not installed or whose disk is
   * away.
   */
  path: string | null;
  /** A folder of the user's own, used where it lies. */
  userSupplied: boolean;
  /** The library's folder that holds it. */
  location: string | null;
  /**
   * Measured from the files for scanned folders; for catalogue packs it is the catalogue's sizes
   * of the files that the installed instruments need.
   */
  bytes: number;
  instruments: Instrument[];
  /** Sound files of any kind. */
  files: number;
  /** Of singers: what their authors say. */
  voices: VoiceDescription[];
  /** Of packs that come from the catalogue, also those that are not installed. */
  listing?: Listing;
}

export interface Listing {
  pack: CataloguePack;
  /** The version that is installed; null also while its disk is away. */
  version: string | null;
  state: 'available' | 'installed' | 'partial' | 'update';
}

/**
 * The first match wins, so the order matters: 'Bass Drum' matches both of the first two rows and
 * becomes 'drums'.
 */
const GUESSES: [RegExp, string][] = [
  [/drum|kit|perc|kick|snare/i, 'drums'],
  [/bass/i, 'bass'],
  [/guitar|gtr/i, 'guitar'],
  [/piano|keys|grand/i, 'piano'],
  [/organ/i, 'organ'],
  [/violin|viola|cello|string/i, 'strings'],
  [/trumpet|horn|trombone|brass|tuba/i, 'brass'],
  [/flute|clarinet|oboe|bassoon|sax|wood/i, 'woodwind'],
  [/synth|lead|pad/i, 'synth'],
  [/voice|vocal|choir/i, 'vocal'],
];
const guessFamily = (name: string) => GUESSES.find(([pattern]) => pattern.test(name))?.[1] ?? 'other';

/**
 * The given fields are spread last and win over the defaults. A field passed explicitly as
 * undefined would replace its default too.
 */
const instrument = (
  fields: Pick<Instrument, 'pack' | 'entry' | 'name' | 'type' | 'family'> & Partial<Instrument>,
): Instrument => ({
  tags: [],
  languages: [],
  range: null,
  articulations: [],
  velocityLayers: null,
  gmProgram: null,
  quality: 'final',
  size: 0,
  installableAlone: false,
  installed: true,
  favorite: false,
  tier: 1,
  preview: { method: 'render-phrase', available: true },
  ...fields,
});

const ofPreset = (pack: string, preset: Preset, entry: string): Instrument =>
  instrument({
    pack,
    entry,
    name: preset.name,
    type: 'sf2',
    family: familyOf(preset),
    gmProgram: preset.program,
    bank: preset.bank,
  });

/**
 * Entries are built from bank and program, so bank 0 with program 40 becomes '0-40'.
 */
function builtInPack(): Pack {
  const instruments = readPresets().map((preset) => ofPreset(BUILT_IN, preset, `${preset.bank}-${preset.program}`));
  return {
    id: BUILT_IN,
    name: 'General MIDI',
    path: null,
    userSupplied: false,
    location: null,
    bytes: 0,
    instruments,
    files: 0,
    voices: [],
  };
}

/**
 * The range stays null until both ends are known. They are compared with undefined because 0 would
 * be a valid key.
 */
function singerOf(pack: string, entry: string, { path, type, name, languages, bytes }: VoiceDescription): Instrument {
  const { low, high } = knownRange(path) ?? {};
  const range = low === undefined || high === undefined ? null : { low, high };
  return instrument({ pack, entry, name, type, family: 'vocal', languages, range, path: entry, size: bytes });
}

/** What a folder, or a single file, holds that can be played. */
export async function readPack(id: string, name: string, root: string, userSupplied: boolean): Promise<Pack> {
  const { files, voices: folders } = await soundsIn(root);
  const voices = (await Promise.all(folders.map(describeVoice))).filter((voice) => voice !== undefined);
  let bytes = voices.reduce((sum, voice) => sum + voice.bytes, 0);
  // The root may itself be a sound file; then the scan returns just that path.
  const isFile = files.length === 1 && files[0] === root;
  // Entries use forward slashes on each platform: 'keys\soft.sfz' on Windows becomes
  // 'keys/soft.sfz'. For a single file the relative path would be empty, so its file name is
  // taken.
  const placeOf = (file: string) => (isFile ? basename(file) : relative(root, file).split(sep).join('/'));
  // A singer that lies directly at the root has an empty relative path and gets '.' as its entry.
  const instruments = voices.map((voice) => singerOf(id, placeOf(voice.path) || '.', voice));
  for (const [folder, own] of Map.groupBy(files, (file) => dirname(file))) {
    // Kits are judged folder by folder, from the names of the files directly inside. The files of
    // a kit still go through the loop below, so an .sfz beside them is listed as well.
    if (!isFile && looksLikeKit(own.map((file) => basename(file)))) {
      const entry = placeOf(folder) || '.';
      const fields = { pack: id, entry, name: basename(folder), path: entry };
      instruments.push(instrument({ ...fields, type: 'drums', family: 'drums' }));
    }
    for (const file of own) {
      // A file that can't be looked at counts as 0 bytes instead of failing the pack.
      const { size = 0 } = (await stat(file).catch(() => undefined)) ?? {};
      bytes += size;
      const ending = extname(file).toLowerCase();
      const path = placeOf(file);
      const title = basename(file, extname(file));
      if (ending === '.sfz')
        instruments.push(
          instrument({ pack: id, entry: path, name: title, type: 'sfz', family: guessFamily(path), path, size }),
        );
      if (ending !== '.sf2' && ending !== '.sf3') continue;
      const presets = readPresets(file);
      for (const preset of presets) {
        // With one preset the path is enough. Several need telling apart: bank 0, program 40 in
        // 'band.sf2' becomes 'band.sf2#0-40'.
        const entry = presets.length === 1 ? path : `${path}#${preset.bank}-${preset.program}`;
        // Files with up to 20 presets are sorted by preset name, except for the drum bank; from 21
        // on, familyOf decides from the preset.
        const family = preset.bank === DRUMS || presets.length > 20 ? familyOf(preset) : guessFamily(preset.name);
        // Each preset carries the size of the whole file, so instrument sizes can add up to more
        // than the pack's bytes, where the file counts once.
        instruments.push({ ...ofPreset(id, preset, entry), family, path, size });
      }
    }
  }
  // A folder that is one singer is called like that.
  const singer = voices.find((voice) => voice.path === root)?.name;
  return {
    id,
    name: singer ?? name,
    path: root,
    userSupplied,
    location: null,
    bytes,
    instruments,
    files: files.length,
    voices,
  };
}

/** A pack of the catalogue by what the catalogue says of it: its folder also has mappings that are no instruments. */
async function listedPack(
  pack: CataloguePack,
  table: readonly CatalogueFile[],
  folder: string | undefined,
  location: string | null,
): Promise<Pack> {
  const { id, names, tier, languages } = pack;
  const installed = folder ? await readInstalled(folder) : undefined;
  // Without an install record nothing matches, so each instrument is shown as not installed.
  const there = pack.instruments.filter(({ entry }) => installed?.instruments.includes(entry));
  const voices: VoiceDescription[] = [];
  for (const { entry, type } of there) {
    const voice = type === 'utau' && folder ? await describeVoice(join(folder, entry)) : undefined;
    if (voice) voices.push(voice);
  }
  const files = installed ? filesFor(pack, table, installed.instruments) : [];
  const isComplete = there.length === pack.instruments.length;
  // The order of the checks matters. A pack in the library without a readable record, as when its
  // disk is away, still counts as installed. An outdated version comes before completeness: 3 of 5
  // instruments give 'partial' when the version is current, but 'update' when it is not.
  const stateOf = (): Listing['state'] => {
    if (location === null) return 'available';
    if (!installed) return 'installed';
    if (installed.version !== versionOf(pack)) return 'update';
    return isComplete ? 'installed' : 'partial';
  };
  return {
    id,
    name: names.en,
    path: folder ?? null,
    userSupplied: false,
    location,
    bytes: files.reduce((sum, { bytes }) => sum + bytes, 0),
    instruments: pack.instruments.map(({ entry, bytes, range, ...one }) => {
      const isThere = there.some((other) => other.entry === entry);
      const sung = one.type === 'utau' && folder ? knownRange(join(folder, entry)) : undefined;
      // The catalogue's range goes first; what was measured from the singer only fills in when
      // there is none.
      const [low, high] = range ?? [sung?.low, sung?.high];
      return instrument({
        pack: id,
        entry,
        path: entry,
        name: one.names.en,
        names: one.names,
        type: one.type,
        family: one.family,
        languages,
        range: low === undefined || high === undefined ? null : { low, high },
        articulations: one.articulations,
        velocityLayers: one.velocityLayers,
        gmProgram: one.gmProgram ?? null,
        size: bytes,
        installableAlone: true,
        installed: isThere,
        tier,
        preview: { method: 'render-phrase', available: isThere },
      });
    }),
    files: files.length,
    voices,
    listing: { pack, version: installed?.version ?? null, state: stateOf() },
  };
}

const REMEMBERED_MS = 20_000;

/** All packs: what comes with the engine, those of the catalogue, the folders in the library, and those of the user. */
export class Packs {
  private readonly context: Context;
  private readonly locations: Locations;
  private readonly catalogue: Catalogue;
  /**
   * Holds the promise rather than its result, so callers that come while a read is running share
   * it.
   */
  private last: { at: number; packs: Promise<Pack[]> } | undefined;

  constructor(context: Context, locations: Locations, catalogue: Catalogue) {
    this.context = context;
    this.locations = locations;
    this.catalogue = catalogue;
  }

  forget(): void {
    this.last = undefined;
  }

  all(): Promise<Pack[]> {
    // The age counts from the start of the read, not from its end.
    if (!this.last || Date.now() - this.last.at > REMEMBERED_MS) {
      const packs = this.read();
      // A failed read is not remembered, so the next call tries again; those already waiting still
      // get the error.
      packs.catch(() => this.forget());
      this.last = { at: Date.now(), packs };
    }
    return this.last.packs;
  }

  private async read(): Promise<Pack[]> {
    const { libraryRoot } = this.context.options;
    // Must come before the folder is listed: a pack left under a '.leaving-' name by a broken off
    // move would be skipped below as a dot name.
    await this.locations.tidy();
    const { mounts } = await shelfOf(this.context).read();
    const entries = libraryRoot ? await readdir(libraryRoot, { withFileTypes: true }).catch(() => []) : [];
    // Links count too, since a pack in another location stands here as a link.
    const folders = entries.filter(
      (entry) =>
        (entry.isDirectory() || entry.isSymbolicLink()) && entry.name !== PREVIEWS && !entry.name.startsWith('.'),
    );
    const catalogue = await this.catalogue.packs();
    const names = new Set(folders.map(({ name }) => name));
    const installed = folders.map(async ({ name }) => {
      const folder = join(libraryRoot, name);
      const location = await this.locations.of(name);
      // existsSync follows links, so a link whose target is gone counts as away. The pack is then
      // still listed from the catalogue, without a folder.
      const listed = catalogue.find(({ id }) => id === name);
      // Its disk may be away.
      const isAway = listed !== undefined && !existsSync(folder);
      if (listed && (isAway || (await readInstalled(folder))?.id === name))
        return listedPack(listed, await this.catalogue.files(listed), isAway ? undefined : folder, location);
      // A folder that merely shares its name with a catalogue pack, without a matching record, is
      // scanned like one of no catalogue.
      return { ...(await readPack(name, name, folder, false)), location };
    });
    // No folder and a null location make these 'available'; the empty table is enough, as no files
    // are counted without a record.
    const available = catalogue.filter(({ id }) => !names.has(id)).map((pack) => listedPack(pack, [], undefined, null));
    const own = mounts.map(({ id, name, path }) => readPack(id, name, path, true));
    // The order is fixed, however long each read takes. One read that throws fails the whole list.
    return [
      builtInPack(),
      ...(await Promise.all([
        readPack(BUILT_IN_VOICE, '', BUILT_IN_VOICE_FOLDER, false),
        ...installed,
        ...own,
        ...available,
      ])),
    ];
  }
}
