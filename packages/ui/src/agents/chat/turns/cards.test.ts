/*
 * Checks how approval cards travel between the main process, the list of waiting cards and the
 * messages of a conversation, and how answers go back. Each test builds a fake host, opens a page
 * on it and usually begins a turn, whose answer is the message at index 3. Cards then arrive
 * through `showCard`, and the tests look at the calls that the host received and at the page's
 * session. Calls of page tools and text typed below a plan are covered as well.
 */
import { expect, it, vi } from 'vitest';
import { fakeHost, KEY, SAVED } from '../fake-host.ts';

const card = { tool: 'bash', title: 'Run', detail: 'ls' };

it('allows a card at once only under full access, and never one that insists', async () => {
  const host = fakeHost({ ...SAVED, perm: 'bypass' });
  const page = await host.openChat();
  await host.begin(page);
  page.showCard(1);
  page.showCard(2, { always: true });
  // Card 1 is answered without entering the list. Card 2 has `always` set, which outweighs the
  // `bypass` level, so it waits there.
  expect(host.agent.approve).toHaveBeenCalledExactlyOnceWith(1, 'allow');
  expect(page.useApprovalList.getState().list).toMatchObject([{ k: KEY, card: { id: 2 } }]);
});

it('shows a card whose id an earlier run had used, and leaves the old one alone', async () => {
  // This saved card has the same id as the one shown below. Loading has to close it, since a
  // waiting card is found by its id.
  const old = { ...SAVED.messages[1], approvals: [{ ...card, id: 1, status: 'wait' }] };
  const host = fakeHost({ ...SAVED, messages: [SAVED.messages[0], old] });
  const page = await host.openChat();
  await host.begin(page);
  page.showCard(1);
  // Any decision other than `deny` settles a card as allowed, `allowRule` included.
  page.handlers.approvalDone?.(1, 'allowRule');
  expect(page.session().messages.flatMap(({ approvals }) => approvals ?? [])).toMatchObject([
    { status: 'deny', stopped: true },
    { status: 'allow' },
  ]);
  expect(page.useApprovalList.getState().list).toEqual([]);
});

it('offers the card of another page’s turn without taking over the conversation', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  const before = page.session();
  page.showCard(1, { elsewhere: true });
  expect(page.useApprovalList.getState().list).toMatchObject([{ card: { id: 1 } }]);
  // `toBe` compares identity: even a patch that changes nothing visible would fail here.
  expect(page.session()).toBe(before);
});

it('keeps a card that comes before the main process tells of its question', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await page.readHistory(KEY);
  // Not awaited, so that the card can arrive while the turn is still beginning.
  const begun = host.begin(page);
  await vi.waitUntil(() => page.session().messages.length === 4);
  page.showCard(1);
  await begun;
  await vi.waitUntil(async () => (await host.file()).messages[3].approvals);
  expect(page.session().messages[3]?.approvals).toMatchObject([{ id: 1, status: 'wait' }]);
});

it('lets the model hear the reason of a refusal with its very next request', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await host.begin(page);
  page.showCard(1);
  await page.answerApproval(KEY, 1, 'deny', undefined, ' Use git ');
  expect(host.agent.steer).toHaveBeenCalledWith(KEY, expect.any(String), 'Use git', undefined, 'steer', undefined);
  // The order matters: the reason has to be there while the call still waits, because the approval
  // lets the model go on.
  expect(host.agent.steer).toHaveBeenCalledBefore(host.agent.approve);
  expect(page.session().messages[3]?.approvals).toMatchObject([{ status: 'deny', reason: 'Use git' }]);
});

it('sends the reason with the denial of a card that takes it, and hangs the card at its call', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await host.begin(page);
  // Two calls run at once and the card's title names neither. Guessing would pick the last running
  // one, `b`, so finding `a` shows that the card's own `call` wins.
  await page.emit(...['a', 'b'].map((id) => ({ type: 'tool_start', id, name: 'bash', args: {} }) as const));
  page.showCard(1, { call: 'a', takesReason: true });
  await page.answerApproval(KEY, 1, 'deny', undefined, ' Use git ');
  expect(host.agent.approve).toHaveBeenCalledExactlyOnceWith(1, 'deny', 'Use git');
  expect(host.agent.steer).not.toHaveBeenCalled();
  expect(page.session().messages[3]?.approvals).toMatchObject([{ status: 'deny', reason: 'Use git', call: 'a' }]);
});

it('shows the answer that counted where another window was faster', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await host.begin(page);
  page.showCard(1);
  // The host reports `allow` although this page sends `deny`. The card is first settled as denied,
  // then corrected, and the reason that did not count is cleared.
  host.agent.approve.mockResolvedValueOnce('allow');
  await page.answerApproval(KEY, 1, 'deny', undefined, 'No');
  expect(page.session().messages[3]?.approvals).toMatchObject([{ status: 'allow', reason: undefined }]);
});

it('brings a waiting card back after a reload, once, in a conversation that was not opened', async () => {
  const host = fakeHost();
  const before = await host.openChat();
  await host.begin(before);
  await before.emit({ type: 'tool_start', id: 'a', name: 'bash', args: {} });
  before.showCard(7);
  // The second page starts from the saved file, so the card must have reached it first.
  await vi.waitUntil(async () => (await host.file()).messages[3].approvals);
  host.state.pending = [{ sid: KEY, id: 7, a: card }];

  const page = await host.openPage();
  await vi.waitUntil(() => page.session().messages[3]?.approvals?.length);
  // The saved message already holds card 7 and the host still lists it as pending. It must end up
  // waiting again at the same call, without a second copy.
  expect(page.session()).toMatchObject({
    running: true,
    messages: { 3: { approvals: [{ id: 7, status: 'wait', call: 'a' }] } },
  });
  expect(page.useApprovalList.getState().list).toHaveLength(1);
});

it('answers every call of a page tool, also one that fails or does not exist', async () => {
  const host = fakeHost();
  const page = await host.openPage();
  const { registerPageTools } = await import('../../page-tools/index.ts');
  registerPageTools(/^fails$/, () => Promise.reject(new Error('No such card')));
  page.handlers.tool?.(KEY, 1, 'fails', {});
  page.handlers.tool?.(KEY, 2, 'unknown', {});
  // The handlers give back nothing to await, so the test waits for both results, in whatever order
  // they come.
  await vi.waitUntil(() => host.agent.toolResult.mock.calls.length === 2);
  expect(host.agent.toolResult).toHaveBeenCalledWith(1, { ok: false, error: 'No such card' });
  expect(host.agent.toolResult).toHaveBeenCalledWith(2, { ok: false, error: expect.stringContaining('unknown') });
});

it('takes words typed below a plan for a comment on it, and never for its approval', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await host.begin(page);
  page.showCard(1, { tool: 'question', plan: 'exit_plan_mode', options: ['Approve', 'Keep planning'] });
  // This text equals one of the card's options, so it is not taken as an answer and goes to the
  // queue instead. The next text matches no option and is sent as the card's value.
  page.steerOrQueue(KEY, 'Approve');
  page.steerOrQueue(KEY, 'Smaller steps');
  await vi.waitUntil(() => host.agent.approve.mock.calls.length > 0);
  // `allow` only carries the text here; the comment itself is the third argument.
  expect(host.agent.approve).toHaveBeenCalledExactlyOnceWith(1, 'allow', 'Smaller steps');
  expect(page.session().queued).toMatchObject([{ text: 'Approve' }]);
});
