/*
 * Adds up what phone tool calls cost, first per native call and then per run. `addTiming` returns
 * a new totals object each time, so the caller has to carry the returned value into the next call.
 * `countPhoneTool` reads such totals from `lumivane.t.ph` of a finished result and adds them to
 * the run's metrics in place. Numbers pass through `amount`, so a missing, negative or non-numeric
 * reading counts as 0.
 */
import type { RunMetrics } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { blocksOf, type PhoneTiming, type ToolResultMessage } from '../messages/index.ts';
import { amount } from './statistics.ts';

type Fields = Record<string, unknown>;
type Counter = Exclude<keyof PhoneTiming, 'calls' | 'eff'>;

/**
 * The position here is the index into `eff` and `metrics.effects`, so reordering would mix up the
 * counts.
 */
const EFFECTS = ['big', 'small', 'none'];
const OF_A_CALL = ['read', 'ocr', 'shot', 'busy', 'start', 'settle'] as const;
const OF_A_STEP = ['act', 'settle', 'wait', 'sleep', 'ocr'] as const;
const OBSERVING = new Set(['phone_observe', 'phone_look', 'phone_screenshot', 'phone_apps']);
const OBSERVING_AND_ACTING = new Set(['phone_act', 'phone_launch', 'phone_find', 'phone_collect']);

function effectOf({ effect, changed }: Fields): unknown {
  // A named effect wins. With neither field usable the result is undefined, and the step counts in
  // `steps` but under no effect.
  if (effect !== undefined || typeof changed !== 'boolean') return effect;
  return changed ? 'big' : 'none';
}

/** Adds one native call, with what the phone reported about it, to the totals of a phone tool call. */
export function addTiming(totals: PhoneTiming, name: string, ms: number, detail?: unknown): PhoneTiming {
  const taken = Math.round(amount(ms));
  const [count, before] = totals.calls?.[name] ?? [0, 0];
  const sum: PhoneTiming = { ...totals, calls: { ...totals.calls, [name]: [count + 1, before + taken] } };
  const add = (counter: Counter, value: unknown) => {
    sum[counter] = amount(sum[counter]) + amount(value);
  };
  add('native', taken);
  if (!isRecord(detail)) return sum;

  // Only calls with a valid time of their own enter `timed`, so that it covers the same calls as
  // `self`. Calls of 120 ms (100 reported) and 50 ms (none reported) give `native` 170, `timed`
  // 120 and `self` 100, hence 20 ms for the bridge.
  if (detail.ms === amount(detail.ms)) add('timed', taken);
  add('self', detail.ms);
  for (const counter of OF_A_CALL) add(counter, detail[`${counter}Ms`]);
  for (const step of Array.isArray(detail.steps) ? detail.steps.filter(isRecord) : []) {
    add('steps', 1);
    // `settle` and `ocr` are in both lists, so values from the call and from its steps add up in
    // one counter.
    for (const counter of OF_A_STEP) add(counter, step[`${counter}Ms`]);
    const effect = EFFECTS.indexOf(effectOf(step) as string);
    if (effect < 0) continue;
    // The spread above copied only the reference, so counting without this copy would change the
    // caller's `totals`.
    sum.eff = [...(sum.eff ?? [0, 0, 0])];
    sum.eff[effect]++;
  }
  return sum;
}

/** Books the result of a phone tool that took `ms` in all. */
export function countPhoneTool(metrics: RunMetrics, result: ToolResultMessage, ms: number): void {
  const timing = result.lumivane?.t?.ph;
  const own = Math.max(0, ms - amount(timing?.user));
  let observing = OBSERVING.has(result.toolName) ? own : 0;
  // The cap keeps acting time from going below 0. Of 5000 ms with 2000 of the user's, 3000 are
  // left; 800 spent on read, ocr and shot leave 2200 for acting. A tool in neither set counts
  // wholly as acting.
  if (OBSERVING_AND_ACTING.has(result.toolName))
    observing = Math.min(own, amount(timing?.read) + amount(timing?.ocr) + amount(timing?.shot));
  metrics.phoneObserveMs += observing;
  metrics.phoneActMs += own - observing;

  if (!timing) {
    if (blocksOf(result).some((block) => block.type === 'image')) metrics.shots++;
    return;
  }
  metrics.uiWaitMs += amount(timing.settle) + amount(timing.wait);
  metrics.fixedWaitMs += amount(timing.sleep);
  metrics.userMs += amount(timing.user);
  metrics.lookMs += amount(timing.look);
  // What the calls took as seen from here, less what the phone says they took.
  metrics.bridgeMs += amount(amount(timing.timed) - amount(timing.self));
  metrics.phoneSteps += amount(timing.steps);
  if (timing.img === 1) metrics.shots++;
  for (const i of EFFECTS.keys()) metrics.effects[i] += amount(timing.eff?.[i]);
  for (const [name, [calls, spent]] of Object.entries(timing.calls ?? {})) {
    const [callsBefore, spentBefore] = metrics.byNative[name] ?? [0, 0];
    metrics.byNative[name] = [callsBefore + amount(calls), spentBefore + amount(spent)];
  }
}
