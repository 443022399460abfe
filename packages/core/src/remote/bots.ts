import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { InputEvent } from '../bots/index.ts';
import { parseJson } from '../formats/index.ts';
import { sha256Hex } from './login.ts';
import { openText, sealText } from './sealing.ts';

/** The relay's topic on which a phone hears that a bot waits for its owner. */
export const pushTopic = (rv: string): string => `jxp${sha256Hex(`lumivane push topic v1${rv}`).slice(0, 32)}`;

/** What a person types for a bot on another computer, as it travels there: the line between them may be open to read. */
export interface BotSealing {
  /** `session` names the connection, and `n` grows with each message: so what was recorded can't be typed again. */
  sealInput(session: string, n: number, botId: string, events: readonly InputEvent[]): string;
  /** The events as they were sent, unchecked; undefined when they were not sealed for this place. */
  openInput(session: string, n: number, botId: string, sealed: string): unknown;
  sealSecret(botId: string, cardId: string, value: string): string;
  openSecret(botId: string, cardId: string, sealed: string): string | null;
}

/** Both ends make the keys from the device's pairing key. */
export function botSealing(rv: string): BotSealing {
  const keyFor = (use: string) => hmac(sha256, utf8ToBytes(rv), utf8ToBytes(`lumivane bot ${use} v1`));
  const inputKey = keyFor('input');
  const secretKey = keyFor('secret');
  const opened = (key: Uint8Array, sealed: string, context: unknown[]): string | null => {
    try {
      return openText(key, sealed, JSON.stringify(context));
    } catch {
      return null;
    }
  };
  return {
    sealInput: (session, n, botId, events) =>
      sealText(inputKey, JSON.stringify(events), JSON.stringify([session, n, botId])),
    openInput: (session, n, botId, sealed) => parseJson(opened(inputKey, sealed, [session, n, botId]) ?? ''),
    sealSecret: (botId, cardId, value) => sealText(secretKey, value, JSON.stringify([botId, cardId])),
    openSecret: (botId, cardId, sealed) => opened(secretKey, sealed, [botId, cardId]),
  };
}
