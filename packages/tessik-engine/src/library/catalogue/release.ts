/*
 * Decides whether the bytes of a release can serve as a catalogue. readRelease parses them, checks
 * their shape against a schema, then has each pack examined together with its table of files for
 * what a schema can't express: names, addresses, and sums that must agree. It accepts or rejects
 * the release as a whole, so one bad pack or a repeated id discards all of it.
 */
import { isRecord } from '@lumivane/core/formats';
import Type from 'typebox';
import { Check } from 'typebox/value';
import type { CatalogueFile, CataloguePack } from './catalogue.ts';
import { filesFor, readFiles, versionOf } from './catalogue.ts';

/** A newer list of packs, as its makers publish it. */
export interface Release {
  /** Rises with every release. */
  serial: number;
  packs: CataloguePack[];
  /** By pack, the table of its files. */
  files: Record<string, string>;
}

/**
 * At least one character, so an empty name or address already fails on shape.
 */
const text = Type.String({ minLength: 1, maxLength: 2000 });
const texts = Type.Array(text, { maxItems: 100 });
const both = Type.Object({ zh: text, en: text });
const size = Type.Integer({ minimum: 0, maximum: Number.MAX_SAFE_INTEGER });
/**
 * The range of MIDI notes, which also fits General MIDI program numbers counted from 0.
 */
const pitch = Type.Integer({ minimum: 0, maximum: 127 });
const license = Type.Object({ label: text, url: text });
const oneOf = <T extends string | number>(...values: T[]) => Type.Union(values.map((value) => Type.Literal(value)));

/**
 * Properties that aren't listed here pass the check and stay in the release that is returned. The
 * tables are plain strings at this stage; their rows are examined later.
 */
const RELEASE = Type.Object({
  serial: Type.Integer({ minimum: 1, maximum: Number.MAX_SAFE_INTEGER }),
  files: Type.Record(Type.String(), Type.String()),
  packs: Type.Array(
    Type.Object({
      id: Type.String({ pattern: '^[a-z0-9]+(-[a-z0-9]+)*$', maxLength: 60 }),
      names: both,
      description: both,
      kind: oneOf('instrument', 'drumkit', 'voicebank'),
      family: texts,
      tier: oneOf(1, 2, 3),
      languages: texts,
      license,
      authors: texts,
      homepage: text,
      terms: Type.Optional(both),
      restrictions: Type.Optional(Type.Array(oneOf('non-commercial', 'share-alike', 'custom-terms'))),
      requires: Type.Optional(texts),
      base: Type.Optional(text),
      page: Type.Optional(text),
      version: Type.Optional(text),
      bytes: size,
      files: size,
      instruments: Type.Array(
        Type.Object({
          entry: text,
          names: both,
          type: oneOf('sfz', 'sf2', 'drums', 'utau'),
          family: text,
          range: Type.Union([Type.Tuple([pitch, pitch]), Type.Null()]),
          velocityLayers: Type.Union([size, Type.Null()]),
          articulations: texts,
          gmProgram: Type.Optional(pitch),
          license: Type.Optional(license),
          authors: Type.Optional(texts),
          bytes: size,
        }),
        { minItems: 1, maxItems: 1000 },
      ),
    }),
    { minItems: 1, maxItems: 1000 },
  ),
});

/**
 * Windows reserves these names with any extension too: NUL.txt is caught, console.txt isn't.
 */
const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i;
/** What the library's own folder holds beside packs, and what comes with the engine. */
const TAKEN = /^(?:previews|builtin.*|user-.*)$/;

/**
 * URL.parse gives null for what is no address instead of throwing, so such text is simply refused.
 * So are addresses that carry a user name or password.
 */
const isSecure = (address: string): boolean => {
  const url = URL.parse(address);
  return url?.protocol === 'https:' && url.username === '' && url.password === '';
};

/** Names a file below a folder on every system, and none of those that the library itself keeps there. */
const isPlainPath = (path: string): boolean =>
  path.length <= 200 &&
  path.split('/').every((part) => /^(?!\.)[^<>:"\\|?*\p{Cc}]+(?<![. ])$/u.test(part) && !WINDOWS_DEVICE.test(part));

/** Some systems take two letter cases, or two ways to write an accent, for one name. */
const foldName = (path: string) => path.normalize('NFC').toLowerCase();

const sum = (files: readonly CatalogueFile[]) => files.reduce((bytes, file) => bytes + file.bytes, 0);

/** What is wrong with a pack, in a word for the log. */
function faultIn(pack: CataloguePack, files: readonly CatalogueFile[]): string | undefined {
  const { id, base, page, homepage, instruments } = pack;
  if (TAKEN.test(id) || WINDOWS_DEVICE.test(id)) return 'id';
  // Optional addresses that are absent drop out of the list, so leaving one out is no fault.
  const addresses = [
    ...[base, page].flatMap((one) => one ?? []),
    homepage,
    pack.license.url,
    ...instruments.flatMap((one) => one.license?.url ?? []),
  ];
  // A relative path resolved against a base without the closing slash would replace its last
  // folder. The base must also be written just as the parser would write it, without query or
  // fragment.
  const isFolder = base === undefined || (URL.parse(base)?.href === base && /^[^?#]+\/$/.test(base));
  if (!addresses.every(isSecure) || !isFolder || !versionOf(pack)) return 'address';
  // The numbers in neededBy are positions in the pack's list of instruments: with two instruments,
  // 0 and 1 are valid and 2 is a fault.
  const isWhole = ({ path, bytes, sha256, neededBy }: CatalogueFile) =>
    isPlainPath(path) &&
    Number.isSafeInteger(bytes) &&
    bytes >= 0 &&
    /^[0-9a-f]{64}$/.test(sha256) &&
    (neededBy === 'all' || neededBy.every((place) => instruments[place] !== undefined));
  const stray = files.find((file) => !isWhole(file));
  if (stray) return `file ${stray.path}`;
  // A.wav and a.wav fold to one name, which leaves the set smaller than the list.
  const paths = new Set(files.map(({ path }) => foldName(path)));
  // For a/b/c.wav these are the empty path, a and a/b. A file called a beside it would have to be
  // file and folder at once.
  const folders = files.flatMap(({ path }) => path.split('/').map((_, i, parts) => parts.slice(0, i).join('/')));
  if (paths.size !== files.length || folders.some((folder) => paths.has(foldName(folder)))) return 'names';
  // An entry must itself be among the files it needs, and their bytes must add up to what the
  // instrument states.
  const fits = ({ entry, bytes }: (typeof instruments)[number]) => {
    const own = filesFor(pack, files, [entry]);
    return own.some(({ path }) => path === entry) && sum(own) === bytes;
  };
  return pack.files === files.length && pack.bytes === sum(files) && instruments.every(fits) ? undefined : 'sizes';
}

/** Reads what has been signed; undefined when it isn't a catalogue, or reaches for what no pack may have. */
export function readRelease(bytes: Uint8Array): Release | undefined {
  let release: unknown;
  try {
    release = JSON.parse(Buffer.from(bytes).toString());
  } catch {
    return undefined;
  }
  // The shape has to hold before faultIn runs, which uses the pack's fields without testing them.
  if (!isRecord(release) || !Check(RELEASE, release)) return undefined;
  const { packs, files } = release as unknown as Release;
  // An id such as constructor fits the pattern, so a plain lookup could find an inherited property
  // instead of a table.
  const isSound = packs.every((pack) => !faultIn(pack, readFiles(Object.hasOwn(files, pack.id) ? files[pack.id] : '')));
  return isSound && new Set(packs.map(({ id }) => id)).size === packs.length
    ? (release as unknown as Release)
    : undefined;
}
