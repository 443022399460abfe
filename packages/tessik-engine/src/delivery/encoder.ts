import type { DeliveryOutput, ReleaseMetadata } from '@lumivane/core/music';
import { JobThread } from '../threads/index.ts';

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

/** One for all files of an export, and the next: to begin a thread can take longer than its work. */
const thread = new JobThread<EncodeJob, Uint8Array>(new URL('./encoder-worker.ts', import.meta.url));

/** A WAV file, made in another thread. One that is cancelled is not waited for. */
export async function encode(job: EncodeJob, signal: AbortSignal): Promise<Uint8Array> {
  signal.throwIfAborted();
  const { promise: cancelled, reject } = Promise.withResolvers<never>();
  const cancel = () => reject(signal.reason);
  signal.addEventListener('abort', cancel);
  try {
    return await Promise.race([thread.ask(job), cancelled]);
  } finally {
    signal.removeEventListener('abort', cancel);
  }
}
