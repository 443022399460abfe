import { existsSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import type { Song } from '../../engine/index.ts';
import { creditOf } from '../../singer/index.ts';
import { locatorOf } from '../../sound/index.ts';
import { BUILT_IN } from '../packs.ts';
import { Refused } from '../refused.ts';
import { licenseOf, nameOf, rightsOf } from '../rows.ts';
import type { Host, Verbs } from './host.ts';

const noticeOf = (names: readonly string[], lang: 'zh' | 'en') =>
  ({
    zh: `不许商用的声音：${names.join('、')}`,
    en: `Not for commercial use: ${names.join(', ')}`,
  })[lang];

export const songVerbs = (host: Host): Verbs => {
  /** The sounds that a song uses, by pack, and whether their files are there. */
  async function usedBy(song: Song | undefined) {
    if (!song) throw new Refused('no_project', 'no project');
    const locate = locatorOf(host.context, song);
    const all = await host.packs.all();
    return Object.values(song.tables.tracks).flatMap((track) => {
      const { instrument, kind, vocal } = track;
      const { packId, path } = vocal?.voicebank ?? {};
      // Without a recorded voice the engine's own sings.
      if (kind === 'audio' || (kind === 'vocal' && !path)) return [];
      const asset = kind === 'vocal' && path ? { ...(packId && { packId }), path } : instrument?.asset;
      const file = asset && locate(asset);
      const pack = all.find(({ id, path }) =>
        asset ? id === asset.packId || (path !== null && !!file?.startsWith(path)) : id === BUILT_IN,
      );
      return [{ track, asset, pack, isThere: file === undefined || existsSync(file) }];
    });
  }

  return {
    async missing(_, __, song) {
      const gone = (await usedBy(song)).filter(({ isThere }) => !isThere);
      const byFile = Map.groupBy(gone, ({ asset }) => `${asset?.packId ?? ''}:${asset?.path}`);
      const items = [...byFile.values()].map((uses) => {
        const [{ asset, pack }] = uses;
        const id = asset?.packId ?? pack?.id ?? '';
        return {
          pack: id,
          packName: pack ? nameOf(pack, host.lang) : id || basename(dirname(asset?.path ?? '')),
          path: asset?.path ?? '',
          entry: pack ? (asset?.path ?? null) : null,
          tier: pack ? 1 : null,
          reason: pack ? 'instrument-missing' : 'unknown-pack',
          tracks: uses.map(({ track }) => track.id),
        };
      });
      return { missing: items, unresolvable: items, requests: [], plans: [], downloadBytes: 0 };
    },
    async audit(_, __, song) {
      const used = Map.groupBy(await usedBy(song), ({ pack }) => pack);
      const found = [...used].flatMap(([pack, uses]) => {
        if (!pack) return [];
        const tracks = uses.map(({ track, asset }) => ({
          id: track.id,
          name: track.name,
          path: asset?.path ?? '',
          entry: asset?.path ?? '',
        }));
        const { id, userSupplied } = pack;
        const license = licenseOf(pack, host.lang);
        const plain = { tier: 1, installed: true, ...rightsOf(pack), terms: null };
        return [{ id, name: nameOf(pack, host.lang), license, userSupplied, tracks, ...plain }];
      });
      const restricted = found.filter(({ restrictions }) => restrictions.includes('non-commercial'));
      const names = restricted.map(({ name }) => name);
      return {
        packs: found,
        restricted: restricted.map(({ id, restrictions, ...pack }) => ({
          ...pack,
          pack: id,
          restrictions: ['non-commercial'],
          allRestrictions: restrictions,
        })),
        commercialOk: restricted.length === 0,
        exportNotice: restricted.length > 0 ? noticeOf(names, host.lang) : '',
        needsAttribution: found.some(({ needsAttribution }) => needsAttribution),
      };
    },
    async credits(_, __, song) {
      const used = new Set((await usedBy(song)).flatMap(({ pack }) => pack ?? []));
      const lines = [...used].flatMap((pack) =>
        pack.voices.length > 0
          ? pack.voices.map(creditOf)
          : [`${nameOf(pack, host.lang)} (${licenseOf(pack, host.lang)})`],
      );
      return { text: lines.join('\n') };
    },
  };
};
