import type { StageStatus } from '@lumivane/core/music';
import { create } from 'zustand';

/** Which music dialog shows, and what it opens with. */
export type DialogRecord = { kind: string } & Record<string, unknown>;

export type InteropFormat = 'mid' | 'ustx' | 'dawproject' | 'wav';

export interface InteropForm {
  formats: readonly InteropFormat[];
  /** Within the project's folder. */
  dir: string;
  name: string;
  bitDepth: 16 | 24 | '32f';
  dither: boolean;
}

export const BIT_DEPTHS = [
  [16, '16 bit'],
  [24, '24 bit'],
  ['32f', '32 bit float'],
] as const;

export const AAF_RATES = [23.976, 24, 25, 29.97, 30] as const;

export interface AafForm {
  name: string;
  /** When the song begins; empty for none. */
  timecode: string;
  fps: (typeof AAF_RATES)[number];
  /** Only at 29.97. */
  dropFrame: boolean;
  /** Sounds within the file, not beside it. */
  embed: boolean;
  stereo: 'split' | 'interleaved';
  withInserts: boolean;
  bitDepth: 16 | 24 | '32f';
  /** The engine chooses where none are named. */
  tracks?: readonly string[] | undefined;
}

export interface ProducePanelState {
  dialog: DialogRecord | null;
  /** The delivery target that shows. */
  target: string;
  interop: InteropForm;
  interopBusy: boolean;
  syncBusy: boolean;
  aaf: AafForm;
  aafBusy: boolean;
  /** How far the agents' work on the song is. */
  orch: StageStatus | null;
  /** Asks the engine for the stage anew; none while nobody may. */
  refreshStage: (() => unknown) | null;
}

export const useProducePanel = create<ProducePanelState>()(() => ({
  dialog: null,
  target: 'master',
  interop: { formats: ['mid', 'wav'], dir: '', name: '', bitDepth: 24, dither: true },
  interopBusy: false,
  syncBusy: false,
  aaf: {
    name: '',
    timecode: '',
    fps: 25,
    dropFrame: false,
    embed: false,
    stereo: 'split',
    withInserts: true,
    bitDepth: 24,
  },
  aafBusy: false,
  orch: null,
  refreshStage: null,
}));

export const openMusicDialog = (dialog: DialogRecord): void => useProducePanel.setState({ dialog });
export const closeMusicDialog = (): void => useProducePanel.setState({ dialog: null });
