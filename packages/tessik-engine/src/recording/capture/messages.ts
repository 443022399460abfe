/** One device, and the files into which its channels go. */
export interface InputPlan {
  /** The system's own choice without one. */
  device?: string;
  channels: number;
  files: { trackId: string; path: string; channels: number[] }[];
}

export interface CaptureOptions {
  sampleRate: number;
  inputs: InputPlan[];
}

/** Sound that never came; it is silent in the file. */
export interface Gap {
  frame: number;
  frames: number;
}

export interface CapturedFile {
  trackId: string;
  path: string;
  /** When the first frame was heard, on the engine's clock. */
  startMs: number;
  frames: number;
  gaps: Gap[];
  /** Why it ends early. */
  problem?: 'full' | 'gone' | string;
}

export interface Levels {
  device?: string;
  channel: number;
  peak: number;
  clipped: boolean;
}

export type ToCapture = { do: 'finish'; atMs: number };

export type FromCapture =
  /** Every input runs; `startMs` by track, and again whenever it is known better. */
  | { is: 'started'; startMs: Record<string, number> }
  | { is: 'levels'; inputs: Levels[] }
  | { is: 'failed'; message: string }
  | { is: 'problem'; trackId: string; problem: string }
  | { is: 'finished'; files: CapturedFile[] };
