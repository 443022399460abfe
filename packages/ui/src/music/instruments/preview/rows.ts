/*
 * Turns fixture packs into the rows, details and search answers of the library. Small mappers
 * build the terms, one instrument and one pack row; detailsOf joins them for a single pack, and
 * listOf runs a whole query over many. The flow in listOf is filter, map to a common shape, sort,
 * then cut and count. No state is kept and no pack is changed, so an answer shows the packs as
 * they are at the time of the call.
 */
import type { LibraryInstrument, LibraryPack, LibraryTerms, PackDetails } from '@lumivane/core/music';
import { type FixtureInstrument, type FixturePack, pageOf } from './catalog.ts';

const both = (text: string) => ({ zh: text, en: text });
const ENDINGS = { sfz: 'sfz', sf2: 'sf2', drums: 'kit.json', utau: 'bank', diffsinger: 'bank' };
/**
 * Partly installed packs and those with an update waiting count as installed too, so such a row
 * may still hold instruments that are not there.
 */
const INSTALLED = new Set(['installed', 'partial', 'update', 'mounted', 'user']);

/**
 * Gives null for a pack without terms. The id is derived from the pack's id, as in
 * terms-fixture.grand-1, and the shelf's agree compares consent with it, so a changed format makes
 * earlier consent ids stop matching.
 */
export const termsOf = ({ id, terms, license, restrictions = [] }: FixturePack): LibraryTerms | null =>
  terms === undefined
    ? null
    : { termsId: `terms-${id}-1`, summary: both(terms), url: `${pageOf(id)}/terms`, restrictions, license };

/**
 * The size is an even share of the pack, installed or not: 1000 over 3 instruments gives 333. An
 * instrument's own quality goes before the pack's, and "final" stands in when both are absent. A
 * preview needs a type that can be rendered and an installed instrument.
 */
const instrumentOf = (pack: FixturePack, inst: FixtureInstrument): LibraryInstrument => {
  const { entry, name, type, family, range, arts = [], layers = null, gm = null, installed, alone } = inst;
  const canRender = type === 'sfz' || type === 'sf2';
  return {
    pack: pack.id,
    entry,
    name,
    type,
    family,
    tags: pack.tags ?? [],
    range: range ? { low: range[0], high: range[1] } : null,
    articulations: arts,
    velocityLayers: layers,
    gmProgram: gm,
    quality: inst.quality ?? pack.quality ?? 'final',
    size: Math.round(pack.size / pack.insts.length),
    installableAlone: pack.insts.length === 1 || alone === true,
    installed,
    preview: { method: canRender ? 'render-phrase' : 'none', available: canRender && installed },
    path: `${entry}.${ENDINGS[type]}`,
  };
};

/**
 * User packs get null for install size, homepage and location, and a path instead. A mapping
 * update downloads 42,000 bytes in place of the pack's full size, and the kind of update is told
 * only while the state is "update".
 */
function rowOf(pack: FixturePack): LibraryPack {
  const { id, name, kind, tier, license, family, size, state, insts, restrictions = [], user } = pack;
  const hosted = tier === 3 ? 'original-author' : 'official-mirror';
  return {
    id,
    name,
    names: both(name),
    kind,
    tier,
    license,
    family,
    languages: pack.languages ?? [],
    tags: pack.tags ?? [],
    quality: pack.quality ?? 'final',
    installSize: user ? null : size,
    downloadSize: pack.update === 'mapping' ? 42_000 : size,
    instrumentCount: insts.length,
    source: {
      owner: '夹具',
      hosted,
      available: state !== 'unavailable' && state !== 'manual',
      verified: state !== 'unavailable',
    },
    homepage: user ? null : pageOf(id),
    favorite: pack.favorite === true,
    restrictions,
    status: {
      state,
      installed: INSTALLED.has(state),
      update: state === 'update' ? (pack.update ?? null) : null,
      location: user ? null : (pack.location ?? 'main'),
    },
    ...(user && { userSupplied: true, path: `/fixture/mine/${id}` }),
  };
}

/**
 * Extends the pack's row, replacing nothing in it. Tier 3 marks the terms as needing confirmation;
 * a pack without terms keeps null there.
 */
export function detailsOf(pack: FixturePack): PackDetails {
  const { id, license, attribution = null, manualUrl, tier, issues, insts } = pack;
  const terms = termsOf(pack);
  return {
    ...rowOf(pack),
    licenseDetail: { label: license, url: `${pageOf(id)}/license`, authors: ['夹具'], attribution },
    terms: terms && { ...terms, summary: terms.summary.zh, summaries: terms.summary, mustConfirm: tier === 3 },
    manual: manualUrl ? { pageUrl: manualUrl } : null,
    instruments: insts.map((inst) => instrumentOf(pack, inst)),
    ...(issues && { knownIssues: issues }),
  };
}

interface Query {
  level?: string;
  query?: string;
  families?: string[];
  kinds?: string[];
  languages?: string[];
  tags?: string[];
  quality?: string;
  tiers?: number[];
  installed?: boolean;
  updatesOnly?: boolean;
  favoritesOnly?: boolean;
  sort?: string;
  limit?: number;
}

/**
 * Counts equal values: zh, en, zh gives zh 2 and en 1. Numbers become string keys, so tier 3 is
 * counted under "3".
 */
const counted = (values: readonly (string | number)[]): Record<string, number> =>
  Object.fromEntries([...Map.groupBy(values, (value) => value)].map(([value, all]) => [value, all.length]));

/**
 * Holds what sorting and counting need beside the finished item, so packs and instruments can
 * share the same steps below.
 */
interface Found {
  pack: string;
  item: LibraryPack | LibraryInstrument;
  name: string;
  size: number;
  family: string[];
  kind: string;
  tier: number;
  state: string;
}

export function listOf(packs: readonly FixturePack[], query: Query, recents: readonly string[]) {
  const { level = 'pack', families = [], kinds = [], tiers = [], installed, limit = Number.POSITIVE_INFINITY } = query;
  // A blank query leaves no words, and fits then accepts everything, since 0 hits equal 0 words.
  const words = (query.query ?? '').toLowerCase().split(/\s+/).filter(Boolean);
  // Counts the words that occur at all, not how often they occur.
  const hits = (text: string) => words.filter((word) => text.toLowerCase().includes(word)).length;
  // All words must occur, though they may be spread over different texts. The line break between
  // texts keeps a word from matching across two of them, because no word contains white space.
  const fits = (...texts: (string | string[] | undefined)[]) => hits(texts.flat().join('\n')) === words.length;
  const { languages = [], tags = [], quality } = query;
  // An empty wish sets no limit; otherwise one shared value is enough.
  const someOf = (own: readonly string[] = [], wished: readonly string[] = []) =>
    wished.length === 0 || wished.some((one) => own.includes(one));
  const suits = (own: readonly string[]) => someOf(own, families);
  const wanted = packs.filter(
    (pack) =>
      (kinds.length === 0 || kinds.includes(pack.kind)) &&
      (tiers.length === 0 || tiers.includes(pack.tier)) &&
      (!query.updatesOnly || pack.state === 'update'),
  );
  const found = wanted.flatMap((pack): Found[] => {
    const { id, name, size, family, license, kind, tier, insts } = pack;
    const shared = { pack: id, kind, tier };
    if (level === 'instrument') {
      return insts
        .filter((inst) => fits(name, inst.name, inst.entry, inst.family, inst.arts) && suits([inst.family]))
        .filter((inst) => installed === undefined || inst.installed === installed)
        .filter((inst) => !quality || (inst.quality ?? pack.quality ?? 'final') === quality)
        .filter(() => someOf(pack.languages, languages))
        .map((inst) => {
          const item = instrumentOf(pack, inst);
          // An installed instrument counts as installed even when its pack is partial; one that is
          // not installed takes the pack's state.
          const state: string = inst.installed ? 'installed' : pack.state;
          return { ...shared, item, name: inst.name, size: item.size, family: [inst.family], state };
        });
    }
    // Lets a pack be found through its instruments' names, entries, families and articulations.
    const own = insts.flatMap((inst) => [inst.name, inst.entry, inst.family, ...(inst.arts ?? [])]);
    const row = rowOf(pack);
    const isWanted =
      fits(id, name, license, family, own) &&
      suits(family) &&
      someOf(pack.languages, languages) &&
      someOf(pack.tags, tags) &&
      (!quality || (pack.quality ?? 'final') === quality) &&
      (installed === undefined || row.status.installed === installed) &&
      (!query.favoritesOnly || pack.favorite);
    return isWanted ? [{ ...shared, item: row, name, size, family, state: pack.state as string }] : [];
  });
  // A recent key is a pack id or a pack id with # and more behind it. The # in the prefix keeps
  // pack a from matching a key of pack ab. With recents b#u0 and a, pack b gets 0, a gets 1 and
  // others get 2, which puts them last.
  const place = ({ pack }: { pack: string }) => {
    const at = recents.findIndex((key) => key === pack || key.startsWith(`${pack}#`));
    return at < 0 ? recents.length : at;
  };
  const byName = (a: { name: string }, b: { name: string }) => a.name.localeCompare(b.name, 'zh');
  // Without a named order, items with more query words in their name come first. The sort is
  // stable, so ties, and a query without words, keep the order of the packs.
  if (query.sort === 'name') found.sort(byName);
  else if (query.sort === 'size') found.sort((a, b) => b.size - a.size || byName(a, b));
  else if (query.sort === 'recent') found.sort((a, b) => place(a) - place(b) || byName(a, b));
  else found.sort((a, b) => hits(b.name) - hits(a.name));
  // Total and facets count all that was found; the limit cuts the items alone. With 30 hits and a
  // limit of 10, the answer has 10 items and a total of 30.
  return {
    items: found.slice(0, limit).map(({ item }) => item),
    total: found.length,
    level,
    facets: {
      families: counted(found.flatMap(({ family }) => family)),
      languages: counted(found.flatMap(({ item }) => ('languages' in item && item.languages) || [])),
      tiers: counted(found.map(({ tier }) => tier)),
      kinds: counted(found.map(({ kind }) => kind)),
      states: counted(found.map(({ state }) => state)),
    },
    catalog: { serial: 1, version: '夹具 2026.11', source: 'builtin', packs: packs.length },
  };
}
