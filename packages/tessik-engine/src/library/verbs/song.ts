/*
 * Works out which packs a song's sounds come from, and from that tells what is missing, what
 * limits their use and whom to credit. One walk over the song's tracks links each played sound to
 * its file and its pack, and the verbs filter and group its results in their own ways. The list of
 * missing sounds also yields install requests, each restricted to the instruments that are played
 * where that is possible. Auditing and crediting include the sounds inside recordings; looking for
 * missing ones doesn't.
 */
import { existsSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import type { InstallPlan, MissingItem } from '@lumivane/core/music';
import type { Song } from '../../engine/index.ts';
import { creditOf } from '../../singer/index.ts';
import { locatorOf, recordedSounds } from '../../sound/index.ts';
import { termsOf } from '../catalogue/plan.ts';
import { creditsFor } from '../credits.ts';
import { BUILT_IN, type Pack } from '../packs.ts';
import { Refused } from '../refused.ts';
import { instrumentsOf, licenseOf, nameOf, rightsOf } from '../rows.ts';
import type { Handlers, Host } from './host.ts';

const LIMITS = {
  'non-commercial': { zh: '不许商用的声音', en: 'Not for commercial use' },
  'custom-terms': { zh: '有自己条款的声音', en: 'With terms of their own' },
};
/**
 * Keeps only the restrictions that have a wording above. Others are dropped here, though an audit
 * still lists them as `allRestrictions`.
 */
const limitsIn = (restrictions: readonly string[] = []) =>
  restrictions.filter((one): one is keyof typeof LIMITS => Object.hasOwn(LIMITS, one));

/** One line for each limit. */
function noticeOf(packs: readonly { name: string; restrictions: readonly string[] }[], lang: 'zh' | 'en'): string {
  // Grouping turns packs with limits into limits with packs. If A is non-commercial and B has both
  // limits, the English notice is `Not for commercial use: A, B` and, on a second line, `With
  // terms of their own: B`.
  const limited = Map.groupBy(
    packs.flatMap(({ name, restrictions }) => limitsIn(restrictions).map((limit) => ({ name, limit }))),
    ({ limit }) => limit,
  );
  const [colon, comma] = lang === 'zh' ? ['：', '、'] : [': ', ', '];
  return [...limited]
    .map(([limit, own]) => LIMITS[limit][lang] + colon + own.map(({ name }) => name).join(comma))
    .join('\n');
}

/** The sounds that a song plays, by pack, and whether their files are there. `recorded` adds those in recordings. */
async function usedBy(host: Host, song: Song | undefined, { recorded = false } = {}) {
  if (!song) throw new Refused('no_project', 'no project');
  const locate = locatorOf(host.context, song);
  const all = await host.packs.all();
  const tracks = [...Object.values(song.tables.tracks), ...(recorded ? recordedSounds(song) : [])];
  return tracks.flatMap((track) => {
    const { instrument, kind, vocal } = track;
    const { packId, path } = vocal?.voicebank ?? {};
    // Without a recorded voice the engine's own sings, and a sampler plays the song's own recordings.
    const isOwn = instrument?.sampler && !instrument.asset;
    // Audio tracks, vocals without a recorded voice and samplers without an asset need no pack. An
    // instrument track with neither sampler nor asset does go on, with `asset` undefined, and is
    // assigned to the built-in pack.
    if (kind === 'audio' || (kind === 'vocal' ? !path : isOwn)) return [];
    const asset = kind === 'vocal' && path ? { ...(packId && { packId }), path } : instrument?.asset;
    const file = asset && locate(asset);
    // An asset belongs to a pack if it names the pack's id or if its file lies under the pack's
    // path. The second test finds the pack of an asset that carries no `packId`.
    const pack = all.find(({ id, path }) =>
      asset ? id === asset.packId || (path !== null && !!file?.startsWith(path)) : id === BUILT_IN,
    );
    // Packs without a catalogue listing, such as mounted folders, count as installed. No file to
    // look for counts as being there, so the built-in sounds are never reported missing.
    const isInstalled = pack !== undefined && pack.listing?.state !== 'available';
    return [{ track, asset, pack, isInstalled, isThere: file === undefined || existsSync(file) }];
  });
}

/**
 * A pack that the catalogue doesn't list is treated as tier 1.
 */
const tierOf = ({ listing }: Pack) => listing?.pack.tier ?? 1;

/**
 * Called for sounds whose file is gone: if the pack itself is installed, it must be this one
 * instrument that is lacking.
 */
function reasonOf({ pack, isInstalled }: Use): MissingItem['reason'] {
  if (!pack) return 'unknown-pack';
  return isInstalled ? 'instrument-missing' : 'not-installed';
}

type Use = Awaited<ReturnType<typeof usedBy>>[number];

/** What a song lacks, and what would bring it back: of each pack only the instruments that are played. */
export async function missingIn(host: Host, song: Song | undefined) {
  const gone = (await usedBy(host, song)).filter(({ isThere }) => !isThere);
  // Three tracks that play the same lost file give one item with three track ids.
  const byFile = Map.groupBy(gone, ({ asset }) => `${asset?.packId ?? ''}:${asset?.path}`);
  const items = [...byFile.values()].map((uses) => {
    const [{ asset, pack }] = uses;
    // The asset's own pack id comes first, so a pack that isn't known here can still be named.
    // Without any id the name is taken from the folder: `sounds/keys/a.sfz` gives `keys`.
    const id = asset?.packId ?? pack?.id ?? '';
    return {
      pack: id,
      packName: pack ? nameOf(pack, host.lang) : id || basename(dirname(asset?.path ?? '')),
      path: asset?.path ?? '',
      entry: pack ? (asset?.path ?? null) : null,
      tier: pack ? tierOf(pack) : null,
      reason: reasonOf(uses[0]),
      tracks: uses.map(({ track }) => track.id),
    };
  });
  // Grouped by the catalogue's pack object. Sounds whose pack has no listing all fall under
  // undefined and produce no request, as there is nothing to install them from.
  const requests = [...Map.groupBy(gone, ({ pack }) => pack?.listing?.pack)].flatMap(([pack, uses]) => {
    const played = uses.map(({ asset }) => asset?.path ?? '');
    // If only `Piano.sfz` is played, the request names that instrument. If `samples/3.wav` is
    // played too and isn't an entry, `every` fails, `instruments` is left out and the whole pack
    // is requested.
    const entries = pack?.instruments.filter(({ entry }) => played.includes(entry)).map(({ entry }) => entry) ?? [];
    // A sound that isn't listed by itself comes with the whole pack.
    return pack
      ? [{ pack: pack.id, ...(played.every((one) => entries.includes(one)) && { instruments: entries }) }]
      : [];
  });
  return { items, requests };
}

export const songVerbs = (host: Host): Pick<Handlers, 'missing' | 'audit' | 'credits'> => {
  /** Of every pack with which nothing is forbidden its first instrument of the same kind; those that are there first. */
  async function alternativesFor(family: string) {
    const found = (await host.packs.all()).flatMap((pack) => {
      const same = instrumentsOf(pack, host.lang).filter((one) => one.family === family);
      // An installed instrument is preferred; otherwise the first of that family stands for the
      // pack. One is enough, so a large pack can't fill the list.
      const one = same.find(({ installed }) => installed) ?? same[0];
      if (!one || tierOf(pack) === 3 || rightsOf(pack).restrictions.length > 0) return [];
      const { entry, name, tier, installed } = one;
      const about = { packName: nameOf(pack, host.lang), license: licenseOf(pack, host.lang) };
      return [{ pack: pack.id, ...about, entry, name, tier, installed, family }];
    });
    // The sort is stable, so within the installed and the not installed ones the packs keep their
    // order.
    return found.sort((a, b) => Number(b.installed) - Number(a.installed));
  }

  // A sound that isn't among the pack's instruments, or that has no asset, counts as `other`, and
  // alternatives are then looked for in that family.
  const familyOf = ({ pack, asset }: Use) =>
    pack?.instruments.find(({ entry }) => entry === asset?.path)?.family ?? 'other';

  function aboutPack(pack: Pack, isInstalled: boolean) {
    const terms = pack.listing ? termsOf(pack.listing.pack) : null;
    return {
      id: pack.id,
      name: nameOf(pack, host.lang),
      license: licenseOf(pack, host.lang),
      ...rightsOf(pack),
      tier: tierOf(pack),
      installed: isInstalled,
      userSupplied: pack.userSupplied,
      terms: terms && { termsId: terms.termsId, summary: terms.summary[host.lang], url: terms.url },
    };
  }

  return {
    async missing(_, __, song) {
      const { items, requests } = await missingIn(host, song);
      const plans: InstallPlan[] = [];
      // One plan at a time. A request that can't be planned stays in `requests` but adds neither a
      // plan nor bytes to `downloadBytes`.
      for (const request of requests) {
        // The disk that holds the pack may be away.
        const plan = await host.jobs.plan(request).catch(() => undefined);
        if (plan) plans.push(plan);
      }
      const isUnknown = ({ reason }: (typeof items)[number]) => reason === 'unknown-pack';
      // Sounds of an unknown pack are kept apart, because no request can bring them back.
      return {
        missing: items.filter((item) => !isUnknown(item)),
        unresolvable: items.filter(isUnknown),
        requests,
        plans,
        downloadBytes: plans.reduce((bytes, plan) => bytes + plan.downloadBytes, 0),
      };
    },
    async audit(_, __, song) {
      // Whether a pack is installed depends on the pack alone, so the first use speaks for the
      // whole group. Uses without a pack get no row.
      const used = Map.groupBy(await usedBy(host, song, { recorded: true }), ({ pack }) => pack);
      const found = [...used].flatMap(([pack, uses]) =>
        pack ? [{ ...aboutPack(pack, uses[0].isInstalled), uses }] : [],
      );
      // Must return one row per use in the same order, since the audit below looks up
      // `uses[index]` for each row.
      const tracksOf = (uses: readonly Use[]) =>
        uses.map(({ track, asset }) => ({
          id: track.id,
          name: track.name,
          path: asset?.path ?? '',
          entry: asset?.path ?? '',
        }));
      // One limit with a wording is enough to list a pack here and to make `commercialOk` false,
      // even when that limit is `custom-terms` and not `non-commercial`.
      const restricted = found.filter(({ restrictions }) => limitsIn(restrictions).length > 0);
      return {
        packs: found.map(({ uses, ...about }) => ({ ...about, tracks: tracksOf(uses) })),
        restricted: await Promise.all(
          restricted.map(async ({ id, name, license, restrictions, terms, uses }) => ({
            pack: id,
            name,
            license,
            restrictions: limitsIn(restrictions),
            allRestrictions: restrictions,
            termsUrl: terms?.url ?? null,
            tracks: await Promise.all(
              tracksOf(uses).map(async (track, index) => {
                const family = familyOf(uses[index]);
                return { ...track, family, alternatives: await alternativesFor(family) };
              }),
            ),
          })),
        ),
        commercialOk: restricted.length === 0,
        exportNotice: noticeOf(restricted, host.lang),
        needsAttribution: found.some(({ needsAttribution }) => needsAttribution),
      };
    },
    async credits(_, __, song) {
      // Called first because it refuses when there is no song.
      const all = await usedBy(host, song, { recorded: true });
      const credits = song ? await creditsFor(host.context, song) : [];
      const credited = new Set(credits.flatMap(({ trackIds }) => trackIds));
      // Adds the packs with at least one track that no credit covers. The set keeps a pack with
      // several such tracks to a single mention.
      const others = new Set(all.flatMap(({ pack, track }) => (pack && !credited.has(track.id) ? [pack] : [])));
      // A pack with voices gives a line for each voice, not just for those the song uses; any
      // other gives its name and licence. These lines follow the credits found above.
      const lines = [...others].flatMap((pack) =>
        pack.voices.length > 0
          ? pack.voices.map(creditOf)
          : [`${nameOf(pack, host.lang)} (${licenseOf(pack, host.lang)})`],
      );
      return { text: [...credits.map(({ text }) => text), ...lines].join('\n') };
    },
  };
};
