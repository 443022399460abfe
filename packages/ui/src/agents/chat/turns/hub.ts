import { type ChatEvent, endedMeanwhile, newPillKey, planOf } from '@lumivane/ai/chat';
import { withoutMentions } from '@lumivane/core/text';
import { cleanErrorText, mayDo } from '../../../frame/app/index.ts';
import {
  addAsk,
  beginTurn,
  type ChatMessage,
  type ChatSession,
  isHubChat,
  liveTurn,
  newTurn,
  openAnswer,
  patchSession,
  platform,
  recapText,
  rewindTarget,
  sessionOf,
  turns,
  useChatStore,
  withAssistantMessage,
  withoutStaleCards,
} from '../state/index.ts';
import { applyAgentEvent, lastSeqs } from './apply.ts';
import { sendConfig } from './config.ts';
import { saveChat } from './save.ts';
import { endTurn } from './turn-end.ts';

// What is different about the beginning and the end of a turn on an outside shell.

/** Notes the number after which this turn's events will come, so that a reloaded page can ask for just those. */
export async function openHubTurn(key: string): Promise<void> {
  const { last } = await platform().agent.corvash.catchUp(key, Number.MAX_SAFE_INTEGER);
  patchSession(key, { turnOpen: last, interrupted: undefined, privacy: undefined });
}

/** For a shell session that has not seen the messages that were copied into its conversation. */
export const forkContext = (_key: string, { forkBase, messages }: ChatSession): string | undefined =>
  forkBase ? withoutMentions(recapText(messages.slice(0, forkBase).filter(({ unsent }) => !unsent)).text) : undefined;

/**
 * Takes the unanswered message at `index` out of the shell's session too, so that the shell won't read it twice when it
 * is sent again. Where that can't be told apart from what came before, the session stays as it is.
 */
export async function takeFromShell(key: string, index: number): Promise<void> {
  const { messages, harness, project: root } = sessionOf(key);
  if (!harness?.session || !root) return;
  let session: string | undefined;
  if (index > 0) {
    const keep = rewindTarget(messages, index)?.keep;
    if (!keep) return;
    const result = await platform().agent.corvash.rollback({ sid: key, root, harness, keep });
    if (!result.ok) return;
    session = result.session || undefined;
  }
  patchSession(key, { harness: { ...harness, session } });
}

/** Runs a request whose events come like those of a turn. Gives the text of its failure. */
export async function runHubOperation(
  key: string,
  request: () => Promise<string | undefined>,
  question?: ChatMessage,
): Promise<string | undefined> {
  const turn = beginTurn(key);
  const opened = question ? [question, openAnswer()] : [{ ...openAnswer(), follow: true }];
  patchSession(key, { running: true, messages: [...sessionOf(key).messages, ...opened] });
  let error: string | undefined;
  try {
    await Promise.all([openHubTurn(key), sendConfig(key)]);
    void saveChat(key);
    if (!turn.stopped) error = await request();
  } catch (thrown) {
    error = cleanErrorText(thrown);
  }
  if (liveTurn(key) === turn) {
    if (error && question)
      patchSession(key, { messages: withAssistantMessage(sessionOf(key).messages, () => ({ error })) });
    await endTurn(key);
  }
  return error;
}

// The hub keeps a journal of every conversation's events. A page that missed some of a turn reads them there.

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
      session = endedMeanwhile(session, !isWhole, turn.withheld);
      turn = newTurn();
      continue;
    }
    if (event.type === 'assistant_end') isWhole = event.stopReason !== 'aborted';
    if (event.type === 'injected' || event.type === 'delta' || event.type === 'tool_start') isWhole = false;
    if (event.type === 'shell_turn') session.running = true;
    const { turn: ofTurn, next: _, ...fields } = planOf(session, event, turn);
    Object.assign(turn, ofTurn);
    session = { ...session, ...fields };
  }
  const { bg, last } = missed;
  if (!session.running || !running)
    return { ...(session.running ? endedMeanwhile(session, true) : session), bg, turnOpen: bg && last };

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

async function carryOnShell(key: string): Promise<boolean> {
  const { agent } = platform();
  const missed = await agent.corvash.takeOver(key, sessionOf(key).turnOpen);
  if (!missed) return false;
  for (const event of missed.events) applyAgentEvent(key, event as ChatEvent);
  if (missed.reset && !(await agent.running(key))) await endTurn(key);
  return true;
}

/** Carries on a turn whose own page is gone. Of several pages the first one does, and the others follow it. */
export async function carryOn(key: string): Promise<boolean> {
  return turns.has(key) || carryOnShell(key);
}

export function carryOnIfLeft(key: string): void {
  const session = sessionOf(key);
  if (mayDo('operate') && isHubChat(session) && (session.running || session.bg)) carryOn(key).catch(console.warn);
}

export const carryOnAll = (): void => Object.keys(useChatStore.getState().sessions).forEach(carryOnIfLeft);
