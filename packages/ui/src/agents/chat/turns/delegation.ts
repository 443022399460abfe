import { endedSub, interruptedText, withSummary } from '@lumivane/ai/chat';
import type { Report, WorkflowStatus } from '@lumivane/core/channels';
import { isReport } from '@lumivane/core/conversations';
import { newId } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import { mayDo } from '../../../frame/app/index.ts';
import {
  type ChatMessage,
  isHubChat,
  type Outbox,
  patchSession,
  platform,
  type QueueItem,
  sessionOf,
  type ToolCall,
  useApprovalList,
  useChatStore,
  type WorkflowCard,
  withToolCall,
} from '../state/index.ts';
import { onStep } from './apply.ts';
import { settleApproval } from './cards.ts';
import { onChatLoaded, onChatRewound, runHooks } from './hooks.ts';
import { setChatOptions } from './options.ts';
import { sendTurn } from './send.ts';
import { isWaiting } from './waiting.ts';

const callsOf = (key: string): ToolCall[] => sessionOf(key).messages.flatMap(({ tools }) => tools);

/** The page may have missed the subagent's end, and have taken it for interrupted. */
function asFinished(call: ToolCall): ToolCall {
  if (!call.sub) return call;
  const { error, ...sub } = endedSub(call.sub);
  return { ...call, sub: { ...sub, copy: undefined, ...(error !== interruptedText() && { error }) } };
}

/** Has a turn take a report, which waits in the queue until one does. It may come to several pages, one after another. */
async function deliverReport(key: string, { id, parent, title, text }: Report): Promise<void> {
  if (parent) patchSession(key, { messages: withToolCall(sessionOf(key).messages, parent, asFinished) });
  if (isWaiting(key, id)) await sendTurn(key, text, { id, display: title, auto: true });
}

function withoutOutboxes(message: ChatMessage): ChatMessage {
  if (!message.tools.some(({ wf, sub }) => wf?.outbox ?? sub?.outbox)) return message;
  const tools = message.tools.map(({ wf, sub, ...call }) => ({
    ...call,
    ...(wf && { wf: { ...wf, outbox: undefined } }),
    ...(sub && { sub: { ...sub, outbox: undefined } }),
  }));
  return { ...message, tools };
}

/** Earlier versions have kept reports on the cards of their work, or beside the messages. */
function queueEarlierReports(key: string): void {
  const { held = [], messages, queued, side, sideBase = 0 } = sessionOf(key);
  // Those that a side chat copied from its parent are the parent's to deliver.
  const calls = messages.slice(side ? sideBase : 0).flatMap(({ tools }) => tools);
  const onCards = calls.flatMap(({ id, wf, sub }) => {
    const { outbox } = wf ?? sub ?? {};
    return outbox ? { id, ...outbox } : [];
  });
  if (onCards.length + held.length === 0) return;
  const isHeard = ({ text }: Outbox) => messages.some(({ role, sent }) => role === 'user' && sent?.includes(text));
  const reports = [...onCards, ...held].filter((outbox) => !isHeard(outbox));
  const items = reports.map(({ id = newId(), text: send, display: text }): QueueItem => {
    return { id, text, send, mode: 'steer', auto: true };
  });
  patchSession(key, { held: undefined, messages: messages.map(withoutOutboxes), queued: [...queued, ...items] });
}

/** For a conversation that was read from its file. One turn takes them all. */
function sendWaitingReport(key: string): void {
  queueEarlierReports(key);
  const { queued, running } = sessionOf(key);
  const report = queued.find(isReport);
  if (!report || running || !mayDo('operate')) return;
  const { id, text: display, send = display } = report;
  void sendTurn(key, send, { id, display, auto: true });
}

const MAX_AUTOMATIC_ATTEMPTS = 3;
const RESUME_POLL_MS = 300;

const resuming = new Set<string>();

const cardsOf = (key: string): WorkflowCard[] =>
  sessionOf(key).messages.flatMap(({ tools }) => tools.flatMap(({ wf }) => wf ?? []));

function changeCards(key: string, fits: (card: WorkflowCard) => boolean, change: (card: WorkflowCard) => WorkflowCard) {
  if (!cardsOf(key).some(fits)) return;
  const messages = sessionOf(key).messages.map((message) => {
    if (!message.tools.some(({ wf }) => wf && fits(wf))) return message;
    const tools = message.tools.map((call) => (call.wf && fits(call.wf) ? { ...call, wf: change(call.wf) } : call));
    return { ...message, tools };
  });
  patchSession(key, { messages });
}

const isRunning = (run?: string) => (card: WorkflowCard) => card.run === run && card.state === 'running';

const interrupted = (card: WorkflowCard): WorkflowCard => ({
  ...card,
  state: 'interrupted',
  entries: card.entries.map((entry) =>
    entry.status === 'running' || entry.status === 'queued' ? { ...entry, status: 'interrupted' } : entry,
  ),
});

/** For a run that has ended in any conversation. */
export function settleRun(run: string, summary: WorkflowStatus): void {
  for (const { card } of useApprovalList.getState().list)
    if (card.worker === run) settleApproval(card.id, 'deny', { stopped: true });
  for (const key of Object.keys(useChatStore.getState().sessions))
    changeCards(key, isRunning(run), (card) => withSummary(card, summary));
}

/** Has the main agent go on with a run, which passes the same approval as a new one. */
export async function resumeWorkflowRun(key: string, run: string): Promise<void> {
  if (resuming.has(run)) return;
  resuming.add(run);
  try {
    const { chatId } = sessionOf(key);
    while (sessionOf(key).running) await new Promise((resolve) => setTimeout(resolve, RESUME_POLL_MS));
    const card = cardsOf(key).find((each) => each.run === run);
    if (sessionOf(key).chatId !== chatId || !card || card.state === 'running') return;
    if (!sessionOf(key).ultra) await setChatOptions(key, { ultra: true });
    const { title } = card;
    const text = mt(
      `接着跑 Ruzov Azir「${title}」：调用 workflow，带上 resume: "${run}"。`,
      `Go on with the Ruzov Azir run "${title}": call workflow with resume: "${run}".`,
    );
    await sendTurn(key, text, { display: tx('继续「{title}」', { title }) });
  } finally {
    resuming.delete(run);
  }
}

async function refreshCard(key: string, run: string | undefined): Promise<void> {
  const { agent, shell } = platform();
  const status = run ? await agent.workflowStatus(run).catch(() => null) : null;
  changeCards(key, isRunning(run), (card) => (status ? withSummary(card, status) : interrupted(card)));
  // A phone's system ends the application whenever it likes; on a computer the user decides.
  if (run && shell === 'mobile' && status?.state === 'interrupted' && status.attempts < MAX_AUTOMATIC_ATTEMPTS)
    void resumeWorkflowRun(key, run);
}

/** Brings the cards of a conversation that was read from its file up to what became of their runs. */
async function refreshWorkflows(key: string): Promise<void> {
  const running = cardsOf(key).filter(({ state }) => state === 'running');
  await Promise.all(running.map(({ run }) => refreshCard(key, run)));
}

// Subagents and workflow runs outlive their turn, and may outlive the page that showed them.

/** Ends the cards of subagents that were saved as running and run no more. */
async function refreshSubagents(key: string): Promise<void> {
  const saved = callsOf(key).filter(({ sub }) => sub?.running);
  if (saved.length === 0) return;
  const session = sessionOf(key);
  // A shell's subagents live as long as its turn, unless it lists them as background tasks.
  if (isHubChat(session) && session.running) return;
  const subs = isHubChat(session)
    ? (session.bg ?? []).map(({ id }) => id)
    : (await platform().agent.delegated(key)).subs;
  for (const { id } of saved.filter((call) => !subs.includes(call.id))) {
    const messages = withToolCall(sessionOf(key).messages, id, (call) => {
      if (!call.sub?.running) return call;
      const sub = endedSub(call.sub);
      // A call in the foreground knows by itself whether its subagent came to an end.
      return { ...call, sub: sub.bg || call.status === 'err' ? { ...sub, error: interruptedText() } : sub };
    });
    patchSession(key, { messages });
  }
}

/** Work whose card a rewind has taken away could be neither watched nor stopped. */
async function stopOrphans(key: string): Promise<void> {
  const { agent } = platform();
  const { subs, runs } = await agent.delegated(key);
  const kept = new Set(callsOf(key).flatMap(({ id, wf }) => [id, wf?.run]));
  await Promise.all([
    ...subs.filter((call) => !kept.has(call)).map((call) => agent.stopSub(key, call)),
    ...runs.filter((run) => !kept.has(run)).map((run) => agent.workflowStop(run)),
  ]);
}

export function followDelegations(): void {
  const refreshes = [refreshSubagents, refreshWorkflows, sendWaitingReport];
  for (const refresh of refreshes) onChatLoaded(refresh);
  onChatRewound(stopOrphans);
  for (const [key, { loaded }] of Object.entries(useChatStore.getState().sessions))
    if (loaded) void runHooks(refreshes, key);
}

onStep('deliver', (key, { report }) => deliverReport(key, report));
onStep('endRun', (_, { run, summary }) => settleRun(run, summary));
