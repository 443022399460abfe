/*
 * Marks a range, then unmarks and marks it again by timers until it ends unmarked. One flash runs
 * at a time, since endFlash at module level holds the cleanup of the latest.
 */
import { reduceMotion } from '../../../kit/appearance/index.ts';
import { markRanges } from '../../reading-tools/index.ts';

const FLASH = 1300;
/** How often the emphasis comes and goes. */
const PULSES = 2;

let endFlash = () => {};

/** Emphasises a text for a moment. */
export function flashRange(range: Range): void {
  endFlash();
  const steps = 2 * PULSES - 1;
  const timers: ReturnType<typeof setTimeout>[] = [];
  let unmark = markRanges('kq-flash', [range]);
  const toggle = (step: number) => {
    if (step % 2 === 0) unmark = markRanges('kq-flash', [range]);
    else unmark();
  };
  // Two pulses make 3 steps: off at about 433 ms, on at 867, off at 1300. With reduced motion only
  // the last one runs, so the mark stays steady until then.
  for (let step = reduceMotion() ? steps : 1; step <= steps; step++)
    timers.push(setTimeout(() => toggle(step), (step * FLASH) / steps));
  endFlash = () => {
    for (const timer of timers) clearTimeout(timer);
    unmark();
  };
}
