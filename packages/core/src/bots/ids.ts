import { GROUP_OWNER } from './constants.ts';

const BOT_ID = /^b_[\w-]{1,64}$/;

export const isBotId = (value: unknown): value is string => typeof value === 'string' && BOT_ID.test(value);

/** A bot that has files of its own, which the owner of the groups has not. */
export const isRealBot = (value: unknown): value is string => isBotId(value) && value !== GROUP_OWNER;

/** Under this key the tools know a bot's conversation. */
export const sessionKey = (botId: string, chatId: string): string => `bot:${botId}:${chatId}`;

/** Names a background command together with the run that started it. */
export const jobKey = (sid: string, runId: string): string => `${sid}#${runId}`;

export function jobKeyOf(key: string): { sid: string; runId?: string } {
  const [sid = '', runId] = key.split('#', 2);
  return { sid, ...(runId && { runId }) };
}
