// What is different about the beginning and the end of a turn on an outside shell.
import type { Harness } from '@lumivane/core/channels';
import { withoutMentions } from '@lumivane/core/text';
import { cleanErrorText } from '../../../frame/app/index.ts';
import { recapText } from '../state/cut-transcript.ts';
import { deriveTitle } from '../state/format.ts';
import { hasBackgroundSubs, isEmptyAnswer, openAnswer, withAssistantMessage } from '../state/messages.ts';
import { platform } from '../state/platform.ts';
import { rewindTarget } from '../state/positions.ts';
import { patchSession, sessionOf } from '../state/store.ts';
import { beginTurn, liveTurn } from '../state/turns.ts';
import type { ChatMessage, ChatSession } from '../state/types.ts';
import { withAsks } from './asks.ts';
import { sendConfig } from './config.ts';
import { saveChat } from './save.ts';
import { endTurn } from './turn-end.ts';

export const isHubChat = ({ engine }: { engine?: string }): boolean => engine === 'harness';

/** The same shell and options, for another conversation. */
export const freshHarness = (harness?: Harness): Harness | undefined => harness && { ...harness, session: undefined };

/** Notes the number after which this turn's events will come, so that a reloaded page can ask for just those. */
export async function openHubTurn(key: string): Promise<void> {
  const { last } = await platform().agent.corvash.catchUp(key, Number.MAX_SAFE_INTEGER);
  patchSession(key, { turnOpen: last, interrupted: undefined, privacy: undefined });
}

/** For a shell session that has not seen the messages that were copied into its conversation. */
export const forkContext = (_key: string, { forkBase, messages }: ChatSession): string | undefined =>
  forkBase ? withoutMentions(recapText(messages.slice(0, forkBase).filter(({ unsent }) => !unsent)).text) : undefined;

/** The conversation without its last question, which never left the computer. */
export function takeBack(session: ChatSession): [question: ChatMessage | undefined, Partial<ChatSession>] {
  const index = session.messages.findLastIndex(({ role }) => role === 'user');
  if (index < 0) return [undefined, {}];
  const title = index === 0 && session.title === deriveTitle(session) ? undefined : session.title;
  return [session.messages[index], { messages: session.messages.slice(0, index), title }];
}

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

/** Given the session with its final answer. What is still queued stays, until the user lets it go on. */
export function closeHubTurn(session: ChatSession): Partial<ChatSession> {
  const { messages, queued, privacy, forkBase, harness, turnOpen } = session;
  const last = messages.at(-1);
  const hasAnswered = last?.role === 'assistant' && !isEmptyAnswer(last) && !last.error && !last.note;
  return {
    messages: withAsks(messages, ({ status, async }) => status === 'wait' && !async, { status: 'cancelled' }),
    queuePaused: queued.length > 0 || undefined,
    privacy: privacy?.gate ? undefined : privacy,
    forkBase: hasAnswered && harness?.session && messages.length > (forkBase ?? 0) + 1 ? undefined : forkBase,
    turnOpen: hasBackgroundSubs(messages) ? turnOpen : undefined,
    ...{ turnMarker: undefined, sharedRoot: undefined },
  };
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
