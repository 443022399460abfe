import { createHostClient, type HostAddr } from '@lumivane/core/remote';
import { wait } from './wait.ts';

export const HANDSHAKE_TIMEOUT_MS = 10_000;
/** Whoever reads it sees for himself when nothing comes any more. */
const LONGEST_DOWNLOAD_MS = 3_600_000;

export interface Ticket {
  ticket: string;
  /** Signature over the ticket, where the computer asks for one. */
  s?: string | undefined;
}

/** How this page proves itself to the computer. */
export interface PageLogin {
  /** 200 when the computer accepts this device, 401 when it no longer does, 0 when it can't be reached. */
  authStatus(): Promise<number>;
  getTicket(cid: string): Promise<Ticket>;
  /** Fetches beside the page's line; null when the computer can't be reached. Absent where the app signs. */
  get?(path: string): Promise<Response | null>;
  /** Sends a request beside the page's line; null when the computer can't be reached. Absent where the app signs. */
  post?(path: string, body: object): Promise<{ status: number; body: unknown } | null>;
}

/** What a pairing left behind: the key that this device and the computer share. */
export interface Pairing {
  d: string;
  rv: string;
  hostId: string;
}

/** Asked twice, since the computer also refuses what it takes for a request from before its start. */
export async function isRefused(login: PageLogin): Promise<boolean> {
  if ((await login.authStatus()) !== 401) return false;
  await wait(1000);
  return (await login.authStatus()) === 401;
}

const PAIRING_KEY = 'kq:remote-pairing';
const TOKEN_KEY = 'kq:remote-token';

/** For a browser that keeps nothing: such a page stays paired until it is closed. */
const memory = new Map<string, string>();

function read(key: string): string | null {
  try {
    return localStorage.getItem(key) ?? memory.get(key) ?? null;
  } catch {
    return memory.get(key) ?? null;
  }
}

function keep(key: string, value: string): void {
  memory.set(key, value);
  try {
    localStorage.setItem(key, value);
  } catch {}
}

export const keepPairing = (pairing: Pairing): void => keep(PAIRING_KEY, JSON.stringify(pairing));
export const keepToken = (token: string): void => keep(TOKEN_KEY, token);

export function forgetLogin(): void {
  // The chats that the phone has copied go with the right to read them.
  indexedDB.deleteDatabase('lumivane-phone');
  for (const key of [PAIRING_KEY, TOKEN_KEY]) {
    memory.delete(key);
    try {
      localStorage.removeItem(key);
    } catch {}
  }
}

/** The stored login of this browser; null before it was paired. */
export function storedLogin(): PageLogin | null {
  const pairing = read(PAIRING_KEY);
  if (pairing) return recordLogin(JSON.parse(pairing) as Pairing);
  const token = read(TOKEN_KEY);
  return token ? recordLogin({ token }) : null;
}

const client = createHostClient<Response>({
  send: (url, request, timeout) => fetch(url, { ...request, cache: 'no-store', signal: AbortSignal.timeout(timeout) }),
  now: Date.now,
  randomBytes: (count) => crypto.getRandomValues(new Uint8Array(count)),
});

/** The computer has served this page, so its address is the page's own. */
const HERE = '';

/** With signatures where the browser was paired here, or with the long-lived token that the phone app handed over. */
function recordLogin(record: HostAddr): PageLogin {
  return {
    async authStatus() {
      const result = await client.hostRequest(HERE, record, '/check', HANDSHAKE_TIMEOUT_MS);
      return 'res' in result ? result.res.status : 0;
    },
    async getTicket(cid) {
      const result = await client.requestTicket(HERE, record, cid, HANDSHAKE_TIMEOUT_MS);
      if ('error' in result) throw new Error(`ticket ${result.error}`);
      return { ticket: result.ticket, s: result.s ?? undefined };
    },
    async get(path) {
      const result = await client.hostRequest(HERE, record, path, LONGEST_DOWNLOAD_MS);
      return 'refused' in result ? null : result.res;
    },
    async post(path, body) {
      const headers = { 'content-type': 'application/json' };
      const request = { method: 'POST', headers, body: JSON.stringify(body) };
      const result = await client.hostRequest(HERE, record, path, HANDSHAKE_TIMEOUT_MS, request);
      if ('refused' in result) return null;
      return { status: result.res.status, body: await result.res.json().catch(() => null) };
    },
  };
}
