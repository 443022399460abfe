import { isPageNonce, jx2Header, kdOf, macOf, pingMsg, reqMsg, wsMsg } from '@lumivane/core/remote';

export const HANDSHAKE_TIMEOUT_MS = 10_000;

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
  await new Promise((resolve) => setTimeout(resolve, 1000));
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
  if (pairing) return signedLogin(JSON.parse(pairing) as Pairing);
  const token = read(TOKEN_KEY);
  return token ? tokenLogin(token) : null;
}

const send = (path: string, method: string, headers: Record<string, string> = {}): Promise<Response> =>
  fetch(path, { method, headers, cache: 'no-store', signal: AbortSignal.timeout(HANDSHAKE_TIMEOUT_MS) });

async function ticketOf(answer: Response): Promise<string> {
  if (!answer.ok) throw new Error(`ticket ${answer.status}`);
  const { ticket } = (await answer.json()) as { ticket?: string };
  if (!ticket) throw new Error('no ticket');
  return ticket;
}

/** With the long-lived token that the phone app handed over. */
export function tokenLogin(token: string): PageLogin {
  const headers = { authorization: `Bearer ${token}` };
  return {
    authStatus: () =>
      send('/check', 'GET', headers).then(
        ({ status }) => status,
        () => 0,
      ),
    getTicket: async () => ({ ticket: await ticketOf(await send('/ticket', 'POST', headers)) }),
  };
}

const randomText = (bytes: number): string =>
  btoa(String.fromCharCode(...crypto.getRandomValues(new Uint8Array(bytes))))
    .replaceAll('+', '-')
    .replaceAll('/', '_')
    .replaceAll('=', '');

/** With signatures, so that nothing that passes over an open network opens anything later. */
export function signedLogin({ d, rv, hostId }: Pairing): PageLogin {
  const key = kdOf(rv);

  /** The computer's clock, from a computer that proves to be the paired one: at the same address another may answer. */
  async function hostTime(): Promise<number> {
    const n = randomText(16);
    if (!isPageNonce(n)) throw new Error('nonce');
    const answer = await send(`/ping?d=${d}&n=${n}`, 'GET');
    const { t, proof, hostId: host } = (await answer.json()) as { t: number; proof: string; hostId: string };
    if (host !== hostId || proof !== macOf(key, pingMsg(n, hostId, d, t))) throw new Error('another computer');
    return t;
  }

  async function ask(target: string, method: string): Promise<Response> {
    const t = await hostTime();
    const n = randomText(8);
    const s = macOf(key, reqMsg({ method, target, t, n, d, hostId }));
    return send(target, method, { authorization: jx2Header({ d, t, n, s }) });
  }

  return {
    authStatus: () =>
      ask('/check', 'GET').then(
        ({ status }) => status,
        () => 0,
      ),
    async getTicket(cid) {
      const ticket = await ticketOf(await ask('/ticket', 'POST'));
      return { ticket, s: macOf(key, wsMsg(ticket, cid, d, hostId)) };
    },
  };
}
