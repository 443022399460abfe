import { botMethodNeed } from '../device-rights/index.ts';
import type { ToolReply } from './agent.ts';
import type { Rights } from './rights.ts';

/** A request to the bots' host. Its parameters are the host's own business, which trusts nobody's. */
export interface BotCall {
  method: string;
  params?: unknown;
}

export type BotReply = { ok: true; result?: unknown } | { ok: false; error: { code: string; message: string } };

/** A library file that a call of a bot read. */
export interface LibraryItem {
  path: string;
  /** The kind of source that its content comes from. */
  source: string | null;
}

/**
 * The library window's answer. `items` is null when it can't say what the call read. In `known` stands what the
 * conversation has learned of cards, by their keys.
 */
export type LibraryReply = ToolReply & { items: LibraryItem[] | null; known?: Record<string, string> };

export interface BotHostRequests {
  'bot:rpc': (call: BotCall) => BotReply;
  /** Whether the user has taken over a session that this bot chat delegated; with `human` that is changed first. */
  'bot:vibe-owner': (owner: { botId: string; chatId: string }, session: string, human?: boolean) => boolean;
  /** The window has taken in a frame of a bot's screen, and all before it. */
  'bot:frame-ack': (frame: { b: string; n: number }) => void;
  /** What a person does on a screen that they have taken over. Its answer comes before anything has happened there. */
  'bot:input': (input: { b: string; e: unknown[] }) => void;
  /** The hidden library window listens. */
  'bot:app-tool:ready': () => void;
  'bot:app-tool:done': (call: number, reply: LibraryReply) => void;
}

export interface BotHostEvents {
  'bot:event': [event: unknown];
  /** `known` when the conversation called another window before: all that it had learned there. */
  'bot:app-tool': [
    call: number,
    tool: string,
    args: Record<string, unknown>,
    session: string,
    known: Record<string, string> | null,
  ];
  'bot:frame': [frame: { botId: string; n: number; at: number; w: number; h: number }, jpeg: Uint8Array];
  /** A notification was clicked. */
  'bot:open': [notice: { botId: string; chatId?: string }];
}

export const rights: Rights<BotHostRequests> = {
  'bot:rpc': ({ method }) => botMethodNeed(method),
  'bot:vibe-owner': 'never',
  // Phones keep every message for replay, which pictures would fill.
  'bot:frame-ack': 'never',
  'bot:input': 'never',
  'bot:app-tool:ready': 'operate',
  'bot:app-tool:done': 'operate',
};
