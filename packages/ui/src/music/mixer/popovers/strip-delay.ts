/*
 * Finds the delay that shifts a whole strip and works out the command that sets it to a wanted
 * length. stripDelayCommand adds, updates or removes according to what stripDelayIn finds and
 * whether samples is 0.
 */
import type { Command, Insert, StripRow } from '@lumivane/core/music';
import { findReverbBlock } from '../dialogs/index.ts';

/** The delay that moves all of the strip's sound: neither an echo, nor what a reverb waits for. */
export function stripDelayIn(inserts: readonly Insert[]): Insert | undefined {
  // The range is half open: a delay at from is skipped, one at conv is not.
  const block = findReverbBlock(inserts);
  return inserts.find(
    ({ node }, index) =>
      node.type === 'delay' &&
      !node.feedback &&
      (node.mix ?? 1) === 1 &&
      !(block && index >= block.from && index < block.conv),
  );
}

export function stripDelayCommand({ id: stripId, inserts = [] }: StripRow, samples: number): Command | undefined {
  const found = stripDelayIn(inserts);
  const node = { type: 'delay', samples } as const;
  if (!found) return samples > 0 ? { cmd: 'addInsert', stripId, insert: { node } } : undefined;
  if (samples === 0) return { cmd: 'removeInsert', stripId, insertId: found.id };
  return { cmd: 'updateInsert', stripId, insertId: found.id, node };
}
