import { askWorker } from '../worker-calls.ts';
import type { LegacySlide } from './slides.ts';

interface Results {
  word: string;
  slides: LegacySlide[];
}

export interface LegacyRequest {
  format: keyof Results;
  bytes: Uint8Array;
}

/** Reads a file of the formats of 1997 to 2003 away from the page. */
export const askLegacyWorker = <Format extends keyof Results>(
  format: Format,
  bytes: Uint8Array,
): Promise<Results[Format]> =>
  askWorker(new Worker(new URL('./legacy.worker.ts', import.meta.url), { type: 'module' }), { format, bytes });
