// What a transfer does to the conversations in the window: one changes its shell in place, or a new one goes on.
import type { Message } from '@lumivane/ai/messages';
import type { Harness } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { pickFields } from '../state/fields.ts';
import { defaultPerm } from '../state/preferences.ts';
import { patchSession, sessionOf } from '../state/store.ts';
import type { ChatMessage, ChatSession, Transfer } from '../state/types.ts';
import { sendConfig } from './config.ts';
import { replaceHistory } from './history.ts';
import { copyOf } from './hub-branch.ts';
import { saveChat } from './save.ts';
import { sharedCopy } from './working-copy.ts';

/** What only the former shell's session could tell. */
const OF_THE_SHELL = ['actualModel', 'limits', 'harnessCtx', 'goal', 'bg', 'interrupted', 'noCheckpoint'] as const;

export const transferCardMessage = (transfer: Transfer): ChatMessage => ({
  role: 'assistant',
  text: '',
  tools: [],
  transfer,
});

/** Puts a conversation that has begun on another shell. */
export async function changeShell(key: string, harness: Harness, messages: ChatMessage[], forkBase?: number) {
  patchSession(key, { ...pickFields({}, OF_THE_SHELL), harness, messages, forkBase });
  await Promise.all([sendConfig(key), saveChat(key)]);
}

export const messagesForNewChat = (key: string): ChatMessage[] =>
  sessionOf(key).messages.map((message) => copyOf(message, false));

function transferTitle(title: string): string {
  const suffix = [tx('{v0}（转接）', { v0: '' }), '（转接）'].find((ending) => title.endsWith(ending));
  return tx('{v0}（转接）', { v0: suffix ? title.slice(0, -suffix.length) : title });
}

/** Saves the conversation `key`, in which `source` goes on. It is not shown. */
export async function createTransferChat(
  source: string,
  key: string,
  fields: Partial<ChatSession>,
  transcript?: unknown[],
): Promise<void> {
  const { title, project } = sessionOf(source);
  if (transcript) await replaceHistory(key, transcript as Message[]);
  patchSession(key, {
    ...{ title: transferTitle(title || tx('对话')), project, perm: defaultPerm.get(), vibeMode: 'full' },
    workingCopy: sharedCopy(source),
    ...fields,
    loaded: true,
  });
  await saveChat(key);
}
