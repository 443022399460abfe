import type { Message } from '@lumivane/ai/messages';
import { encodeList, platform } from '../state/index.ts';

// The model's own history of a conversation lives in the main process, which reads it from the chat file.

export const readHistory = async (key: string): Promise<Message[] | null> =>
  (await platform().agent.transcript(key)) as Message[] | null;

/** Rejects while a turn of the conversation runs. */
export const replaceHistory = async (key: string, transcript: Message[]): Promise<void> =>
  platform().agent.load(key, await encodeList(transcript), true);
