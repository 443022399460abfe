/*
 * Runs a simulated library walk for many seeds and expects an empty list of what was missed. Ids
 * and the date are controlled, so that a walk depends on its seed.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { libraryWalk } from './simulated-walk.ts';

/**
 * Vitest moves `vi.mock` above the imports, so what its factory uses must be hoisted too.
 */
const ids = vi.hoisted(() => ({ last: 0 }));
vi.mock('../formats/id.ts', () => ({ newId: () => `id${String(++ids.last).padStart(10, '0')}` }));
afterEach(() => void vi.useRealTimers());

/**
 * With FROM=7 and SEEDS=2 these are 7 and 8, which repeats single walks.
 */
const SEEDS = Array.from({ length: Number(process.env.SEEDS ?? 40) }, (_, n) => Number(process.env.FROM ?? 1) + n);

/**
 * Only `Date` is faked: real timers still run, so waiting code goes on.
 */
function walk(seed: number, kind: Partial<Parameters<typeof libraryWalk>[0]> = {}): Promise<string[]> {
  ids.last = 0;
  vi.useFakeTimers({ toFake: ['Date'] });
  return libraryWalk({ atOnce: true, ...kind, seed, setTime: (time) => void vi.setSystemTime(time) });
}

it('loses no word and no card, and has each excerpt open its own document', { timeout: 600_000 }, async () => {
  for (const seed of SEEDS) expect({ seed, missed: await walk(seed, { atOnce: false }) }).toEqual({ seed, missed: [] });
});

it.each([
  ['', {}],
  [' and people work meanwhile', { isShared: true }],
  [', disks are full, windows are killed and clocks are wrong', { isRough: true }],
  [
    ', people work meanwhile, disks are full, windows are killed and clocks are wrong',
    { isShared: true, isRough: true },
  ],
])('does so too while devices sync at once and are cut off%s', { timeout: 600_000 }, async (_, kind) => {
  // Where a backup was made while a window was killed, its set may not know a document that was just being renamed.
  const known = 'isRough' in kind ? / cites .* \(gone\)/ : undefined;
  for (const seed of SEEDS) {
    const missed = (await walk(seed, kind)).filter((line) => !known?.test(line));
    // The seed is compared too, so that a failure names it.
    expect({ seed, missed }).toEqual({ seed, missed: [] });
  }
});
