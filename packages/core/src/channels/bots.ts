import { botMethodNeed } from '../remote/index.ts';
import type { Rights } from './rights.ts';

/** A request to the bots' host. Its parameters are the host's own business, which trusts nobody's. */
export interface BotCall {
  method: string;
  params?: unknown;
}

export type BotReply = { ok: true; result?: unknown } | { ok: false; error: { code: string; message: string } };

export interface BotHostRequests {
  'bot:rpc': (call: BotCall) => BotReply;
}

export interface BotHostEvents {
  'bot:event': [event: unknown];
  /** A notification was clicked. */
  'bot:open': [notice: { botId: string; chatId?: string }];
}

export const rights: Rights<BotHostRequests> = {
  'bot:rpc': ({ method }) => botMethodNeed(method),
};
