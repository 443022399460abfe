import { endedSub, interruptedText, withSummary } from '@lumivane/ai/chat';
import type { Report, WorkflowStatus } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import {
  isHubChat,
  joinParagraphs,
  type Outbox,
  patchSession,
  platform,
  sessionOf,
  type ToolCall,
  useApprovalList,
  useChatStore,
  type WorkflowCard,
  withToolCall,
} from '../state/index.ts';
import { onStep } from './apply.ts';
import { settleApproval } from './cards.ts';
import { onChatLoaded, onChatRewound, onTurnEnd, registerSendContext, runHooks } from './hooks.ts';
import { setChatOptions } from './options.ts';
import { holdReport, timesHeard } from './queue.ts';
import { saveChat } from './save.ts';
import { sendTurn } from './send.ts';

// A report stays on its card until the conversation has it, so that no reload, stop or failed turn loses it.

/** Those that are on their way as messages of their own. */
const sending = new Set<string>();

const callsOf = (key: string): ToolCall[] => sessionOf(key).messages.flatMap(({ tools }) => tools);

const outboxOf = ({ wf, sub }: ToolCall) => (wf ?? sub)?.outbox;

const withOutbox = (call: ToolCall, outbox?: Outbox): ToolCall =>
  call.wf ? { ...call, wf: { ...call.wf, outbox } } : { ...call, sub: { tools: [], ...call.sub, outbox } };

const hasArrived = (key: string, { text, earlier = 0 }: Outbox): boolean => timesHeard(key, text) > earlier;

function undelivered(key: string): Outbox[] {
  const { side, sideBase = 0, messages, queued, held = [] } = sessionOf(key);
  const isOnItsWay = ({ text }: Outbox) => sending.has(text) || queued.some(({ send }) => send === text);
  // The reports that a side chat copied from its parent are the parent's to deliver.
  const onCards = messages
    .slice(side ? sideBase : 0)
    .flatMap(({ tools }) => tools.flatMap((call) => outboxOf(call) ?? []));
  return [...onCards, ...held].filter((outbox) => !hasArrived(key, outbox) && !isOnItsWay(outbox));
}

function changeCall(key: string, call: ToolCall, changed: ToolCall): void {
  const messages = sessionOf(key).messages.map((message) =>
    message.tools.includes(call)
      ? { ...message, tools: message.tools.with(message.tools.indexOf(call), changed) }
      : message,
  );
  patchSession(key, { messages });
}

const isSaid = (key: string, id?: string): boolean => sessionOf(key).messages.some(({ cp }) => cp === id);

async function sendReport(key: string, { id, text, display }: Outbox): Promise<void> {
  sending.add(text);
  // After a turn that failed it is a new message.
  const message = isSaid(key, id) ? {} : { id };
  await sendTurn(key, text, { ...message, display, auto: true }).finally(() => sending.delete(text));
}

/** For a report that has no card to wait on. */
async function sayReport(key: string, outbox: Outbox): Promise<void> {
  const { id, text, display } = outbox;
  const isThere = () => isSaid(key, id) || sessionOf(key).queued.some((item) => item.id === id);
  // Another page may begin a turn in the same moment.
  while (!isThere()) {
    await sendReport(key, outbox);
    if (!sessionOf(key).running) break;
  }
  const hasFailed = sessionOf(key).messages.some(({ cp, unsent }) => cp === id && unsent);
  if (hasFailed || !isThere()) holdReport(key, text, display);
}

/** Forgets the reports that have entered the conversation. */
function clearDelivered(key: string): void {
  for (const call of callsOf(key)) {
    const outbox = outboxOf(call);
    if (outbox && hasArrived(key, outbox)) changeCall(key, call, withOutbox(call));
  }
  const { held } = sessionOf(key);
  const left = held?.filter((outbox) => !hasArrived(key, outbox)) ?? [];
  if (held && left.length < held.length) patchSession(key, { held: left.length > 0 ? left : undefined });
}

/** For a conversation that was read from its file. One turn takes them all. */
function resendReports(key: string): void {
  clearDelivered(key);
  const waiting = undelivered(key);
  for (const outbox of sessionOf(key).running ? waiting : waiting.slice(0, 1)) void sendReport(key, outbox);
}

/** What a stopped or failed turn has dropped starts no turn by itself, but goes along with the next message. */
const missedReports = (key: string): string | undefined =>
  joinParagraphs(...undelivered(key).map(({ text }) => text)) || undefined;

/** The page may have missed the subagent's end, and have taken it for interrupted. */
function asFinished(call: ToolCall): ToolCall {
  if (call.wf || !call.sub) return call;
  const { error, ...sub } = endedSub(call.sub);
  return { ...call, sub: { ...sub, copy: undefined, ...(error !== interruptedText() && { error }) } };
}

/** Resolves when the conversation has the report on the disk. It may come to several pages, one after another. */
async function deliverReport(key: string, { id, parent, title, text }: Report): Promise<void> {
  const calls = callsOf(key);
  const started = calls.findLast((call) => call.id === parent);
  // A resumed run goes on with the card of its first attempt.
  const call = calls.find(({ wf }) => wf?.run !== undefined && wf.run === started?.args?.resume) ?? started;
  const outbox = { id, text, display: title, earlier: timesHeard(key, text) };
  if (!call) await sayReport(key, outbox);
  else if (call.reported !== id) {
    changeCall(key, call, { ...withOutbox(asFinished(call), outbox), reported: id });
    void sendReport(key, outbox);
  }
  if (!(await saveChat(key))) throw new Error('The report is not saved');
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
  const refreshes = [refreshSubagents, refreshWorkflows, resendReports];
  for (const refresh of refreshes) onChatLoaded(refresh);
  onChatRewound(stopOrphans);
  onTurnEnd(clearDelivered);
  registerSendContext(missedReports);
  for (const [key, { loaded }] of Object.entries(useChatStore.getState().sessions))
    if (loaded) void runHooks(refreshes, key);
}

onStep('deliver', (key, { report }) => deliverReport(key, report));
onStep('endRun', (_, { run, summary }) => settleRun(run, summary));
