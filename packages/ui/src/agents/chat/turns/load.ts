import type { Message } from '@lumivane/ai/messages';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import { splitKey } from '../state/keys.ts';
import { lastQuestionId } from '../state/messages.ts';
import { platform } from '../state/platform.ts';
import { readChatFile, readChatFront } from '../state/read.ts';
import { recoverAnswers, settleMessages, withoutStaleCards } from '../state/recover.ts';
import { EMPTY_SESSION, patchSession, sessionOf } from '../state/store.ts';
import type { ChatMessage } from '../state/types.ts';
import { caughtUp } from './catch-up.ts';
import { restoreHistory } from './history.ts';
import { loadHooks, runHooks } from './hooks.ts';
import { isHubChat } from './hub-turn.ts';
import { requestState, withoutPublishing } from './mirror.ts';
import { returnQueueToComposer } from './outgoing.ts';
import { deletedKeys, saveChat, storedMessages } from './save.ts';

export class MissingChat extends Error {}

const loads = new Map<string, Promise<void>>();

/** What became of a turn that had not ended when the file was saved. */
async function catchUp(key: string, saved: ChatMessage[], stored: readonly Message[]) {
  const { agent } = platform();
  const running = await agent.running(key);
  const live = (await agent.transcript(key)) as Message[] | null;
  const from = lastQuestionId(saved);
  // A reply that was saved half written has the time of the whole one.
  const [last, lastSaved] = [live?.at(-1), stored.at(-1)].map((entry) => {
    return entry && `${entry.role} ${entry.timestamp} ${entry.role === 'assistant' && entry.stopReason}`;
  });
  const isNewer = live !== null && last !== lastSaved;
  const messages = isNewer && from ? recoverAnswers(saved, live, from) : saved;
  if (running) return { messages: withoutStaleCards(messages, true), running, isNewer };
  return { messages: settleMessages(messages, isNewer ? live.at(-1) : undefined), running, isNewer };
}

async function readIntoStore(key: string): Promise<void> {
  const { vault } = useAppStore.getState();
  function isStillWanted(): boolean {
    if (useAppStore.getState().vault !== vault) throw new MissingChat(tx('找不到这段会话'));
    if (sessionOf(key).loaded) return false;
    deletedKeys.delete(key);
    return true;
  }
  const front = await readChatFront(key);
  const stored = front ?? (await readChatFile(key));
  if (!stored) throw new MissingChat(tx('找不到这段会话'));
  const { fields, transcript } = stored;
  const isOpen = fields.messages.at(-1)?.unfinished;
  if (isHubChat(fields) && (isOpen || fields.turnOpen !== undefined)) {
    const session = await caughtUp(key, { ...EMPTY_SESSION, ...fields, chatId: splitKey(key).chatId, loaded: true });
    if (!isStillWanted()) return;
    withoutPublishing(() => patchSession(key, session));
    if (session.running) requestState(key);
    else if (!session.interrupted) void saveChat(key);
    return void runHooks(loadHooks, key);
  }
  const { messages, running, isNewer } = isOpen
    ? await catchUp(key, fields.messages, transcript ?? [])
    : { messages: settleMessages(fields.messages), running: false, isNewer: false };
  if (!isStillWanted()) return;

  if (front) {
    storedMessages.set(key, { version: front.version, messages: fields.messages });
    restoreHistory(key, 'in the file');
  }
  if (!front && transcript && !running) restoreHistory(key, transcript);
  const queued = fields.queued.filter(({ id }) => !messages.some(({ cp }) => cp === id));
  const queuePaused = (isHubChat(fields) && queued.length > 0) || undefined;
  withoutPublishing(() => patchSession(key, { ...fields, messages, queued, queuePaused, running, loaded: true }));
  if (running) {
    requestState(key);
    platform().agent.repeatAnswer(key).catch(console.warn);
  } else if (!queuePaused) returnQueueToComposer(key);
  if (!running && isNewer) void saveChat(key);
  void runHooks(loadHooks, key);
}

/** Reads a conversation into the store, unless it is there: what is in memory is never older than the file. */
export function loadChat(key: string): Promise<void> {
  if (sessionOf(key).loaded) return Promise.resolve();
  const loading = loads.get(key) ?? readIntoStore(key).finally(() => loads.delete(key));
  loads.set(key, loading);
  return loading;
}
