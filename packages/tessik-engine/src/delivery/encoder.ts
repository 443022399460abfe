import type { DeliveryOutput, ReleaseMetadata } from '@lumivane/core/music';
import { inThread } from '../threads/index.ts';

export interface EncodeJob {
  /** Interleaved stereo floats. */
  file: string;
  frames: number;
  sampleRate: number;
  gainDb?: number;
  /** Silence at both ends is cut to this. */
  trim?: { headMs: number; tailMs: number };
  /** Only a stretch: both channels, one of them, what they share, or what parts them. */
  part?: { kind: 'both' | 'left' | 'right' | 'mid' | 'side'; from: number; length: number };
  output: Pick<DeliveryOutput, 'sampleRate' | 'bitDepth' | 'dither'>;
  info?: ReleaseMetadata;
}

/** A WAV file, made in a thread of its own. */
export const encode = (job: EncodeJob, signal: AbortSignal): Promise<Uint8Array> =>
  inThread(new URL('./encoder-worker.ts', import.meta.url), {
    workerData: job,
    signal,
    hear: (file: Uint8Array, made) => made(file),
  });
