import type { AgentEvent as LoopEvent } from '@earendil-works/pi-agent-core';
import { keyOfCall, type PermAction, type PermEffect, readOnlyCommand } from '../../guard/index.ts';
import { isEnding, type RunContext } from './context.ts';

/** How often the same call may have the same result, one time after the other. */
const IN_A_ROW = 6;
/** So many calls lead nowhere when each of them fails or was made shortly before, with the same result. */
const IN_TURN = 100;
/**
 * So many lead nowhere whatever they ask, when none does or tells anything that the others hadn't. Hundreds of words may
 * rightly be looked up for which there is no card yet.
 */
const IN_VAIN = 500;
/** Whoever looks again and again for something to happen waits longer than this for each call. */
const HURRY = 10_000;

/** Of these only the answer counts. Its own notes lead a run nowhere, either. */
const LOOKS: ReadonlySet<PermEffect> = new Set<PermEffect>([
  ...(['read_local', 'read_external', 'browser_view', 'browser_open', 'desktop_view', 'internal'] as const),
]);
/** What these look at changes by itself: a page that loads, a mailbox. */
const LIVE_LOOKS: ReadonlySet<PermEffect> = new Set<PermEffect>(['browser_view', 'desktop_view', 'mcp_read']);
/** Asks about a command that still runs. */
const POLL = 'bash_output';
/** The same for what works elsewhere. */
const POLLS: ReadonlySet<string> = new Set([POLL, 'zarize_control']);

interface Ended {
  /** Equal for calls that do the same with the same result, however they are written. */
  call: string;
  /** Equal for calls that leave the run with the same. */
  gain: string;
  hasFailed: boolean;
  /** Somebody may rightly ask the same again soon. */
  isLive: boolean;
  /** How long it may have waited for something, in ms. */
  waited: number;
}

/** Takes each call that has ended, and tells when a run only repeats itself. */
export function createRepeats(): (ended: Ended) => boolean {
  const latest: (Ended & { isNew: boolean; hasGained: boolean })[] = [];
  const hurriesThrough = (count: number, isIdle: (one: (typeof latest)[number]) => boolean) => {
    const last = latest.slice(-count);
    const waited = last.reduce((sum, one) => sum + one.waited, 0);
    return last.length === count && last.every(isIdle) && waited < count * HURRY;
  };
  return (ended) => {
    const { call, gain, hasFailed, isLive } = ended;
    const isNew = !hasFailed && latest.slice(-IN_TURN).every((one) => one.call !== call);
    const hasGained = !hasFailed && latest.every((one) => one.gain !== gain);
    latest.push({ ...ended, isNew, hasGained });
    if (latest.length > IN_VAIN) latest.shift();
    return (
      (!isLive && hurriesThrough(IN_A_ROW, (one) => one.call === call)) ||
      hurriesThrough(IN_TURN, (one) => !one.isNew) ||
      hurriesThrough(IN_VAIN, (one) => !one.hasGained)
    );
  };
}

const changesByItself = ({ tool, effect, target }: PermAction) =>
  POLLS.has(tool) || LIVE_LOOKS.has(effect) || /\bsleep\b/i.test(target?.command ?? '');

/** Whether a call only tells something, so that what it was asked doesn't matter beside the answer. */
const onlyTells = ({ effect, target }: PermAction) => LOOKS.has(effect) || readOnlyCommand(target?.command ?? '');

/** Other calls that take long are only slow. */
const mayWait = ({ effect }: PermAction) => /^(exec|mcp)_/.test(effect);

/** Ends the run when its calls bring nothing but the same again and again. */
export function watchRepeats(context: RunContext, now: () => number): (event: LoopEvent) => void {
  const begun = new Map<string, { args: object; at: number }>();
  const isRepeating = createRepeats();
  let lastEnd = now();
  return (event) => {
    if (event.type === 'tool_execution_start') begun.set(event.toolCallId, { args: event.args, at: now() });
    if (event.type !== 'tool_execution_end') return;
    const { toolCallId: id, toolName: tool, isError, result } = event;
    const { args, at } = begun.get(id)!;
    begun.delete(id);
    const action = context.facts.get(id);
    // The target names the same place in one way only.
    const meant = { ...args, ...action?.target };
    const answer = keyOfCall(tool, result?.content);
    const call = keyOfCall(tool, [meant, answer]);
    const ended = {
      call,
      gain: action && onlyTells(action) ? answer : call,
      hasFailed: isError && !context.drafted.has(id),
      isLive: action !== undefined && changesByItself(action),
      waited: !isError && action && mayWait(action) ? now() - (tool === POLL ? lastEnd : at) : 0,
    };
    lastEnd = now();
    if (isRepeating(ended) && !isEnding(context)) context.stop = 'loop';
  };
}
