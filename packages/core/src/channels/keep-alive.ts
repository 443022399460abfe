import type { Rights } from './rights.ts';

export interface KeepAliveRequests {
  /** Whether the system starts the application again after a crash, and switches that; null where it can't. */
  'bot:keepAlive': (on?: boolean) => boolean | null;
}

export const rights: Rights<KeepAliveRequests> = { 'bot:keepAlive': 'operate' };
