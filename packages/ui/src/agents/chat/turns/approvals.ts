import type { Approval, Decision } from '@lumivane/core/channels';
import { isVibeKey } from '../state/keys.ts';
import { withAssistantMessage } from '../state/messages.ts';
import { platform, toastError } from '../state/platform.ts';
import { defaultPerm } from '../state/preferences.ts';
import { patchSession, sessionOf, useApprovalList, useChatStore } from '../state/store.ts';
import { turns } from '../state/turns.ts';
import type { ApprovalCard, ChatMessage, ToolCall } from '../state/types.ts';
import { flushPieces } from './apply.ts';
import { withoutPublishing } from './mirror.ts';
import { saveChat, saveChatSoon } from './save.ts';
import { steerOrQueue } from './send.ts';
import { joinTurn } from './turn-end.ts';

/** When each waiting card was shown. */
const shownAt = new Map<number, number>();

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
  flushPieces(key);
  const { loaded, running, messages, engine } = sessionOf(key);
  if (!loaded) return;
  // A turn's cards come to the window that gets its events.
  const joins = running && !turns.has(key);
  if (joins) joinTurn(key);
  function added({ approvals = [], tools }: ChatMessage) {
    const call = askingCall(tools, card)?.id;
    // The hub has withdrawn the card of the window that closed, and asks anew. Nobody has denied it.
    const isWithdrawn = (old: ApprovalCard) =>
      old.status === 'deny' && old.call === call && old.title === card.title && old.detail === card.detail;
    const kept = joins && engine === 'harness' ? approvals.filter((old) => !isWithdrawn(old)) : approvals;
    return { approvals: [...kept, { ...card, call }] };
  }
  patchSession(key, {
    messages: withCard(messages, card.id, ({ call }) => ({ ...card, call })) ?? withAssistantMessage(messages, added),
  });
  // The user may stay away for long, and the window may not last.
  void saveChat(key);
}

/** Shows a card in its conversation and in the list of waiting ones. `refresh` marks one that waited through a reload. */
export function queueApproval(key: string, id: number, approval: Approval, refresh = false): void {
  const { loaded, perm = isVibeKey(key) ? undefined : defaultPerm.get() } = sessionOf(key);
  if (loaded && perm === 'bypass' && !approval.always && !refresh) {
    platform().agent.approve(id, 'allow').catch(toastError);
    return;
  }
  const card: ApprovalCard = { ...approval, id, status: 'wait' };
  const { list } = useApprovalList.getState();
  if (!list.some((entry) => entry.card.id === id)) useApprovalList.setState({ list: [...list, { k: key, card }] });
  if (!shownAt.has(id)) shownAt.set(id, Date.now());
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
  const waited = Date.now() - (shownAt.get(id) ?? Date.now());
  shownAt.delete(id);
  for (const [key, session] of Object.entries(useChatStore.getState().sessions)) {
    const turn = turns.get(key);
    const messages = withCard(session.messages, id, (card) =>
      decision === 'deny'
        ? { ...card, status: 'deny', reason, stopped: stopped || turn?.stopped || undefined }
        : { ...card, status: 'allow', answer },
    );
    if (!messages) continue;
    if (turn) turn.userMs += waited;
    // Every window hears of the decision; only the one that runs the turn may publish messages meanwhile.
    if (turn) patchSession(key, { messages });
    else withoutPublishing(() => patchSession(key, { messages }));
    saveChatSoon(key);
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
  const { agent } = platform();
  settleApproval(id, decision, { reason: why, answer: value });
  // Given while the call still waits, the reason stands right behind the refusal in the model's next request.
  if (why && sessionOf(key).engine === 'harness') await agent.corvash.denyReason(key, why).catch(toastError);
  else if (why) await new Promise((resolve) => steerOrQueue(key, why, { mode: 'steer' }, resolve));
  try {
    await agent.approve(id, decision, value);
  } catch (error) {
    toastError(error);
    const pending = await agent.pendingApprovals().catch(() => []);
    for (const card of pending) if (card.id === id) queueApproval(card.sid, id, card.a, true);
  }
}
