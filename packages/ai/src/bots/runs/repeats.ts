import type { AgentEvent as LoopEvent } from '@earendil-works/pi-agent-core';
import { textOf } from '../../messages/index.ts';
import { isEnding, type RunContext } from './context.ts';

/** How often the same call may have the same result, one time after the other. */
const IN_A_ROW = 6;
/** So many calls, all among the same few and with the results of before, lead nowhere. */
const IN_TURN = 60;
const FEW = 4;
/** Whoever waits for something between its looks takes longer. */
const HURRY = 10 * 60_000;

/** Takes each call with its result, and tells when a run only repeats itself. */
export function createRepeats(now: () => number): (call: string) => boolean {
  const latest: { call: string; at: number }[] = [];
  return (call) => {
    latest.push({ call, at: now() });
    if (latest.length > IN_TURN) latest.shift();
    if (latest.length >= IN_A_ROW && latest.slice(-IN_A_ROW).every((one) => one.call === call)) return true;
    return (
      latest.length === IN_TURN &&
      latest.at(-1)!.at - latest[0]!.at < HURRY &&
      new Set(latest.map((one) => one.call)).size <= FEW
    );
  };
}

/** Ends the run when the same calls bring the same results again and again. */
export function watchRepeats(context: RunContext, now: () => number): (event: LoopEvent) => void {
  const args = new Map<string, unknown>();
  const isRepeating = createRepeats(now);
  return (event) => {
    if (event.type === 'tool_execution_start') args.set(event.toolCallId, event.args);
    if (event.type !== 'tool_execution_end') return;
    const call = JSON.stringify([event.toolName, args.get(event.toolCallId), textOf(event.result ?? {})]);
    args.delete(event.toolCallId);
    if (isRepeating(call) && !isEnding(context)) context.stop = 'loop';
  };
}
