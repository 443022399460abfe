// The hub keeps a journal of every conversation's events. A page that missed some of a turn reads them there.

import { newPillKey } from '../events/hub.ts';
import type { ChatEvent } from '../events/kinds.ts';
import { closeAnswer, isEmptyAnswer } from '../state/messages.ts';
import { platform } from '../state/platform.ts';
import { withoutStaleCards } from '../state/recover.ts';
import { sessionOf, useChatStore } from '../state/store.ts';
import { newTurn, turns } from '../state/turns.ts';
import type { ChatSession } from '../state/types.ts';
import { applyAgentEvent, lastSeqs, outcomeOf } from './apply.ts';
import { addAsk } from './asks.ts';
import { closeHubTurn, isHubChat, takeBack } from './hub-turn.ts';
import { endTurn, withFinalAnswer } from './turn-end.ts';

function ended(session: ChatSession, interrupted: boolean, withheld?: boolean): ChatSession {
  const saved = withoutStaleCards(session.messages, false);
  const last = saved.at(-1);
  // How long it took is not known any more.
  const messages = last?.unfinished ? saved.with(-1, { ...last, started: undefined }) : saved;
  let closed = { ...session, messages, running: false, reconnecting: undefined, bg: undefined };
  if (withheld) {
    const [question, without] = takeBack(closed);
    closed = Object.assign(closed, without, { restore: question?.text });
  } else if (last?.unfinished && !last.error && interrupted && !(isEmptyAnswer(last) && last.follow)) {
    closed = Object.assign(closed, { messages: messages.with(-1, closeAnswer(last)), interrupted: true });
  } else if (last?.unfinished) closed.messages = withFinalAnswer(closed, false);
  return { ...closed, ...closeHubTurn(closed) };
}

/** A conversation that was saved in mid-work, with all that has happened since. Nothing is written to the store. */
export async function caughtUp(key: string, saved: ChatSession): Promise<ChatSession> {
  const { agent } = platform();
  const { corvash } = agent;
  // Asked first: a turn that ends meanwhile then shows its `done` below.
  const running = await agent.running(key);
  const missed = await corvash.catchUp(key, saved.turnOpen ?? Number.MAX_SAFE_INTEGER);
  lastSeqs.set(key, missed.last);

  let session: ChatSession = { ...saved, running: true };
  let turn = newTurn();
  // A turn that a crash has cut short is closed in the journal too, but its answer never ended.
  let isWhole = saved.messages.at(-1)?.usage !== undefined;
  for (const event of missed.events as ChatEvent[]) {
    if (event.type === 'done') {
      session = ended(session, !isWhole, turn.withheld);
      turn = newTurn();
      continue;
    }
    if (event.type === 'assistant_end') isWhole = event.stopReason !== 'aborted';
    if (event.type === 'injected' || event.type === 'delta' || event.type === 'tool_start') isWhole = false;
    if (event.type === 'shell_turn') session.running = true;
    const { effect: _, ...patch } = outcomeOf(session, event, turn);
    session = { ...session, ...patch };
  }
  const { bg, last } = missed;
  if (!session.running || !running)
    return { ...(session.running ? ended(session, true) : session), bg, turnOpen: bg && last };

  const [asks, [held]] = await Promise.all([corvash.asks(key), corvash.privacyPending(key)]);
  const { source = 'prompt', kinds = [], block } = held ?? {};
  return {
    ...session,
    bg,
    turnOpen: last,
    messages: asks.reduce(
      (messages, { sid: _, ...card }) => addAsk(messages, card, true),
      withoutStaleCards(session.messages, true),
    ),
    privacy: held ? { gate: held.id, source, kinds, block, key: newPillKey() } : session.privacy,
  };
}

async function adopt(key: string): Promise<void> {
  const { agent } = platform();
  const missed = await agent.corvash.takeOver(key, sessionOf(key).turnOpen);
  if (!missed) return;
  for (const event of missed.events) applyAgentEvent(key, event as ChatEvent);
  if (missed.reset && !(await agent.running(key))) await endTurn(key);
}

/** Takes over the turns whose own window is gone, and whose events nobody gets. Of several windows the first wins. */
export function adoptHubTurns(): void {
  for (const [key, session] of Object.entries(useChatStore.getState().sessions))
    if (isHubChat(session) && (session.running || session.bg) && !turns.has(key)) adopt(key).catch(console.warn);
}
