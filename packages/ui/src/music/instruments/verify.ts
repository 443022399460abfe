import { create } from 'zustand';
import { useInstrumentBrowser } from './browser.ts';
import { takeJobs } from './library.ts';
import { callLibrary } from './port.ts';
import type { LibraryError, LibraryJob } from './protocol.ts';

type Check =
  | { pack: string; state: 'running' }
  | { pack: string; state: 'failed'; error: LibraryError }
  | { pack: string; state: 'done'; missing: number; corrupted: number };

/** The last check of a pack's files; its details show it. */
export const useVerifying = create<{ check: Check | null }>()(() => ({ check: null }));

export async function verifyPack(pack: string): Promise<void> {
  useInstrumentBrowser.setState({ detail: { pack } });
  useVerifying.setState({ check: { pack, state: 'running' } });
  const answer = await callLibrary<{ missing: string[]; corrupted: string[] }>('verify', { pack });
  const check: Check = answer.ok
    ? { pack, state: 'done', missing: answer.result.missing.length, corrupted: answer.result.corrupted.length }
    : { pack, state: 'failed', error: answer.error };
  if (useVerifying.getState().check?.pack === pack) useVerifying.setState({ check });
}

export async function repairPack(pack: string): Promise<void> {
  const answer = await callLibrary<{ jobs: LibraryJob[] }>('repair', { pack });
  if (answer.ok) takeJobs(answer.result.jobs);
  useVerifying.setState({ check: answer.ok ? null : { pack, state: 'failed', error: answer.error } });
}
