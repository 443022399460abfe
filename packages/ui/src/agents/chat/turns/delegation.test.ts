/*
 * Tests what becomes of background work, meaning workflow runs and subagents, on the page that
 * shows it. Each test saves a conversation whose second message holds the tool call c1, opens it
 * on a fake host, and then checks the card, the approvals or the calls that reached the agent.
 */
import type { WorkflowEvent, WorkflowStatus } from '@lumivane/core/channels';
import { expect, it, vi } from 'vitest';
import { fakeHost, KEY, SAVED } from '../fake-host.ts';

const CARD = { run: 'r1', title: 'Beds', state: 'running', entries: [], tokens: 0, logs: [], scriptErrors: [] };

/**
 * The call sits in message 1, hence the messages[1] in the tests. Fields in `call` win over the id
 * and status given here, and `later` goes behind the answer.
 */
const chatWith = (call: object, ...later: object[]) => ({
  ...SAVED,
  messages: [SAVED.messages[0], { ...SAVED.messages[1], tools: [{ id: 'c1', status: 'ok', ...call }] }, ...later],
});

it('keeps the last log lines, and at the finish denies only the cards of that run', async () => {
  const host = fakeHost(chatWith({ name: 'workflow' }));
  const page = await host.openChat();
  const tell = (ev: WorkflowEvent) => page.emit({ type: 'wf', parent: 'c1', run: 'r1', ev });
  for (let n = 0; n <= 30; n++) await tell({ type: 'log', message: `${n}` });
  page.showCard(1, { worker: 'r1' });
  page.showCard(2, { worker: 'r2' });
  await tell({ type: 'finish', summary: { ...CARD, state: 'stopped' } as unknown as WorkflowStatus });

  const { tools, approvals } = page.session().messages[1]!;
  expect([tools[0]!.wf?.state, tools[0]!.wf?.logs[0], tools[0]!.wf?.logs.length]).toEqual(['stopped', '1', 30]);
  expect(approvals?.map(({ status }) => status)).toEqual(['deny', 'wait']);
});

// In the second case a user message already has the report in `sent`, so it counts as heard and no
// turn starts. The outbox has to leave the card either way.
it.each([
  ['sends a report that never arrived', [], 1],
  ['does not repeat one that did', [{ role: 'user', text: 'Beds', sent: 'the report', auto: true, tools: [] }], 0],
])('on opening %s', async (_, later, turns) => {
  const wf = { ...CARD, state: 'done', outbox: { text: 'the report', display: 'Beds' } };
  const host = fakeHost(chatWith({ name: 'workflow', wf }, ...later));
  const page = await host.openChat();
  await vi.waitUntil(() => host.agent.prompt.mock.calls.length === turns);
  await page.emit({ type: 'delta', text: 'Thanks' }, { type: 'done' });
  await vi.waitUntil(() => !page.session().messages[1]!.tools[0]!.wf?.outbox);
  expect(host.agent.prompt).toHaveBeenCalledTimes(turns);
});

const REPORT = { type: 'sub_done', id: 'r', parent: 'c1', title: 'Count', text: 'Twelve.' } as const;
const withSubagent = (...later: object[]) =>
  fakeHost(chatWith({ name: 'task', sub: { tools: [], bg: true } }, ...later));

it('takes a report once however often it comes, also when an earlier one had the same words', async () => {
  // The same words under no matching id: a report is told apart by its id, not by its text.
  const host = withSubagent({ role: 'user', text: 'Count', sent: 'Twelve.', auto: true, tools: [] });
  const page = await host.openChat();
  await page.emit(REPORT, REPORT);
  await vi.waitUntil(() => host.state.running);
  await page.emit({ type: 'done' });
  await vi.waitUntil(() => host.agent.reportSaved.mock.calls.length === 3);
  expect(page.session().queued).toEqual([]);
  expect(host.agent.prompt).toHaveBeenCalledTimes(1);
});

it('shows a run that this computer does not know as interrupted', async () => {
  const page = await fakeHost(chatWith({ name: 'workflow', wf: CARD })).openChat();
  await expect.poll(() => page.session().messages[1]!.tools[0]!.wf?.state).toBe('interrupted');
});

it('stops a background subagent whose card a rewind removes', async () => {
  const host = fakeHost(chatWith({ name: 'task', sub: { tools: [], running: true, bg: true } }));
  // Still listed as alive, so loading leaves the card running. After the rewind no message holds
  // c1, which makes it an orphan to stop.
  host.agent.delegated.mockResolvedValue({ subs: ['c1'], runs: [] });
  const page = await host.openChat();
  await page.rewindChat(KEY, 0, { chat: true });
  expect(host.agent.stopSub).toHaveBeenCalledWith(KEY, 'c1');
});
