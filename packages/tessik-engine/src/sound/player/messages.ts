import type { MeterKind, PrepareState, StripPreview } from '@lumivane/core/music';
import type { Sampled } from '../../samplers/index.ts';
import type { SongPlan } from '../plan/index.ts';
import type { MonitoredInput } from './monitor.ts';
import type { ReferencePlan } from './reference.ts';

/** What has changed of a plan; tracks and strips that are not named stay as they are. */
export interface PlanChange extends Partial<Pick<SongPlan, 'time' | 'beats'>> {
  version: number;
  sampleRate: number;
  end: number;
  tracks: SongPlan['tracks'];
  strips: SongPlan['strips'];
  trackIds: string[];
  stripIds: string[];
}

export interface PlayerOptions {
  sampleRate: number;
  /** Never opens a device. */
  silent: boolean;
  device?: string;
}

/** `command` numbers what moves the playhead, so that older reports can be told from newer ones. */
export type ToPlayer =
  | { do: 'plan'; change: PlanChange }
  /** Further samples of an instrument that plays. */
  | ({ do: 'samples' } & Pick<Sampled, 'key' | 'materials'>)
  | { do: 'play'; command: number; countInBars?: number }
  | { do: 'stop'; command: number }
  /** Goes on past the song's end, for who records there. */
  | { do: 'endless'; on: boolean }
  /** A short test tone, straight to the device. */
  | { do: 'beep' }
  | { do: 'reference'; reference: ReferencePlan | null }
  /** Inputs that are to be heard. */
  | { do: 'monitor'; inputs: MonitoredInput[] }
  | { do: 'seek'; sample: number; jump: number; command: number }
  | { do: 'loop'; ticks: [number, number] | null; command: number }
  | { do: 'metronome'; on: boolean; gainDb: number }
  | { do: 'gain'; db: number }
  | { do: 'preview'; strip: string; values: StripPreview }
  | { do: 'key'; track: string; pitch: number; down: boolean; velocity: number; seconds?: number }
  | { do: 'device'; device?: string }
  | { do: 'spectrum'; strip: string | null; fftSize: number; hz: number }
  | { do: 'close' };

export interface Position {
  /** Milliseconds since 1970, when the sample is heard. */
  tMs: number;
  sample: number;
  tick: number;
  jump: number;
  playing: boolean;
  /** Clicks count in: the playhead is about to run. */
  counting?: boolean;
  command: number;
  loop: [number, number] | null;
  version: number;
}

export type FromPlayer =
  /** `lost`: after the last output had gone away. */
  | { is: 'started'; silent?: string; latency: number; lost: boolean; fallback?: true }
  | { is: 'position'; at: Position; late: number; lateMaxMs: number }
  | { is: 'meters'; strips: string[]; kinds: MeterKind[]; tMs: number; levels: Float32Array<ArrayBuffer> }
  | { is: 'spectrum'; strip: string; fftSize: number; bins: Float32Array<ArrayBuffer> }
  | { is: 'prepare'; state: Omit<PrepareState, 'seq'>; version: number }
  /** When the test tone was heard. */
  | { is: 'beeped'; tMs: number }
  /** An input that was to be heard has ended, or could not be opened. */
  | { is: 'unmonitored'; reason: string }
  | { is: 'problem'; message: string };
