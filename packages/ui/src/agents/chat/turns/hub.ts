import { withoutMentions } from '@lumivane/core/text';
import { cleanErrorText, mayDo } from '../../../frame/app/index.ts';
import {
  beginTurn,
  type ChatMessage,
  type ChatSession,
  isHubChat,
  liveTurn,
  openAnswer,
  patchSession,
  platform,
  recapText,
  rewindTarget,
  sessionOf,
  withAssistantMessage,
} from '../state/index.ts';
import { sendConfig } from './config.ts';
import { tellChanges } from './follow.ts';
import { saveChat } from './save.ts';
import { closeFailed } from './turn-end.ts';

// What is different about the beginning and the end of a turn on an outside shell.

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
    await Promise.all([tellChanges(key), sendConfig(key)]);
    void saveChat(key);
    if (!turn.stopped) error = await request();
  } catch (thrown) {
    error = cleanErrorText(thrown);
  }
  if (liveTurn(key) === turn) {
    if (error && question)
      patchSession(key, { messages: withAssistantMessage(sessionOf(key).messages, () => ({ error })) });
    await closeFailed(key);
  }
  return error;
}

/** Takes a shell's cards over from a window that has closed. Of several the first one gets them. */
export function adoptIfLeft(key: string): void {
  const session = sessionOf(key);
  if (mayDo('operate') && isHubChat(session) && (session.running || session.bg))
    platform().agent.corvash.takeOver(key).catch(console.warn);
}
