import { inThread } from '../../threads/index.ts';
import type { FromRenderer, Measured, RenderJob, Share } from './job.ts';
import { sharesOf } from './shares.ts';

export type { Output } from './job.ts';
export { lostIn } from './shares.ts';

interface Watch {
  signal: AbortSignal;
  progress(fraction: number): void;
  /** As many as the computer has, otherwise. */
  cores?: number;
}

/**
 * Renders as fast as the processor can, on several threads where that is worth it. Files may differ in length: where
 * one ends sooner, silence follows.
 */
export async function render(job: RenderJob, { signal, progress, cores }: Watch): Promise<Measured> {
  const shares = sharesOf(job, cores);
  const done = shares.map(() => 0);
  const failure = new AbortController();
  const run = (share: Share, index: number): Promise<Measured> =>
    inThread(new URL('./worker.ts', import.meta.url), {
      workerData: share,
      signal: AbortSignal.any([signal, failure.signal]),
      hear(message: FromRenderer, made) {
        if ('measured' in message) return made(message.measured);
        done[index] = message.done;
        progress(Math.min(...done));
      },
    });
  try {
    const measured = await Promise.all(shares.map(run));
    // Each output came from one of the shares.
    const gather = <What extends 'loudness' | 'spectra'>(what: What): Measured[What] =>
      job.outputs.map((output) => {
        const index = shares.findIndex(({ outputs }) => outputs.includes(output));
        return measured[index]?.[what][shares[index].outputs.indexOf(output)];
      }) as Measured[What];
    const frames = Math.max(...measured.map((share) => share.frames));
    return { frames, loudness: gather('loudness'), spectra: gather('spectra') };
  } finally {
    // Where one fails, the others would work for nothing.
    failure.abort();
  }
}
