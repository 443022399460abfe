import { Worker } from 'node:worker_threads';
import type { DeliveryOutput, ReleaseMetadata } from '@lumivane/core/music';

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
export async function encode(job: EncodeJob, signal: AbortSignal): Promise<Uint8Array> {
  signal.throwIfAborted();
  const worker = new Worker(new URL('./encoder-worker.ts', import.meta.url), { workerData: job });
  const stop = () => void worker.terminate();
  signal.addEventListener('abort', stop);
  try {
    return await new Promise<Uint8Array>((resolve, reject) => {
      worker.on('message', resolve);
      worker.on('error', reject);
      worker.on('exit', () => reject(new Error('The encoder has ended')));
    });
  } catch (error) {
    signal.throwIfAborted();
    throw error;
  } finally {
    signal.removeEventListener('abort', stop);
    stop();
  }
}
