import { tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { exporting, saveBytes } from '../../frame/app/index.ts';

export interface RunningExport {
  id: number;
  name: string;
  step: string;
  /** From 0 to 1; unknown when left out. */
  share?: number;
  cancel: () => void;
}

export const useExports = create<{ running: RunningExport[] }>(() => ({ running: [] }));

export interface ExportJob {
  /** Aborted when the user cancels. */
  signal: AbortSignal;
  /** Says what is being done now. */
  step(text: string): void;
  /** Shows how far it is and lets the window answer; throws once the export was cancelled. */
  progress(done: number, total: number): Promise<void>;
}

/** Milliseconds of work after which the window has its turn. */
const SLICE = 30;
let exports = 0;

/**
 * Makes a file while the user sees its progress and can cancel it, and hands it over. `make` gives null when there is
 * nothing to hand over and it has said why. Failures are said here.
 */
export function runExport(name: string, make: (job: ExportJob) => Promise<Uint8Array | null>): Promise<void> {
  const id = ++exports;
  const cancelling = new AbortController();
  const { signal } = cancelling;
  const change = (next: (running: RunningExport[]) => RunningExport[]) =>
    useExports.setState(({ running }) => ({ running: next(running) }));
  const show = (fields: Partial<RunningExport>) =>
    change((running) => running.map((each) => (each.id === id ? { ...each, ...fields } : each)));
  const end = () => change((running) => running.filter((each) => each.id !== id));

  let rested = performance.now();
  const job: ExportJob = {
    signal,
    step: (step) => show({ step, share: undefined }),
    async progress(done, total) {
      if (performance.now() - rested > SLICE) {
        show({ share: done / total });
        await new Promise((resolve) => setTimeout(resolve));
        rested = performance.now();
      }
      signal.throwIfAborted();
    },
  };
  signal.addEventListener('abort', end);
  change((running) => [...running, { id, name, step: tx('正在生成 PDF…'), cancel: () => cancelling.abort() }]);
  return exporting(async () => {
    try {
      const bytes = await make(job).finally(end);
      if (bytes && !signal.aborted) await saveBytes(name, bytes);
    } catch (error) {
      if (!signal.aborted) throw error;
    }
  });
}
