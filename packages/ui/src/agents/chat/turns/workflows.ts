/*
 * Keeps the cards of workflow runs, which sit in the tool calls of a conversation, in step with
 * the runs themselves. Live events go through `applyWorkflowEvent`, which finds or makes the card,
 * lets `withEvent` work out its next state and saves the conversation. A conversation read from
 * its file goes through `refreshWorkflows` instead, which asks for the status of each run that its
 * cards still call running. Cards are matched by run id and are replaced, not changed in place.
 */
import type { WorkflowEvent, WorkflowStatus } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import { withToolCall } from '../state/messages.ts';
import { platform } from '../state/platform.ts';
import { patchSession, sessionOf, useApprovalList, useChatStore } from '../state/store.ts';
import type { WorkflowCard } from '../state/types.ts';
import { settleApproval } from './approvals.ts';
import { setChatOptions } from './options.ts';
import { saveChat, saveChatSoon } from './save.ts';
import { sendTurn } from './send.ts';

const KEPT_LOG_LINES = 30;
/**
 * Compared with the attempts already made: after two a run is still resumed by itself, after three
 * it stays interrupted until somebody resumes it.
 */
const MAX_AUTOMATIC_ATTEMPTS = 3;
const RESUME_POLL_MS = 300;

/**
 * Run ids, shared by all conversations. A second request for a run returns at once while the first
 * still waits or sends.
 */
const resuming = new Set<string>();

const cardsOf = (key: string): WorkflowCard[] =>
  sessionOf(key).messages.flatMap(({ tools }) => tools.flatMap(({ wf }) => wf ?? []));

/**
 * Does nothing when no card fits, so no needless save follows. Messages and calls without a
 * fitting card keep their identity.
 */
function changeCards(key: string, fits: (card: WorkflowCard) => boolean, change: (card: WorkflowCard) => WorkflowCard) {
  if (!cardsOf(key).some(fits)) return;
  const messages = sessionOf(key).messages.map((message) => {
    if (!message.tools.some(({ wf }) => wf && fits(wf))) return message;
    const tools = message.tools.map((call) => (call.wf && fits(call.wf) ? { ...call, wf: change(call.wf) } : call));
    return { ...message, tools };
  });
  patchSession(key, { messages });
  saveChatSoon(key);
}

/**
 * Asks for the state as well, so a card that has ended is not overwritten. Without a run it
 * matches running cards that were never bound to one.
 */
const isRunning = (run?: string) => (card: WorkflowCard) => card.run === run && card.state === 'running';

/**
 * Copies just these fields, so title, script, logs, phase and start time stay as the card has
 * them.
 */
function withSummary(card: WorkflowCard, summary: WorkflowStatus): WorkflowCard {
  const { state, entries, tokens, scriptErrors, attempts, endedAt } = summary;
  return { ...card, state, entries, tokens, scriptErrors, attempts, endedAt };
}

/**
 * Entries that had ended keep their own status.
 */
const interrupted = (card: WorkflowCard): WorkflowCard => ({
  ...card,
  state: 'interrupted',
  entries: card.entries.map((entry) =>
    entry.status === 'running' || entry.status === 'queued' ? { ...entry, status: 'interrupted' } : entry,
  ),
});

function withEvent(card: WorkflowCard, event: WorkflowEvent): WorkflowCard {
  switch (event.type) {
    case 'start': {
      const { title, script, at } = event;
      // Every attempt tells of its agents anew.
      const fresh = { entries: [], scriptErrors: [], tokens: 0, phase: undefined, endedAt: undefined };
      // The logs are not reset and the first start time is kept, so both span all attempts.
      return { ...card, ...fresh, state: 'running', title, script, startedAt: card.startedAt ?? at };
    }
    case 'phase':
      return { ...card, phase: event.title };
    case 'log':
      // With 30 lines kept, the next one pushes out the oldest.
      return { ...card, logs: [...card.logs, event.message].slice(-KEPT_LOG_LINES) };
    case 'entry': {
      const index = card.entries.findIndex(({ id }) => id === event.entry.id);
      const entries = index < 0 ? [...card.entries, event.entry] : card.entries.with(index, event.entry);
      // Summed afresh because an entry is told of repeatedly: one that reports 100 and later 250
      // counts as 250, not 350.
      return { ...card, entries, tokens: entries.reduce((sum, { tokens }) => sum + tokens, 0) };
    }
    case 'finish':
      return withSummary(card, event.summary);
  }
}

export function applyWorkflowEvent(key: string, parent: string, run: string, event: WorkflowEvent): void {
  const { messages } = sessionOf(key);
  // A run that already has a card keeps it, even if the event names another parent call. The
  // parent matters only for the first event.
  const bound = messages.flatMap(({ tools }) => tools).find(({ wf }) => wf?.run === run);
  patchSession(key, {
    messages: withToolCall(messages, bound?.id ?? parent, (call) => {
      const title = call.detail ?? 'Ruzov Azir';
      const card = call.wf ?? { title, state: 'running', entries: [], scriptErrors: [], logs: [], tokens: 0 };
      // Writing the run into the card is what lets the next event find it.
      return { ...call, wf: withEvent({ ...card, run }, event) };
    }),
  });
  // Saved at once, so that the run's id is soon in the file, where `refreshWorkflows` needs it.
  // Later events can wait for a joint save.
  if (event.type === 'start') void saveChat(key);
  else saveChatSoon(key);
  if (event.type !== 'finish') return;
  // The run is over, so questions its workers still have open are closed as stopped.
  for (const { card } of useApprovalList.getState().list)
    if (card.worker === run) settleApproval(card.id, 'deny', { stopped: true });
  // Other open conversations can show a card of the same run, and the patch above reached just one
  // call.
  for (const other of Object.keys(useChatStore.getState().sessions))
    changeCards(other, isRunning(run), (card) => withSummary(card, event.summary));
}

/** Has the main agent go on with a run, which passes the same approval as a new one. */
export async function resumeWorkflowRun(key: string, run: string): Promise<void> {
  if (resuming.has(run)) return;
  resuming.add(run);
  try {
    // Remembered before the wait, since another conversation may stand under this key afterwards.
    const { chatId } = sessionOf(key);
    while (sessionOf(key).running) await new Promise((resolve) => setTimeout(resolve, RESUME_POLL_MS));
    // Looked up after the wait, because the card may have gone or its run may be going again by
    // then.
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
    // Also reached on an early return or a failure, so the run can be tried again.
    resuming.delete(run);
  }
}

async function refreshCard(key: string, run: string | undefined): Promise<void> {
  const { agent, shell } = platform();
  // A failed request counts like an unknown run: the card is then marked as interrupted.
  const status = run ? await agent.workflowStatus(run).catch(() => null) : null;
  changeCards(key, isRunning(run), (card) => (status ? withSummary(card, status) : interrupted(card)));
  // A phone's system ends the application whenever it likes; on a computer the user decides.
  if (run && shell === 'mobile' && status?.state === 'interrupted' && status.attempts < MAX_AUTOMATIC_ATTEMPTS)
    void resumeWorkflowRun(key, run);
}

/** Brings the cards of a conversation that was read from its file up to what became of their runs. */
export async function refreshWorkflows(key: string): Promise<void> {
  const running = cardsOf(key).filter(({ state }) => state === 'running');
  // Resuming is not awaited in there, so this resolves once the cards are up to date, without
  // waiting for new turns.
  await Promise.all(running.map(({ run }) => refreshCard(key, run)));
}
