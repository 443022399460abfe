import type { LibraryError } from '@lumivane/core/music';
import { create } from 'zustand';
import { useInstrumentBrowser } from './browser.ts';
import { takeJobs } from './library.ts';
import { callLibrary } from './port.ts';

export type Check =
  | { state: 'running' }
  | { state: 'failed'; error: LibraryError }
  | { state: 'done'; missing: number; corrupted: number };

/** The last check of each pack's files. */
export const useVerifying = create<Readonly<Record<string, Check | undefined>>>()(() => ({}));

async function verify(pack: string): Promise<void> {
  useVerifying.setState({ [pack]: { state: 'running' } });
  const answer = await callLibrary('verify', { pack });
  const check: Check = answer.ok
    ? { state: 'done', missing: answer.result.missing.length, corrupted: answer.result.corrupted.length }
    : { state: 'failed', error: answer.error };
  useVerifying.setState({ [pack]: check });
}

/** Checks a pack, and shows what came of it in its details. */
export async function verifyPack(pack: string): Promise<void> {
  useInstrumentBrowser.setState({ view: 'browse', detail: { pack } });
  await verify(pack);
}

/** One after the other: each reads all of its files. */
export async function verifyAll(packs: readonly string[]): Promise<void> {
  for (const pack of packs) await verify(pack);
}

export async function repairPack(pack: string): Promise<void> {
  const answer = await callLibrary('repair', { pack });
  if (answer.ok) takeJobs(answer.result.jobs);
  useVerifying.setState({ [pack]: answer.ok ? undefined : { state: 'failed', error: answer.error } });
}
