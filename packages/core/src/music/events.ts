import type { Issue } from './errors.ts';
import type { LibraryEvent } from './library-verbs.ts';
import type { Actor, RecordingStatus, SongOutline } from './requests.ts';
import type { MeterKind, RowPatch } from './rows.ts';

export interface PrepareState {
  seq: number;
  building: boolean;
  tracks: { track: string; done: number; total: number }[];
  /** Tracks that keep their own voice though they are given that of a model, and why. */
  voices?: { track: string; issue: Issue }[];
}

export interface PatchEvent {
  ev: 'patch';
  project: string;
  version: number;
  baseVersion: number;
  patches: RowPatch[];
  /** The receiver must load a snapshot. */
  resync?: boolean;
  /** The bars of the audio clips touched, by `audioClips/` and the clip's id. */
  barsOf?: Record<string, [number, number]>;
  kind: 'edit' | 'undo' | 'redo';
  actor: Actor;
  issues?: Issue[];
  canUndo: boolean;
  canRedo: boolean;
}

export interface PositionEvent {
  ev: 'position';
  project: string;
  /** On the engine's clock. */
  tMs: number;
  sample: number;
  tick: number;
  /** Grows at every jump of the playhead. */
  jumpGen: number;
  playing: boolean;
  /** 0 while stopped. */
  rate: number;
  sampleRate: number;
  loop: [number, number] | null;
  loopTicks: [number, number] | null;
  /** Whether it clicks. */
  metronome?: boolean;
  version: number;
  realtime: boolean;
  lateMaxMs: number;
}

/** `bin` holds peak left, peak right, rms left and rms right of each strip, then three more values of each. */
export interface MetersEvent {
  ev: 'meters';
  project: string;
  layout: number;
  strips?: string[];
  kinds?: MeterKind[];
  extra?: 3;
  tMs: number;
}

export interface SpectrumEvent {
  ev: 'spectrum';
  project: string;
  strip: string;
  fftSize: number;
  sampleRate: number;
}

export interface RecordingReport {
  sessionId: string;
  ok: boolean;
  error?: string;
  errors?: string[];
  /** Missing sound: where, and how many samples. */
  gaps?: { trackId: string; atSample: number; samples: number }[];
}

export interface InputLevel {
  device?: string;
  channel: number;
  peak: number;
  clipped: boolean;
}

export type RecordingEvent = { ev: 'recording'; project: string } & (
  | { kind: 'levels'; data: { inputs: InputLevel[] } }
  | { kind: 'state'; data: Pick<RecordingStatus, 'phase' | 'engine'> }
  | { kind: 'finished'; data: RecordingReport }
  /** Keys are played into these tracks. */
  | { kind: 'played'; data: { tracks: readonly string[] } }
  | { kind: 'devices'; data: Record<string, unknown> }
  | { kind: 'error'; data: { code: string; error: string } }
);

export type EngineEvent =
  | { ev: 'progress'; id: number; fraction: number; text?: string; outline?: SongOutline }
  | PatchEvent
  | PositionEvent
  | MetersEvent
  | SpectrumEvent
  | RecordingEvent
  | { ev: 'lint'; project: string; track: string; version: number; issues: Issue[] }
  | ({ ev: 'prepare'; project: string } & PrepareState)
  | { ev: 'assets'; project: string }
  | { ev: 'project'; project: string; state: 'closed' | 'saveFailed' | 'saved' | 'conflict'; message?: string }
  /** How far the stages are, or the brief, has changed: `stages` or `brief`. */
  | { ev: 'record'; project: string; record: string }
  | { ev: 'library'; event: LibraryEvent }
  | { ev: 'separate'; event: { event: string; jobId: string } & Record<string, unknown> }
  | { ev: 'engine'; state: 'stopping' | 'stopped' };
