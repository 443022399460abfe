/*
 * Compares what a song's tracks use with the packs at hand. missingOf finds the instruments that
 * are not installed and plans how to get them, auditOf reports the limits of the installed ones
 * with possible replacements, and creditsOf writes the credits. They look packs up by the id in
 * each use and change neither the uses nor the packs.
 */
import type { AuditResult, InstallPlan, InstallRequest, MissingItem, MissingReply } from '@lumivane/core/music';
import type { FixturePack } from './catalog.ts';

/** A track of the made-up song, and what it plays. */
export interface Use {
  track: string;
  trackName: string;
  pack: string;
  entry: string;
}

type Packs = ReadonlyMap<string, FixturePack>;

export function missingOf(
  packs: Packs,
  uses: readonly Use[],
  planOf: (request: InstallRequest) => InstallPlan,
): MissingReply {
  // An unknown pack, an unknown entry and an instrument that is not installed all count as gone.
  const gone = uses.filter(
    ({ pack, entry }) => !packs.get(pack)?.insts.some((inst) => inst.entry === entry && inst.installed),
  );
  // Tracks that lack the same instrument share one item, while two lacking instruments of one pack
  // give two.
  const items = [...Map.groupBy(gone, ({ pack, entry }) => `${pack}#${entry}`).values()].map((own): MissingItem => {
    const [{ pack, entry }] = own;
    const known = packs.get(pack);
    // Tells a pack that is there without this instrument from one that isn't fully there; an
    // unknown pack gets its own reason below.
    const reason = known?.state === 'installed' ? 'instrument-missing' : 'not-installed';
    return {
      pack,
      packName: known?.name ?? pack,
      path: entry,
      entry: known ? entry : null,
      tier: known?.tier ?? null,
      reason: known ? reason : 'unknown-pack',
      tracks: own.map(({ track }) => track),
    };
  });
  // Grouping by pack gives one request and one plan per known pack, so two missing instruments of
  // the same pack don't count its download twice.
  const wanted = Map.groupBy(
    items.filter(({ pack }) => packs.has(pack)),
    ({ pack }) => pack,
  );
  const requests = [...wanted.keys()].map((pack) => ({ pack }));
  const plans = requests.map(planOf);
  return {
    missing: items.filter(({ reason }) => reason !== 'unknown-pack'),
    unresolvable: items.filter(({ reason }) => reason === 'unknown-pack'),
    requests,
    plans,
    downloadBytes: plans.reduce((sum, { downloadBytes }) => sum + downloadBytes, 0),
  };
}

const trackOf = ({ track, trackName, entry }: Use) => ({ id: track, name: trackName, path: entry, entry });

const LIMITS = new Set(['non-commercial', 'custom-terms']);

export function auditOf(packs: Packs, uses: readonly Use[]): AuditResult {
  // Packs without any installed instrument drop out here, so they don't affect the restrictions or
  // the attribution flag either.
  const used = [...Map.groupBy(uses, ({ pack }) => pack)].flatMap(([id, own]) => {
    const pack = packs.get(id);
    return pack?.insts.some(({ installed }) => installed) ? [{ pack, own }] : [];
  });
  const restricted = used.flatMap(({ pack, own }) => {
    // Only the restrictions in LIMITS make a pack restricted; the full list still goes out as
    // allRestrictions.
    const restrictions = (pack.restrictions ?? []).filter((one) => LIMITS.has(one));
    if (restrictions.length === 0) return [];
    // A replacement is another pack below tier 3 that covers this pack's first family. Its first
    // instrument is offered, installed or not.
    const alternatives = [...packs.values()]
      .filter(({ id, tier, family }) => id !== pack.id && tier < 3 && family.includes(pack.family[0]))
      .map(({ id, name, tier, license, family: [family], insts: [first] }) => ({
        ...{ pack: id, packName: name, entry: first.entry, name: first.name, tier, license, family },
        installed: first.installed,
      }));
    const tracks = own.map((use) => ({ ...trackOf(use), family: pack.family[0], alternatives }));
    const rights = { restrictions, allRestrictions: pack.restrictions ?? [], termsUrl: null };
    return [{ pack: pack.id, name: pack.name, license: pack.license, ...rights, tracks }];
  });
  // A song without restricted packs, even one that uses nothing, is commercialOk and has an empty
  // notice. One used pack above tier 1 is enough to need attribution.
  return {
    packs: used.map(({ pack: { id, name, tier, license, restrictions = [], user }, own }) => ({
      ...{ id, name, tier, license, restrictions, userSupplied: user === true },
      ...{ installed: true, needsAttribution: tier > 1, terms: null },
      tracks: own.map(trackOf),
    })),
    restricted,
    commercialOk: restricted.length === 0,
    needsAttribution: used.some(({ pack }) => pack.tier > 1),
    exportNotice: restricted.length > 0 ? `这份工程用了 ${restricted.length} 个带使用限制的库（夹具）` : '',
  };
}

/** One line for each pack in use. */
export const creditsOf = (packs: Packs, uses: readonly Use[]): string =>
  [...new Set(uses.flatMap(({ pack }) => packs.get(pack) ?? []))]
    .map(({ attribution, name, license }) => attribution ?? `${name}（${license}）`)
    .join('\n');
