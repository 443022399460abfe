import type { BotReply } from './bots.ts';
import type { Rights } from './rights.ts';

/** How the line to another computer's bots stands. */
export interface LinkState {
  online: boolean;
  connecting: boolean;
  /** The other computer has removed this one. */
  revoked: boolean;
  error: string | null;
  /** Rises whenever everything has to be read anew. */
  reset: number;
}

/** Another computer whose bots this one shows. */
export interface LinkInfo {
  id: string;
  name: string;
  state: LinkState;
}

/** The bots of other computers, each reached over its link. */
export interface BotLinkRequests {
  'botc:list': () => LinkInfo[];
  /** Where the computer with this host id can be reached, as the library says. */
  'botc:addrs': (host: string) => string[];
  /** Rejects with a code, a colon, a blank and the reason. */
  'botc:pair': (request: { addr: string | string[]; code: string }) => LinkInfo;
  'botc:forget': (link: string) => void;
  /** Tries again at once to reach those that are offline. */
  'botc:wake': () => void;
  'botc:rpc': (call: { link: string; method: string; params?: unknown }) => BotReply;
  /** What a person typed for a bot's password field; it leaves this computer sealed. */
  'botc:secret': (secret: { link: string; b: string; cardId: string; value: string; submit?: boolean }) => BotReply;
  'botc:input': (input: { link: string; b: string; e: unknown }) => void;
  'botc:frame-ack': (frame: { link: string; b: string; n: number }) => void;
}

export interface BotLinkEvents {
  'botc:changed': [];
  'botc:event': [message: { link: string; ev: unknown }];
  'botc:state': [message: { link: string; state: LinkState }];
  'botc:frame': [message: { link: string; f: { botId: string; n: number } }, jpeg: Uint8Array];
}

export const rights: Rights<BotLinkRequests> = {
  'botc:list': 'never',
  'botc:addrs': 'operate',
  'botc:pair': 'never',
  'botc:forget': 'never',
  'botc:wake': 'never',
  'botc:rpc': 'never',
  'botc:secret': 'never',
  'botc:input': 'never',
  'botc:frame-ack': 'never',
};
