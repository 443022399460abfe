// How pages follow hub conversations, and how the user is reminded of them.
import type { KvEvent } from './corvash-events.ts';
import type { Rights } from './rights.ts';

/** What a page has missed. Live events may overlap with it: drop those whose `seq` was applied already. */
export interface CatchUp {
  /** Without `tool_out`, so their numbers may have gaps. */
  events: KvEvent[];
  /** The highest `seq` so far. */
  last: number;
  /** The gap can't be filled: drop the live state and go on from `last`. */
  reset: boolean;
  /** What runs in the background as of `last`. */
  bg?: { id: string; text: string }[];
}

/** How a chat's last turn ended. */
export interface RunEnd {
  /** Counts the ends of all chats since `boot`; a read mark is such a number. */
  n: number;
  failed: boolean;
  /** It failed on the usage limit. */
  quota?: true;
  resetsAt?: number;
}

export interface RunFacts {
  run: boolean;
  /** Open approval and choice cards. */
  appr: number;
  /** Open question cards of the shell's. */
  ask: number;
  end?: RunEnd;
}

export interface StatusMap {
  /** New with every start of the application. */
  boot: string;
  /** Only chats that run, wait or have ended a turn. */
  chats: Record<string, RunFacts>;
}

/** `public` is the public ntfy service, `custom` the user's own server. */
export type PushMode = 'off' | 'public' | 'custom';

export interface PushInfo {
  mode: PushMode;
  server?: string;
  /** What a phone subscribes with; null for a window of the computer. */
  link: string | null;
}

export interface CorvashHostRequests {
  /** From now on the page gets the chat's events and cards. Without `lastSeq` it is told of none that it missed. */
  'corvash:subscribe': (sid: string, lastSeq?: number) => CatchUp;
  /** Makes the window the owner of a chat whose own has closed. Null, and nothing changes, while another one owns it. */
  'corvash:takeOver': (sid: string, lastSeq?: number) => CatchUp | null;
  'corvash:unsubscribe': (sid: string) => void;
  'corvash:catchUp': (sid: string, lastSeq: number) => CatchUp;
  'corvash:status': () => StatusMap;
  'corvash:pushGet': () => PushInfo;
  /** Nothing changes when `custom` comes without a valid server: https, or http on a private network. */
  'corvash:pushSet': (mode: PushMode, server?: string) => { ok: boolean; mode: PushMode; server?: string };
  /** Newest first. */
  'corvash:mcpCalls': () => { tool: string; at: number }[];
  /** A picture or a page that an event named; null when it may not or cannot be read. */
  'corvash:media': (path: string) => Uint8Array | null;
  'corvash:mediaInfo': (path: string) => { size: number; mtime: number } | null;
}

export const rights: Rights<CorvashHostRequests> = {
  'corvash:subscribe': 'view',
  'corvash:takeOver': 'never',
  'corvash:unsubscribe': 'view',
  'corvash:catchUp': 'view',
  'corvash:status': 'view',
  'corvash:pushGet': 'view',
  'corvash:pushSet': 'never',
  'corvash:mcpCalls': 'never',
  'corvash:media': 'view',
  'corvash:mediaInfo': 'view',
};
