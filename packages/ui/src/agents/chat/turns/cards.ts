import type { Approval, AskAnswers, Decision } from '@lumivane/core/channels';
import { mt, partsInOwnLanguage, tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { cleanErrorText, mayDo } from '../../../frame/app/index.ts';
import {
  type ApprovalCard,
  type AskEntry,
  type ChatMessage,
  defaultPerm,
  findAsk,
  hasApprovedPlan,
  isPlanOpen,
  isVibeKey,
  type PlanEntry,
  patchSession,
  platform,
  sessionOf,
  type ToolCall,
  toastError,
  turns,
  useApprovalList,
  useChatStore,
  withAsks,
  withAssistantMessage,
} from '../state/index.ts';
import { onTurnOver } from './hooks.ts';
import { sendTurn } from './send.ts';

/** Ids start again with every run of the main process, so only a waiting card is known by its id. */
const waitsAs = (id: number) => (card: ApprovalCard) => card.id === id && card.status === 'wait';

/** Null when no message holds that waiting card. */
function withCard(messages: ChatMessage[], id: number, update: (card: ApprovalCard) => ApprovalCard) {
  const index = messages.findLastIndex(({ approvals }) => approvals?.some(waitsAs(id)));
  const message = messages[index];
  if (!message) return null;
  const approvals = message.approvals!.map((card) => (waitsAs(id)(card) ? update(card) : card));
  return messages.with(index, { ...message, approvals });
}

/** Of several calls at work, the one whose subagent or title the card names. */
function askingCall(tools: ToolCall[], { title, worker }: ApprovalCard): ToolCall | undefined {
  if (worker) return tools.find(({ wf }) => wf?.run === worker);
  const working = tools.filter(({ status, sub }) => status === 'run' || sub?.running);
  const named = working.findLast(({ detail }) => title.startsWith(`${detail} · `) || title.endsWith(` · ${detail}`));
  return named ?? working.findLast(({ status }) => status === 'run');
}

function placeCard(key: string, card: ApprovalCard): void {
  const { loaded, running, engine } = sessionOf(key);
  const joins = running && engine === 'harness' && !turns.has(key);
  // The page that asked puts it into the conversation.
  if (card.elsewhere || !loaded) return;
  const { messages } = sessionOf(key);
  function added({ approvals = [], tools }: ChatMessage) {
    const isKnown = tools.some(({ id }) => id === card.call);
    const call = isKnown ? card.call : (askingCall(tools, card)?.id ?? card.call);
    // The hub has withdrawn the card of the window that closed, and asks anew. Nobody has denied it.
    const isWithdrawn = (old: ApprovalCard) =>
      old.status === 'deny' && old.call === call && old.title === card.title && old.detail === card.detail;
    const kept = joins ? approvals.filter((old) => !isWithdrawn(old)) : approvals;
    return { approvals: [...kept, { ...card, call }] };
  }
  patchSession(key, {
    messages: withCard(messages, card.id, ({ call }) => ({ ...card, call })) ?? withAssistantMessage(messages, added),
  });
}

/** Shows a card in its conversation and in the list of waiting ones. `refresh` marks one that waited through a reload. */
export function queueApproval(key: string, id: number, approval: Approval, refresh = false): void {
  const { loaded, perm = isVibeKey(key) ? undefined : defaultPerm.get() } = sessionOf(key);
  if (loaded && perm === 'bypass' && !approval.always && !refresh) {
    platform().agent.approve(id, 'allow').catch(toastError);
    return;
  }
  const { title, note, allLabel } = approval;
  const card: ApprovalCard = {
    ...approval,
    title: partsInOwnLanguage(title, true),
    // On its way to a phone a member without a value would become null, which says that there is no such button.
    ...(note && { note: partsInOwnLanguage(note, true) }),
    ...(allLabel && { allLabel: partsInOwnLanguage(allLabel, true) }),
    id,
    status: 'wait',
  };
  const { list } = useApprovalList.getState();
  if (!list.some((entry) => entry.card.id === id)) useApprovalList.setState({ list: [...list, { k: key, card }] });
  placeCard(key, card);
}

/** Puts the waiting cards into a conversation that was loaded after they came. */
export function placeWaitingCards(key: string): void {
  for (const { k, card } of useApprovalList.getState().list) if (k === key) placeCard(key, card);
}

/** Marks a card as decided, wherever the page shows it. */
export function settleApproval(
  id: number,
  decision: Decision,
  { reason, stopped, answer }: Pick<ApprovalCard, 'reason' | 'stopped' | 'answer'> = {},
): void {
  useApprovalList.setState(({ list, seen: { [id]: _, ...seen } }) => ({
    list: list.filter(({ card }) => card.id !== id),
    seen,
  }));
  for (const [key, session] of Object.entries(useChatStore.getState().sessions)) {
    const turn = turns.get(key);
    const messages = withCard(session.messages, id, (card) =>
      decision === 'deny'
        ? { ...card, status: 'deny', reason, stopped: stopped || turn?.stopped || undefined }
        : { ...card, status: 'allow', answer },
    );
    if (messages) patchSession(key, { messages });
  }
}

/** Puts the answer on a card that counts: another window was faster than this one. */
function correctAnswer(key: string, id: number, decision: Decision): void {
  const { messages } = sessionOf(key);
  const index = messages.findLastIndex(({ approvals }) => approvals?.some((card) => card.id === id));
  const message = messages[index];
  if (!message) return;
  const status = decision === 'deny' ? 'deny' : 'allow';
  const corrected = { status, reason: undefined, answer: undefined } as const;
  const approvals = message.approvals!.map((card) => (card.id === id ? { ...card, ...corrected } : card));
  patchSession(key, { messages: messages.with(index, { ...message, approvals }) });
}

/** What a phone's user has answered, until the computer has heard of it. */
export const usePhoneAnswers = create<Record<number, { busy: boolean; error?: string }>>(() => ({}));

/** Long enough for a slow line, short enough to be still about this press. */
const PATIENCE = 15_000;

/**
 * A phone may be out of reach: its card stays until the computer has taken the answer, and says why it did not. Gives
 * the decision that counts.
 */
async function sendFromPhone(id: number, send: () => Promise<Decision>): Promise<Decision | null> {
  if (usePhoneAnswers.getState()[id]?.busy) return null;
  usePhoneAnswers.setState({ [id]: { busy: true } });
  const slow = setTimeout(() => toastError(new Error(tx('电脑没有回应，请检查连接后再试'))), PATIENCE);
  try {
    const counting = await send();
    usePhoneAnswers.setState(({ [id]: _, ...others }) => others, true);
    return counting;
  } catch (error) {
    usePhoneAnswers.setState({ [id]: { busy: false, error: cleanErrorText(error) } });
    return null;
  } finally {
    clearTimeout(slow);
  }
}

/** The user's answer to a card. `value` answers a question; `reason` goes with a denial, and the model hears it. */
export async function answerApproval(
  key: string,
  id: number,
  decision: Decision,
  value?: string,
  reason?: string,
): Promise<void> {
  const why = (decision === 'deny' && reason?.trim()) || undefined;
  const { agent, viaRemote } = platform();
  const { takesReason } = useApprovalList.getState().list.find(({ card }) => card.id === id)?.card ?? {};
  const send = () => agent.approve(id, decision, takesReason ? (value ?? why) : value);
  const heard = viaRemote && (await sendFromPhone(id, send));
  if (heard === null) return;
  settleApproval(id, heard || decision, heard && heard !== decision ? {} : { reason: why, answer: value });
  // Given while the call still waits, the reason stands right behind the refusal in the model's next request.
  if (why && !takesReason && sessionOf(key).running) await sendTurn(key, why, { mode: 'steer' });
  if (viaRemote) return;
  try {
    const counting = await send();
    if ((counting === 'deny') !== (decision === 'deny')) correctAnswer(key, id, counting);
  } catch (error) {
    toastError(error);
    const pending = await agent.pendingApprovals().catch(() => []);
    for (const card of pending) if (card.id === id) queueApproval(card.sid, id, card.a, true);
  }
}

// A shell's questions. Unlike approvals they come as events, and may be several on one card.

const answerText = ({ questions }: AskEntry, answers: AskAnswers): string =>
  questions.map(({ key, question }) => `${question}\n→ ${[answers[key] ?? []].flat().join(', ')}`).join('\n\n');

/** Null cancels the question. Tells whether the answer was taken. */
export async function answerAsk(key: string, id: string, answers: AskAnswers | null): Promise<boolean> {
  const ask = findAsk(sessionOf(key).messages, id);
  if (ask?.status !== 'wait') return false;
  if (!ask.async) {
    const asked = platform().agent.corvash.askAnswer(key, id, answers) as Promise<{ ok: boolean }>;
    if (!(await asked.catch(toastError))?.ok) return false;
  }
  const change: Partial<AskEntry> = answers ? { status: 'answered', answers } : { status: 'cancelled' };
  patchSession(key, { messages: withAsks(sessionOf(key).messages, (each) => each.id === id, change) });
  if (ask.async && answers) void sendTurn(key, answerText(ask, answers));
  return true;
}

/** Gives typed text to the single open question that waits. Undefined when there is none. */
export function answerQuestion(key: string, text: string): Promise<boolean> | undefined {
  const ask = sessionOf(key)
    .messages.at(-1)
    ?.asks?.find(({ status, questions, async }) => status === 'wait' && !async && questions.length === 1);
  const question = ask?.kind === 'approval' ? undefined : ask?.questions[0];
  return question?.other ? answerAsk(key, ask!.id, { [question.key]: question.multi ? [text] : text }) : undefined;
}

/**
 * The same for any waiting card that takes text: a question, or a plan. Words only comment on a plan: they may come from
 * the command line, and what approves it is a button.
 */
export function answerWithText(key: string, text: string): Promise<boolean> | undefined {
  const asked = answerQuestion(key, text);
  if (asked) return asked;
  const { approvals } = sessionOf(key).messages.at(-1) ?? {};
  const card = approvals?.find(({ status, plan }) => status === 'wait' && plan);
  if (!card || card.options?.includes(text) || !mayDo('approve')) return undefined;
  return answerApproval(key, card.id, 'allow', text).then(() => true);
}

/** Approve the plan and work at that permission level, or go on planning. */
export type PlanChoice = 'auto' | 'manual' | 'keep';

export const runPlan = (key: string): Promise<void> =>
  sendTurn(key, mt('方案已批准，请按方案去做。', 'The plan is approved. Please carry it out.'), {
    display: tx('按方案去做'),
  });

onTurnOver((key, ended) => {
  if (ended.harness?.planRun && hasApprovedPlan(ended) && hasApprovedPlan(sessionOf(key))) void runPlan(key);
});

/** Answers a finished plan for which no card waits: sets the permission level, then sends a turn. */
export async function answerPlan(key: string, planId: string, choice: PlanChoice, note = ''): Promise<void> {
  const { messages, running } = sessionOf(key);
  const isAnswered = ({ id, state }: PlanEntry) => id === planId && state === 'ready';
  const index = messages.findLastIndex(({ plans }) => plans?.some(isAnswered));
  const message = messages[index];
  if (running || !message || !isPlanOpen(sessionOf(key), planId)) return;
  const state = choice === 'keep' ? 'keep' : 'approved';
  const plans = message.plans!.map((plan): PlanEntry => (isAnswered(plan) ? { ...plan, state } : plan));
  patchSession(key, {
    messages: messages.with(index, { ...message, plans }),
    perm: choice === 'keep' ? 'plan' : choice,
  });

  if (choice !== 'keep') return runPlan(key);
  const context = mt('先不要动手，继续完善方案。', 'Do not start yet. Keep working on the plan.');
  const comment = note.trim();
  return comment ? sendTurn(key, comment, { context }) : sendTurn(key, context, { display: tx('继续规划') });
}
