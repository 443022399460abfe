import { tx } from '@lumivane/core/i18n';
import type { Asset, TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect } from 'react';
import { create } from 'zustand';
import { fieldsOf } from '../session/index.ts';
import { rangeText, readVocalRange } from './vocal-assets.ts';

export interface BankAsset {
  packId?: string;
  path: string;
}

/** A singer that tracks can have. */
export interface InstalledVoicebank {
  key: string;
  name: string;
  /** As text; empty while nobody has measured it. */
  range: string;
  /** In the song's folder, or in one of the user's own. */
  mine: boolean;
  langs: string[];
  group: string;
  speakers: { name: string; label: string; isDefault: boolean }[];
  /** What sings: recordings, or trained networks. */
  type: 'utau' | 'diffsinger';
  /** None for the voice that the engine makes up itself. */
  asset: BankAsset | null;
  /** Other names for the same voice. */
  also: BankAsset[];
}

/** A track that is on its way to another singer. */
export interface PendingSinger {
  tok: number;
  phase: 'commit' | 'synth';
  bank: InstalledVoicebank;
  version?: number;
  done?: number;
  total?: number;
}

interface VoicebankList {
  list: InstalledVoicebank[];
  pending: Readonly<Record<string, PendingSinger>>;
}

export const useVoicebankList = create<VoicebankList>()(() => ({ list: [], pending: {} }));

const ownVoice = (): InstalledVoicebank => ({
  key: 'own',
  name: tx('简单歌声'),
  range: '',
  mine: false,
  langs: [],
  group: '',
  speakers: [],
  type: 'utau',
  asset: null,
  also: [],
});

function installed({ name, type, absolutePath, asset, languages, capabilities }: Asset): InstalledVoicebank[] {
  if (!asset) return [];
  const range = readVocalRange(fieldsOf(capabilities?.vocal)?.range);
  const speakers = (capabilities?.speakers ?? []) as { name?: string; label?: string; isDefault?: boolean }[];
  const { packId, path } = asset;
  return [
    {
      key: absolutePath ?? `${packId ?? ''}:${path}`,
      name,
      range: range ? rangeText(range) : '',
      mine: packId === undefined,
      langs: languages ?? [],
      group: '',
      speakers: speakers.flatMap(({ name: id, label = id, isDefault = false }) =>
        id && label ? [{ name: id, label, isDefault }] : [],
      ),
      type: type === 'diffsinger' ? type : 'utau',
      asset: { ...(packId !== undefined && { packId }), path },
      also: absolutePath ? [{ path: absolutePath }] : [],
    },
  ];
}

async function loadVoicebanks(project: Pick<ProjectClient, 'listAssets'>): Promise<void> {
  const listed = await project.listAssets({ types: ['voicebank'] }).catch(() => undefined);
  if (listed) useVoicebankList.setState({ list: [ownVoice(), ...listed.assets.flatMap(installed)] });
}

/** The singers that there are, looked up when the first view needs them and whenever one comes or goes. */
export function useVoicebanks(project: ProjectClient): VoicebankList {
  useEffect(() => {
    void loadVoicebanks(project);
    return project.onAssets(() => void loadVoicebanks(project));
  }, [project]);
  return useVoicebankList();
}

/** Empty for a singer who is a whole pack. */
const plain = (path: string) => path.replaceAll('\\', '/').replace(/^\.(?:\/|$)|\/+$/g, '');

/** The singer of a vocal track; null for the voice that the engine makes up, and for one that nobody finds. */
export function matchVoicebank(
  { vocal }: Pick<TrackRow, 'vocal'>,
  list: readonly InstalledVoicebank[],
): InstalledVoicebank | null {
  const { voicebank } = vocal ?? {};
  if (!voicebank) return null;
  const path = plain(voicebank.path ?? '');
  const namesOf = ({ asset, also }: InstalledVoicebank) => (asset ? [asset, ...also] : also);
  const ofPack = ({ packId = '' }: BankAsset) => packId === (voicebank.packId ?? '');
  const exact = list.find((bank) => namesOf(bank).some((one) => ofPack(one) && plain(one.path) === path));
  if (exact || !path) return exact ?? null;
  const somewhere = list.find((bank) => namesOf(bank).some((one) => plain(one.path) === path));
  if (somewhere) return somewhere;
  const inside = list.filter((bank) =>
    namesOf(bank).some((one) => ofPack(one) && plain(one.path).startsWith(`${path}/`)),
  );
  return inside.length === 1 ? inside[0] : null;
}

/** What a track's singer is called; empty when it has none that anybody knows. */
export function singerLabel({ vocal }: Pick<TrackRow, 'vocal'>, list: readonly InstalledVoicebank[]): string {
  if (!vocal?.voicebank?.path) return list.find(({ asset }) => asset === null)?.name ?? '';
  const { packId = '', path } = vocal.voicebank;
  return matchVoicebank({ vocal }, list)?.name ?? (plain(path).split('/').at(-1) || packId);
}
