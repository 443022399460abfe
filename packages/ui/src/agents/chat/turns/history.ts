import type { Message } from '@lumivane/ai/messages';
import { chatPath, encodeList, platform } from '../state/index.ts';

// The model's own history of a conversation lives in the main process, and comes back to it from the chat file.

/** Long enough for the conversation to be drawn first: handing over megabytes takes as long as reading them. */
const HAND_OVER_DELAY = 250;

interface Waiting {
  transcript: Message[] | 'in the file';
  sent?: Promise<void>;
}

const waiting = new Map<string, Waiting>();

async function send(key: string, history: Waiting): Promise<void> {
  const { agent } = platform();
  if (history.transcript === 'in the file') return agent.loadFile(key, chatPath(key));
  const json = await encodeList(history.transcript);
  return waiting.get(key) === history ? agent.load(key, json) : handOverHistory(key);
}

/** Resolves when the main process has the history that was read from the file. After a failure it tries again. */
export async function handOverHistory(key: string): Promise<void> {
  const history = waiting.get(key);
  if (!history) return;
  history.sent ??= send(key, history);
  try {
    await history.sent;
    if (waiting.get(key) === history) waiting.delete(key);
  } finally {
    history.sent = undefined;
  }
}

export const hasHistoryToHandOver = (key: string): boolean => waiting.has(key);

/** Hands a file's history over shortly, or as soon as it is needed. It displaces no live one. */
export function restoreHistory(key: string, transcript: Waiting['transcript']): void {
  waiting.set(key, { transcript });
  setTimeout(() => handOverHistory(key).catch(() => {}), HAND_OVER_DELAY);
}

export async function readHistory(key: string): Promise<Message[] | null> {
  await handOverHistory(key);
  return (await platform().agent.transcript(key)) as Message[] | null;
}

/** Rejects while a turn of the conversation runs. */
export const replaceHistory = async (key: string, transcript: Message[]): Promise<void> =>
  platform().agent.load(key, await encodeList(transcript), true);

export const forgetHistory = (key: string): void => void waiting.delete(key);
