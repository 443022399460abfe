/*
 * Wraps a phone's operations for one call of a lane, so that each goes through `operate`. That
 * adds the lane to the arguments, races the work against the abort signal and cleans readings
 * before anyone sees them. Failures other than PassThrough come out as PhoneFailure. Once an
 * operation has started, its time goes into the caller's `timing` object, whether it succeeds or
 * not.
 */
import type { PhoneTiming } from '../messages/index.ts';
import { addTiming } from '../metrics/index.ts';
import { cancelled, PassThrough, PhoneFailure } from './errors.ts';
import type { PhoneActed, PhoneNative, PhoneSnap } from './native.ts';
import { cleanActed, cleanReading } from './readings.ts';

const READINGS = ['observe', 'launch', 'share', 'takeBack'];

/** The phone for one call of a lane: measured, and given up once the call is stopped. */
export function measuredPhone(
  native: PhoneNative,
  lane: string,
  timing: PhoneTiming,
  signal?: AbortSignal,
): PhoneNative {
  const operate = async (name: string, args: object): Promise<unknown> => {
    // An app that was handed to the user has to come back even after an abort, so takeBack neither
    // checks the signal nor listens to it.
    const outlives = name === 'takeBack';
    if (signal?.aborted && !outlives) throw cancelled();
    const stopped = Promise.withResolvers<never>();
    const stop = () => {
      native.cancel?.({ lane }).catch(() => {});
      stopped.reject(cancelled());
    };
    if (!outlives) signal?.addEventListener('abort', stop);
    const since = performance.now();
    let answer: unknown;
    try {
      const run = native[name as keyof PhoneNative] as (args: object) => Promise<unknown>;
      const work = run.call(native, { ...args, lane });
      // Losing the race ends only the waiting here; the phone's work stops only if it heeds
      // `cancel`.
      answer = await Promise.race([work, stopped.promise]);
      if (name === 'act') return cleanActed(answer as PhoneActed, (args as { steps: unknown[] }).steps.length);
      return READINGS.includes(name) ? cleanReading(answer as PhoneSnap) : answer;
    } catch (error) {
      if (error instanceof PassThrough) throw error;
      const message = error instanceof Error ? error.message : String(error);
      // A phone that slept gets both when it wakes, and must not press then what has been given up.
      if (/device timeout/i.test(message)) native.cancel?.({ lane }).catch(() => {});
      throw new PhoneFailure(message);
    } finally {
      signal?.removeEventListener('abort', stop);
      Object.assign(timing, addTiming(timing, name, performance.now() - since, answer));
    }
  };
  // Operations that the phone lacks stay absent, so waitEnsure can still test for `ensure`.
  const offered = Object.keys(native).filter((name) => typeof native[name as keyof PhoneNative] === 'function');
  return Object.fromEntries(
    offered.map((name) => [name, (args: object = {}) => operate(name, args)]),
  ) as unknown as PhoneNative;
}
