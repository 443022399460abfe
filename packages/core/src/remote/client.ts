import { isRecord } from '../formats/index.ts';
import { base64urlOf } from './base64url.ts';
import { BODY_SHA_HEADER, jx2Header, kdOf, macOf, pingMsg, reqMsg, sha256Hex, wsMsg } from './login.ts';

// How a paired device speaks to its computer: it first makes sure that it is this computer, then signs each request.

/** What a device keeps of its pairing. One from before requests were signed has only the token. */
export interface HostAddr {
  token?: string;
  rv?: string;
  d?: string;
  hostId?: string;
}

/** As much of a response as is needed here. */
export interface HostResponse {
  status: number;
  ok: boolean;
  json(): Promise<unknown>;
  clone(): HostResponse;
}

export interface HostRequest {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
}

export interface ClientPorts<R extends HostResponse> {
  /** Sends without any cache, and rejects when the time is up. */
  send(url: string, request: HostRequest, timeout: number): Promise<R>;
  now(): number;
  randomBytes(count: number): Uint8Array;
}

export type ProbeResult = { ok: true; hostId: string; offset: number } | { ok: false; why: 'down' | 'imposter' };
export type RequestResult<R> = { res: R } | { refused: 'down' | 'imposter' };
export type TicketResult =
  | { ticket: string; s: string | null }
  | { error: 'down' | 'imposter' | 'limited' | 'expired' | 'v1-locked' | 'revoked' };

/** How long a computer that has proved itself is taken for the same. */
const PROBE_MS = 60_000;
/** A slower answer says too little about the computer's clock. */
const SLOWEST_CLOCK_MS = 5000;

const bodyOf = async (response: HostResponse): Promise<Record<string, unknown>> => {
  const body = await response.json().catch(() => null);
  return isRecord(body) ? body : {};
};

export function createHostClient<R extends HostResponse>({ send, now, randomBytes }: ClientPorts<R>) {
  const probed = new Map<string, number>();
  /** What to add to this device's clock to get the host's, by address. */
  const offsets = new Map<string, number>();

  /** Whether the paired computer answers at an address, and not something else. */
  async function probeHost(
    base: string,
    { rv, d, hostId }: Required<Pick<HostAddr, 'rv' | 'd' | 'hostId'>>,
    timeout: number,
  ): Promise<ProbeResult> {
    const key = `${base}|${d}|${hostId}`;
    const proved = () => ({ ok: true, hostId, offset: offsets.get(base) ?? 0 }) as const;
    if ((probed.get(key) ?? 0) > now()) return proved();
    const n = base64urlOf(randomBytes(16));
    const sent = now();
    const answer = await send(`${base}/ping?d=${d}&n=${n}`, {}, timeout).catch(() => null);
    const said = answer?.ok ? await answer.json().catch(() => null) : null;
    if (!isRecord(said)) return { ok: false, why: 'down' };
    const { proof, t } = said;
    const isProof =
      typeof t === 'number' && said.hostId === hostId && proof === macOf(kdOf(rv), pingMsg(n, hostId, d, t));
    if (!isProof) return { ok: false, why: 'imposter' };
    const received = now();
    if (received - sent <= SLOWEST_CLOCK_MS) offsets.set(base, Math.round(t - (sent + received) / 2));
    probed.set(key, received + PROBE_MS);
    return proved();
  }

  /** One request as this device. What it carries is of no use to whoever else reads it. */
  async function hostRequest(
    base: string,
    record: HostAddr,
    path: string,
    timeout: number,
    request: HostRequest = {},
  ): Promise<RequestResult<R>> {
    const { rv, d, hostId, token = '' } = record;
    const { method = 'GET', headers, body } = request;
    const deliver = (authorization: string, more = {}) =>
      send(
        base + path,
        { method, headers: { ...headers, ...more, authorization }, ...(body !== undefined && { body }) },
        timeout,
      );
    try {
      if (!rv || !d || !hostId) return { res: await deliver(`Bearer ${token}`) };
      const probe = await probeHost(base, { rv, d, hostId }, timeout);
      if (!probe.ok) return { refused: probe.why };
      const bodySha = body === undefined ? undefined : sha256Hex(body);
      const signed = () => {
        const t = now() + (offsets.get(base) ?? 0);
        const n = base64urlOf(randomBytes(16));
        const s = macOf(kdOf(rv), reqMsg({ method, target: path, t, n, d, hostId, bodySha }));
        return deliver(jx2Header({ d, t, n, s }), bodySha && { [BODY_SHA_HEADER]: bodySha });
      };
      const first = await signed();
      if (first.status !== 401) return { res: first };
      const { error, t } = await bodyOf(first.clone());
      if (error !== 'skew' || typeof t !== 'number') return { res: first };
      offsets.set(base, t - now());
      return { res: await signed() };
    } catch {
      return { refused: 'down' };
    }
  }

  /** What opens one connection for a page. */
  async function requestTicket(base: string, record: HostAddr, page: string, timeout: number): Promise<TicketResult> {
    const result = await hostRequest(base, record, '/ticket', timeout, { method: 'POST' });
    if ('refused' in result) return { error: result.refused };
    const { status, ok } = result.res;
    const { ticket, error } = await bodyOf(result.res);
    if (status === 429) return { error: 'limited' };
    if (status === 401) return { error: error === 'expired' || error === 'v1-locked' ? error : 'revoked' };
    if (!ok || typeof ticket !== 'string') return { error: 'down' };
    const { rv, d, hostId } = record;
    return { ticket, s: rv && d && hostId ? macOf(kdOf(rv), wsMsg(ticket, page, d, hostId)) : null };
  }

  return { probeHost, hostRequest, requestTicket };
}

export type HostClient<R extends HostResponse> = ReturnType<typeof createHostClient<R>>;
