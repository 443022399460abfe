/*
 * Turns packs into the rows and the list answer that the library gives out. For each pack a row is
 * put together from its catalogue listing, where there is one, and otherwise from what its sounds
 * and voices tell. Listing then wraps packs or single sounds in entries that carry their sort and
 * search data, filters them, sorts them and cuts them to the limit. Totals and counts come from
 * the filtered entries before that cut.
 */
import type { LibraryFinds, LibraryPack, PackState } from '@lumivane/core/music';
import { isSinger } from './assets.ts';
import { type Bilingual, sourceFault, versionOf } from './catalogue/catalogue.ts';
import type { Instrument, Pack } from './packs.ts';
import { BUILT_IN, isBuiltIn } from './packs.ts';

type Row = Record<string, unknown>;
type Lang = 'zh' | 'en';

const OWN = { zh: '自己的文件', en: 'Your own files' };
const NAMES = { zh: '内置音色', en: 'Built-in sounds' };

/**
 * The built-in pack has fixed names and a catalogued one those of its listing. Any other pack has
 * one name, which serves for both languages.
 */
function namesOf({ id, name, listing }: Pack): Bilingual {
  if (id === BUILT_IN) return NAMES;
  return listing?.pack.names ?? { zh: name, en: name };
}
/**
 * Repeats are dropped, and an empty list gives an empty text, on which the licence's fallback
 * depends.
 */
const joined = (texts: readonly string[]) => [...new Set(texts)].join(', ');

/**
 * The first source that knows wins: built-in, then the catalogue, then the licences of the voices.
 * When no voice names one, the pack is labelled as the user's own files.
 */
export function licenseOf({ id, voices, listing }: Pack, lang: Lang): string {
  if (id === BUILT_IN) return 'MIT';
  if (listing) return listing.pack.license.label;
  return joined(voices.flatMap(({ license }) => license?.label ?? [])) || OWN[lang];
}

/** What is known of the licences in a pack: of the user's own files, only singers bring theirs along. */
export function rightsOf({ voices, listing }: Pack) {
  // In the catalogue a tier above 1 is what calls for attribution; without a listing, one voice
  // that asks for it is enough.
  if (listing) return { restrictions: listing.pack.restrictions ?? [], needsAttribution: listing.pack.tier > 1 };
  return {
    restrictions: [...new Set(voices.flatMap(({ license }) => license?.restrictions ?? []))],
    needsAttribution: voices.some(({ license }) => license?.needsAttribution === true),
  };
}

/** The sounds of a pack, named in one language. */
export const instrumentsOf = ({ instruments }: Pack, lang: Lang): Instrument[] =>
  instruments.map((one) => (one.names ? { ...one, name: one.names[lang] } : one));
export const nameOf = (pack: Pack, lang: Lang): string => namesOf(pack)[lang];

export interface PackRow extends LibraryPack {
  description: string;
  version: string;
  languages: string[];
  tags: string[];
  instruments?: Instrument[];
}

function stateOf({ listing, userSupplied }: Pack): PackState {
  if (!listing) return userSupplied ? 'user' : 'installed';
  // A fault in the source matters only while the pack is still to be fetched. Any other listed
  // state is passed on as it is.
  const fault = listing.state === 'available' && sourceFault(listing.pack);
  if (!fault) return listing.state;
  return fault.pageUrl ? 'manual' : 'unavailable';
}

export function packRow(pack: Pack, lang: Lang, favorites: readonly string[]): PackRow {
  const { id, userSupplied, path, bytes, voices, listing, location } = pack;
  const instruments = instrumentsOf(pack, lang);
  const names = namesOf(pack);
  // The check for length is needed because `every` is true of an empty list, and a pack without
  // sounds would otherwise pass as a drum kit.
  const isAll = (isSo: (type: Instrument['type']) => boolean) =>
    instruments.length > 0 && instruments.every(({ type }) => isSo(type));
  // Applies only without a catalogue kind and when not all sounds are singers. A pack that mixes
  // drums with other sounds is an instrument.
  const kind = isAll((type) => type === 'drums') ? 'drumkit' : 'instrument';
  const catalogued = listing?.pack;
  const state = stateOf(pack);
  // A pack without a listing counts as installed, since only the listing state "available" says
  // otherwise. That state also lies behind "manual" and "unavailable", so those two are not
  // installed either.
  return {
    id,
    name: names[lang],
    names,
    description: catalogued?.description[lang] ?? '',
    version: catalogued ? versionOf(catalogued) : '',
    kind: catalogued?.kind ?? (isAll(isSinger) ? 'voicebank' : kind),
    tier: catalogued?.tier ?? 1,
    license: licenseOf(pack, lang),
    ...rightsOf(pack),
    family: catalogued?.family ?? [...new Set(instruments.map(({ family }) => family))],
    languages: catalogued?.languages ?? [...new Set(instruments.flatMap((one) => one.languages))],
    quality: 'final',
    installSize: userSupplied ? null : (catalogued?.bytes ?? bytes),
    downloadSize: catalogued?.bytes ?? 0,
    instrumentCount: instruments.length,
    source: {
      owner: joined(catalogued?.authors ?? voices.flatMap(({ author }) => author ?? [])),
      hosted: 'original-author',
      available: catalogued !== undefined && sourceFault(catalogued)?.code !== 'no_source',
      verified: catalogued !== undefined || isBuiltIn(pack),
    },
    homepage: catalogued?.homepage ?? voices[0]?.homepage ?? null,
    favorite: favorites.includes(id),
    tags: [],
    status: {
      state,
      installed: listing?.state !== 'available',
      update: state === 'update' ? 'version' : null,
      installedVersion: listing?.version ?? null,
      installedInstruments: instruments.filter(({ installed }) => installed).map(({ entry }) => entry),
      location,
    },
    ...(userSupplied && { userSupplied, path, instruments }),
  };
}

/**
 * Anything but a list gives no texts, which a filter takes as no wish at all.
 */
const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((one): one is string => typeof one === 'string') : [];

/**
 * Keys of the result are texts even for numbers: the tiers 1, 3, 1 give {"1": 2, "3": 1}.
 */
const counted = (values: readonly (string | number)[]): Record<string, number> =>
  Object.fromEntries([...Map.groupBy(values, (value) => value)].map(([value, all]) => [value, all.length]));

/**
 * The part of the stored shelf that a list needs. Sorting by recent use relies on `recents` having
 * the newest first.
 */
interface Shelved {
  favorites: string[];
  recents: { key: string }[];
}

/** One line of the list, with what it is sorted and counted by. */
interface Entry {
  item: PackRow | Instrument;
  /**
   * The row of the whole pack, also when the entry is a single sound. Kind, tags, languages and
   * tier are therefore judged by the pack.
   */
  row: PackRow;
  /**
   * The pack's id, or for a sound the id, a "#" and its entry; recent uses are matched against it.
   */
  key: string;
  name: string;
  size: number;
  family: string[];
  state: string;
  /** All that a search looks into. */
  text: string;
}

function entriesOf(pack: Pack, row: PackRow, lang: Lang, level: string): Entry[] {
  const { id } = pack;
  const shared = { row, state: row.status.state };
  const instruments = instrumentsOf(pack, lang);
  const wordsOf = ({ name, names, family }: Instrument) => [name, names?.zh, names?.en, family];
  const own = [row.names.zh, row.names.en];
  // The text of a pack includes the names and families of its sounds, so searching for a sound
  // also finds the pack that holds it.
  if (level === 'pack') {
    const text = [id, ...own, row.description, ...row.family, ...instruments.flatMap(wordsOf)].join('\n');
    return [
      { ...shared, item: row, key: id, name: row.name, size: pack.bytes || row.downloadSize, family: row.family, text },
    ];
  }
  // A sound that is not there yet in an installed pack shows as available, whatever the state of
  // its pack. The favourite mark is taken over from the pack.
  return instruments.map((one) => ({
    ...shared,
    item: { ...one, favorite: row.favorite },
    key: `${id}#${one.entry}`,
    name: one.name,
    size: one.size,
    family: [one.family],
    state: row.status.installed && !one.installed ? 'available' : row.status.state,
    text: [...wordsOf(one), ...own].join('\n'),
  }));
}

/** The answer to `list`: packs, or the sounds in them. */
export function listed(packs: readonly Pack[], query: Row, lang: Lang, { favorites, recents }: Shelved): LibraryFinds {
  const level = query.level === 'instrument' ? 'instrument' : 'pack';
  // "  Grand PIANO " becomes "grand" and "piano". Splitting a blank query leaves empty pieces,
  // which the filter removes, so that it finds everything.
  const words = String(query.query ?? '')
    .toLowerCase()
    .split(/\s+/)
    .filter(Boolean);
  // Tiers are numbers, so they can't go through `suits`, which keeps only texts.
  const tiers = Array.isArray(query.tiers) ? query.tiers : [];
  /** Whether one of the values is wished; all are when nothing is. */
  const suits = (wished: unknown, values: readonly string[]) => {
    const texts = textsIn(wished);
    return texts.length === 0 || values.some((value) => texts.includes(value));
  };
  // All the filters must agree, while within one list of wishes a single match is enough. Every
  // search word has to occur somewhere in the text, in any order.
  const isWanted = ({ item, row, family, text }: Entry) => {
    const isInstalled = 'status' in item ? item.status.installed : item.installed;
    return (
      words.every((word) => text.toLowerCase().includes(word)) &&
      suits(query.families, family) &&
      suits(query.kinds, [row.kind]) &&
      suits(query.tags, row.tags) &&
      suits(query.languages, row.languages) &&
      (tiers.length === 0 || tiers.includes(row.tier)) &&
      (typeof query.installed !== 'boolean' || query.installed === isInstalled) &&
      (query.quality !== 'final' && query.quality !== 'draft' ? true : query.quality === row.quality) &&
      (query.updatesOnly !== true || row.status.update !== null) &&
      (query.favoritesOnly !== true || row.favorite)
    );
  };
  const entries = packs
    .flatMap((pack) => entriesOf(pack, packRow(pack, lang, favorites), lang, level))
    .filter(isWanted);

  const byName = (a: Entry, b: Entry) => a.name.localeCompare(b.name, lang);
  // A pack ranks by the latest use of itself or one of its sounds: the recent key "piano#3" counts
  // for "piano". The "#" keeps "piano2#1" from counting too. What was never used goes behind
  // everything that was.
  function place({ key }: Entry): number {
    const found = recents.findIndex((recent) => recent.key === key || recent.key.startsWith(`${key}#`));
    return found < 0 ? recents.length : found;
  }
  // Without a chosen order, names that start with the first search word come first. The sort is
  // stable, so the rest stay in the order of the packs.
  const starts = ({ name }: Entry) => Number(words.length > 0 && name.toLowerCase().startsWith(words[0]));
  if (query.sort === 'name') entries.sort(byName);
  else if (query.sort === 'size') entries.sort((a, b) => b.size - a.size || byName(a, b));
  else if (query.sort === 'recent') entries.sort((a, b) => place(a) - place(b) || byName(a, b));
  else entries.sort((a, b) => starts(b) - starts(a));
  // A limit of 0 gives no items but still the total and the counts. A missing or negative limit
  // gives all.
  const limit = typeof query.limit === 'number' && query.limit >= 0 ? query.limit : entries.length;
  return {
    items: entries.slice(0, limit).map(({ item }) => item),
    total: entries.length,
    level,
    facets: {
      families: counted(entries.flatMap(({ family }) => family)),
      tiers: counted(entries.map(({ row }) => row.tier)),
      languages: counted(entries.flatMap(({ row }) => row.languages)),
      kinds: counted(entries.map(({ row }) => row.kind)),
      states: counted(entries.map(({ state }) => state)),
    },
  } as LibraryFinds;
}
