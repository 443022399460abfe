import type { Instrument, Pack } from './packs.ts';
import { BUILT_IN, isBuiltIn } from './packs.ts';

type Row = Record<string, unknown>;
type Lang = 'zh' | 'en';

const OWN = { zh: '自己的文件', en: 'Your own files' };
const NAMES = { zh: '内置音色', en: 'Built-in sounds' };

const namesOf = ({ id, name }: Pack) => (id === BUILT_IN ? NAMES : { zh: name, en: name });
const joined = (texts: readonly string[]) => [...new Set(texts)].join(', ');

export function licenseOf({ id, voices }: Pack, lang: Lang): string {
  if (id === BUILT_IN) return 'MIT';
  return joined(voices.flatMap(({ license }) => license?.label ?? [])) || OWN[lang];
}

/** What is known of the licences in a pack: only recorded voices bring theirs along. */
export const rightsOf = ({ voices }: Pack) => ({
  restrictions: [...new Set(voices.flatMap(({ license }) => license?.restrictions ?? []))],
  needsAttribution: voices.some(({ license }) => license?.needsAttribution),
});
export const nameOf = (pack: Pack, lang: Lang): string => namesOf(pack)[lang];

export function packRow(pack: Pack, lang: Lang, favorites: readonly string[]): Row {
  const { id, userSupplied, instruments, path, bytes, voices } = pack;
  const names = namesOf(pack);
  const families = [...new Set(instruments.map(({ family }) => family))];
  const isAll = (type: Instrument['type']) => instruments.length > 0 && instruments.every((one) => one.type === type);
  const kind = isAll('drums') ? 'drumkit' : 'instrument';
  return {
    id,
    name: names[lang],
    names,
    description: '',
    version: '',
    kind: isAll('utau') ? 'voicebank' : kind,
    tier: 1,
    license: licenseOf(pack, lang),
    ...rightsOf(pack),
    family: families,
    languages: [...new Set(instruments.flatMap(({ languages }) => languages))],
    quality: 'final',
    installSize: userSupplied ? null : bytes,
    downloadSize: 0,
    instrumentCount: instruments.length,
    source: {
      owner: joined(voices.flatMap(({ author }) => author ?? [])),
      hosted: 'original-author',
      available: false,
      verified: isBuiltIn(pack),
    },
    homepage: voices[0]?.homepage ?? null,
    favorite: favorites.includes(id),
    tags: [],
    status: {
      state: userSupplied ? 'user' : 'installed',
      installed: true,
      update: null,
      installedVersion: null,
      installedInstruments: instruments.map(({ entry }) => entry),
      location: pack.location,
    },
    ...(userSupplied && { userSupplied, path, instruments }),
  };
}

const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((one): one is string => typeof one === 'string') : [];

const counted = (values: readonly (string | number)[]): Record<string, number> => {
  const counts: Record<string, number> = {};
  for (const value of values) counts[value] = (counts[value] ?? 0) + 1;
  return counts;
};

interface Shelved {
  favorites: string[];
  recents: { key: string }[];
}

/** The answer to `list`: packs, or the sounds in them. */
export function listed(packs: readonly Pack[], query: Row, lang: Lang, { favorites, recents }: Shelved): Row {
  const level = query.level === 'instrument' ? 'instrument' : 'pack';
  const words = String(query.query ?? '')
    .toLowerCase()
    .split(/\s+/)
    .filter(Boolean);
  const families = textsIn(query.families);
  const kinds = textsIn(query.kinds);
  const tiers = Array.isArray(query.tiers) ? query.tiers : [];
  const order = new Map(recents.map(({ key }, index) => [key, index]));
  const says = (...texts: string[]) => words.every((word) => texts.join(' ').toLowerCase().includes(word));
  // Everything here is installed, of the first tier, and without tags, languages and updates.
  const nothing =
    query.installed === false ||
    query.updatesOnly === true ||
    query.quality === 'draft' ||
    textsIn(query.tags).length > 0 ||
    textsIn(query.languages).length > 0 ||
    (tiers.length > 0 && !tiers.includes(1));

  const rows = packs
    .map((pack) => ({ pack, row: packRow(pack, lang, favorites) }))
    .filter(({ row }) => !nothing && (kinds.length === 0 || kinds.includes(row.kind as string)));
  const inFamily = (found: readonly string[]) => families.length === 0 || found.some((one) => families.includes(one));
  interface Entry {
    item: Row | Instrument;
    name: string;
    size: number;
    family: string[];
    kind: string;
    state: string;
    key: string;
  }
  const entries = rows.flatMap(({ pack, row }): Entry[] => {
    const shared = { kind: row.kind as string, state: (row.status as Row).state as string };
    const name = row.name as string;
    if (level === 'pack') {
      const own = pack.instruments.map((one) => one.name).join(' ');
      const family = row.family as string[];
      const fits = says(name, own, ...family) && inFamily(family) && (!query.favoritesOnly || row.favorite === true);
      return fits ? [{ item: row, name, size: pack.bytes, family, key: pack.id, ...shared }] : [];
    }
    return pack.instruments.flatMap((one) => {
      const key = `${pack.id}#${one.entry}`;
      const favorite = favorites.includes(pack.id);
      const fits = says(one.name, one.family, name) && inFamily([one.family]) && (!query.favoritesOnly || favorite);
      return fits
        ? [{ item: { ...one, favorite }, name: one.name, size: one.size, family: [one.family], key, ...shared }]
        : [];
    });
  });
  const byName = (a: Entry, b: Entry) => a.name.localeCompare(b.name, lang);
  const place = ({ key }: Entry) => order.get(key) ?? Number.MAX_SAFE_INTEGER;
  const starts = ({ name }: Entry) => Number(words.length > 0 && name.toLowerCase().startsWith(words[0]));
  if (query.sort === 'name') entries.sort(byName);
  else if (query.sort === 'size') entries.sort((a, b) => b.size - a.size || byName(a, b));
  else if (query.sort === 'recent') entries.sort((a, b) => place(a) - place(b) || byName(a, b));
  else entries.sort((a, b) => starts(b) - starts(a));
  const limit = typeof query.limit === 'number' && query.limit >= 0 ? query.limit : entries.length;
  return {
    items: entries.slice(0, limit).map(({ item }) => item),
    total: entries.length,
    level,
    facets: {
      families: counted(entries.flatMap(({ family }) => family)),
      tiers: entries.length > 0 ? { 1: entries.length } : {},
      languages: {},
      kinds: counted(entries.map(({ kind }) => kind)),
      states: counted(entries.map(({ state }) => state)),
    },
    catalog: { serial: 0, version: '', source: 'none', packs: packs.length },
  };
}
