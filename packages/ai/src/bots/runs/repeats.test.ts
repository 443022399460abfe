/*
 * Plays up to 700 made-up calls through watchRepeats on a clock of its own, and checks at which
 * call, counted from one, the run is stopped. Each row of the table gives a function from the
 * call's index to the call, and the number expected, or undefined if the run may go on. The facts
 * and drafts are filled in between a call's start and its end, because watchRepeats reads them at
 * the end.
 */
import { expect, it } from 'vitest';
import type { PermAction } from '../../guard/index.ts';
import type { RunContext } from './context.ts';
import { watchRepeats } from './repeats.ts';

const SECOND = 1000;

interface Call {
  tool?: string;
  args?: object;
  action?: object;
  text?: string;
  image?: string;
  isError?: boolean;
  isDraft?: boolean;
  /**
   * In seconds, spent between start and end. It counts as waiting only for exec and mcp effects
   * that didn't fail.
   */
  took?: number;
}

/** Which of up to 700 calls ends the run. */
function stoppedAt(callOf: (n: number) => Call): number | undefined {
  const [facts, drafted] = [new Map<string, PermAction>(), new Set<string>()];
  const context = { facts, drafted, run: { fence: 0 }, fence: 0 } as unknown as RunContext;
  let now = 0;
  const watch = watchRepeats(context, () => now);
  for (let n = 0; n < 700; n++) {
    const { tool = 'list_dir', args = {}, action, text = '', image, took = 0, ...fate } = callOf(n);
    // A draft comes back as an error unless the row says otherwise; being in drafted keeps it from
    // counting as failed.
    const { isDraft = false, isError = isDraft } = fate;
    const [toolCallId, toolName] = [`c${n}`, tool];
    // These 3 seconds are what a poll by bash_output is credited with, as its wait is measured
    // from the end of the call before. That is below the 10 that would excuse it.
    now += 3 * SECOND;
    watch({ type: 'tool_execution_start', toolCallId, toolName, args });
    if (action) facts.set(toolCallId, { tool, ...action } as PermAction);
    if (isDraft) drafted.add(toolCallId);
    now += took * SECOND;
    const content = [{ type: 'text', text }, ...(image ? [{ type: 'image', data: image }] : [])];
    watch({ type: 'tool_execution_end', toolCallId, toolName, isError, result: { content } });
    if (context.stop) return n + 1;
  }
  return undefined;
}

const look = { effect: 'read_local', target: { path: '/work' } };
const deed = { effect: 'write_workspace' };
const command = (line: string) => ({
  tool: 'bash',
  args: { command: line },
  action: { effect: 'exec_unsandboxed', target: { command: line } },
});
const poll = { tool: 'bash_output', action: { effect: 'exec_net' }, text: 'runs' };

// The numbers follow from the limits of 6, 100 and 500. Nine calls in turn are new once each, then
// 100 that aren't make 109. 150 cards are each new once, then 500 without gain make 650; they come
// back too late for the limit of 100. Where a call is live, the limit of 6 is off, so the first
// call and 100 repeats make 101. Failures are never new, so 100 suffice.
it.each<[string, (n: number) => Call, number | undefined]>([
  ['the same place by other names', (n) => ({ args: { path: './'.repeat(n) }, action: look, text: 'a.md' }), 6],
  ['the same answer to other questions', (n) => ({ args: { query: n }, action: look, text: 'No card' }), 501],
  ['the same listing by other commands', (n) => ({ ...command(`ls -w ${n}`), text: 'a.md' }), 501],
  ['many cards, over and over', (n) => ({ args: { card: n % 150 }, action: look, text: `${n % 150}` }), 650],
  ['the same few calls in turn', (n) => ({ args: { path: n % 9 }, action: deed, text: 'Written' }), 109],
  ['calls that all fail', (n) => ({ args: { n }, action: deed, text: `${n} is missing`, isError: true }), 100],
  ['pages of a list', (n) => ({ args: { page: n }, action: look, text: `${n}` }), undefined],
  ['pictures of a page that moves', (n) => ({ action: look, text: '800 × 600', image: `${n}` }), undefined],
  ['a message to each of many, left as a draft', (n) => ({ args: { to: n }, isDraft: true }), undefined],
  ['many writes', (n) => ({ args: { n }, action: deed, text: 'Written' }), undefined],
  ['writes by a tool that is named as a look', (n) => ({ args: { n }, action: { effect: 'mcp_read' } }), undefined],
  ['searches in vain between writes', (n) => ({ args: { n }, action: n % 50 ? look : deed, text: 'None' }), undefined],
  ['a site that never answers', () => ({ action: { effect: 'read_external' }, isError: true, took: 30 }), 6],
  ['a command that waits', () => ({ ...command('sleep 30; ls'), took: 30 }), undefined],
  ['a command that waits for a moment', () => ({ ...command('sleep 5; ls'), took: 5 }), 101],
  [
    'looks with a wait between them',
    (n) => (n % 2 ? { action: look } : { ...command('sleep 30'), took: 30 }),
    undefined,
  ],
  ['a mailbox that stays empty', () => ({ tool: 'mail', action: { effect: 'mcp_read' }, text: 'No mail' }), 101],
  ['a command that still runs, asked about in a hurry', () => poll, 101],
  ['a task of another agent that still runs', () => ({ tool: 'zarize_control', action: look, text: 'runs' }), 101],
])('ends a run that only repeats itself: %s', (_, callOf, expected) => expect(stoppedAt(callOf)).toBe(expected));
