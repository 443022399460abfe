import { isRecord, parseJson, textOf } from '../formats/index.ts';
import { base64urlOf } from './base64url.ts';
import { type ClientPorts, createHostClient, type HostResponse } from './client.ts';
import { botMsg, type Jx2, kdOf, macOf } from './login.ts';
import { pairByCode, type Refusal } from './pairing.ts';
import { type Announcement, openAnnouncement, rendezvousTopic } from './rendezvous.ts';

// How one computer pairs with another, and finds it again when it has moved to another network.

/** The port of a computer that nobody has told to use another one. */
export const DEFAULT_PORT = 47615;

const PAIR_MS = 12_000;
const RELAY_MS = 8000;
const LAN_MS = 3000;
const TAILNET_MS = 5000;
const PUBLIC_MS = 8000;
/** A computer that stays away is looked for twice a minute; the relay is asked less often. */
const RELAY_PAUSE_MS = 120_000;
/** Of the addresses that were announced, so many of the newest are tried. */
const NEWEST = 3;

/** A pairing as the paired device keeps it. Addresses are web addresses without a path. */
export interface HostLink {
  /** The pairing key; both sides sign with a key made from it. */
  rv: string;
  /** This device's id at the host. */
  d: string;
  hostId: string;
  /** The push relay on which the host announces where it is. */
  rendezvous: string;
  lan: string[];
  ts: string | null;
  pub: string | null;
  /** Where it answered last. */
  last: string;
}

export interface PairedHost extends HostLink {
  /** The host's own name. */
  name: string;
}

export type FoundHost = { url: string; next: HostLink } | { revoked: true; expired?: true } | null;

export interface FinderResponse extends HostResponse {
  text(): Promise<string>;
}

type Check = 'ok' | 'down' | 'expired' | 'revoked';
/** A device as the computer lists it; one without a kind is a phone. */
type Me = { name: string; kind?: string };
type Addresses = Pick<HostLink, 'lan' | 'ts' | 'pub'>;

/** How far away an address of the computer is. */
export function distanceOf(base: string, { ts, pub }: Pick<HostLink, 'ts' | 'pub'>): 'lan' | 'ts' | 'pub' {
  if (base === ts) return 'ts';
  return base !== pub && base.startsWith('http:') ? 'lan' : 'pub';
}

const TYPED = /^(?:(https?):\/\/)?([\w.-]+|\[[\da-f:.]+\])(:\d{1,5})?\/*$/i;

/** A web address without a path from what a person typed, or null. */
export function baseOf(typed: string): string | null {
  const [, scheme, host, port] = TYPED.exec(typed.trim()) ?? [];
  if (!host) return null;
  return `${scheme?.toLowerCase() ?? 'http'}://${host}${port ?? (scheme ? '' : `:${DEFAULT_PORT}`)}`;
}

const addressOf = (value: unknown): string | null => (/^https?:\/\//i.test(textOf(value)) ? textOf(value) : null);
const addressesOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.flatMap((one) => addressOf(one) ?? []) : [];

const isRefusal = (answer: object): answer is Refusal => 'refused' in answer;

/** The first that resolves to something; undefined when none does. */
async function firstOf<Value>(tries: Promise<Value | undefined>[]): Promise<Value | undefined> {
  const successes = tries.map(async (one) => (await one) ?? Promise.reject(new Error('no')));
  return Promise.any(successes).catch(() => undefined);
}

export function createHostFinder<R extends FinderResponse>(ports: ClientPorts<R>) {
  const { send, now, randomBytes } = ports;
  const client = createHostClient(ports);

  /** What the computer at an address says to this pairing; a stranger there counts as an imposter. */
  async function checkAddress(base: string, link: HostLink, timeout: number): Promise<Check | 'imposter'> {
    const answer = await client.hostRequest(base, link, '/check', timeout);
    if ('refused' in answer) return answer.refused;
    const { ok, status } = answer.res;
    if (ok) return 'ok';
    if (status !== 401) return 'down';
    const body = await answer.res.json().catch(() => null);
    return isRecord(body) && body.error === 'expired' ? 'expired' : 'revoked';
  }

  async function checkHost(base: string, link: HostLink, timeout: number): Promise<Check> {
    const check = await checkAddress(base, link, timeout);
    return check === 'imposter' ? 'down' : check;
  }

  /** Asks at one address for a pairing. Null when nothing there can be understood. */
  async function askToPair(base: string, code: string, me: Me, timeout: number): Promise<PairedHost | Refusal | null> {
    const given = await pairByCode(
      async (body) => {
        const headers = { 'content-type': 'application/json' };
        const request = { method: 'POST', headers, body: JSON.stringify(body) };
        const answer = await send(`${base}/pair`, request, timeout).catch(() => null);
        const said = await answer?.json().catch(() => null);
        return answer && { status: answer.status, ok: answer.ok, said: isRecord(said) ? said : {} };
      },
      code,
      me,
    );
    if (!given || isRefusal(given)) return given;
    const paired: PairedHost = {
      name: textOf(given.host).replace(/\.local$/, ''),
      rv: textOf(given.rv),
      d: textOf(given.device),
      hostId: textOf(given.hostId),
      rendezvous: addressOf(given.rendezvous) ?? '',
      lan: addressesOf(given.lan),
      ts: addressOf(given.ts),
      pub: addressOf(given.pub),
      last: base,
    };
    return paired.rv && paired.d && paired.hostId ? paired : { status: 200, refused: '' };
  }

  /** Tries the near addresses together, then those over the internet in turn. */
  async function tryAddresses(link: HostLink, { lan, ts, pub }: Addresses): Promise<Check | { url: string }> {
    const said = new Set<Check>();
    const near = lan.map(async (url) => {
      const check = await checkHost(url, link, LAN_MS);
      said.add(check);
      return check === 'ok' ? url : undefined;
    });
    const found = await firstOf(near);
    if (found) return { url: found };
    for (const [url, timeout] of [
      [ts, TAILNET_MS],
      [pub, PUBLIC_MS],
    ] as const) {
      const check = url ? await checkHost(url, link, timeout) : 'down';
      if (url && check === 'ok') return { url };
      if (check !== 'down') return check;
    }
    return (['expired', 'revoked'] as const).find((check) => said.has(check)) ?? 'down';
  }

  const asked = new Map<string, { at: number; sets: Announcement[] }>();

  /** What the host has announced, the newest first. */
  async function announced(link: HostLink): Promise<Announcement[]> {
    const known = asked.get(link.rv);
    if (known && Math.abs(now() - known.at) < RELAY_PAUSE_MS) return known.sets;
    const sets = await askRelay(link);
    asked.set(link.rv, { at: now(), sets });
    return sets;
  }

  async function askRelay({ rv, rendezvous }: HostLink): Promise<Announcement[]> {
    try {
      const answer = await send(`${rendezvous}/${rendezvousTopic(rv)}/json?poll=1&since=24h`, {}, RELAY_MS);
      const lines = answer.ok ? (await answer.text()).split('\n') : [];
      const found = lines.flatMap((line) => {
        const event = parseJson(line);
        return (isRecord(event) && event.event === 'message' && openAnnouncement(rv, textOf(event.message))) || [];
      });
      const byContent = new Map(
        found.sort((a, b) => a.at - b.at).map((set) => [JSON.stringify([set.u, set.l, set.t]), set]),
      );
      return [...byContent.values()].sort((a, b) => b.at - a.at).slice(0, NEWEST);
    } catch {
      return [];
    }
  }

  /** Every address near by, the one that answered last among them. */
  const nearAddresses = (link: HostLink) => [
    ...new Set([...(distanceOf(link.last, link) === 'lan' ? [link.last] : []), ...link.lan]),
  ];

  return {
    /** An address of the host that is nearer than the one in use, or null. */
    async findCloserAddress(link: HostLink, current: string): Promise<string | null> {
      const distance = link.lan.includes(current) ? 'lan' : distanceOf(current, link);
      if (distance === 'lan') return null;
      const answers = async (url: string, timeout: number) =>
        (await checkHost(url, link, timeout)) === 'ok' ? url : undefined;
      const near = await firstOf(nearAddresses(link).map((url) => answers(url, LAN_MS)));
      if (near) return near;
      return (distance === 'pub' && link.ts && (await answers(link.ts, TAILNET_MS))) || null;
    },

    /** Where a paired host answers now, with the pairing brought up to date. */
    async resolveHost(link: HostLink): Promise<FoundHost> {
      const known = await tryAddresses(link, { lan: nearAddresses(link), ts: link.ts, pub: link.pub });
      if (typeof known === 'object') return { url: known.url, next: { ...link, last: known.url } };
      const sets = await announced(link);
      const outcomes = await Promise.all(
        sets.map(async ({ u, l, t }) => {
          const next = { ...link, lan: l.length ? l : link.lan, pub: u ?? link.pub, ts: t ?? link.ts };
          const outcome = await tryAddresses(link, next);
          return typeof outcome === 'object' ? { url: outcome.url, next: { ...next, last: outcome.url } } : outcome;
        }),
      );
      const found = outcomes.find((outcome) => typeof outcome === 'object');
      if (found) return found;
      const refusals = sets.length ? outcomes : [known];
      if (refusals.includes('expired')) return { revoked: true, expired: true };
      return refusals.includes('revoked') ? { revoked: true } : null;
    },

    askToPair,
    checkAddress,
    hostRequest: client.hostRequest,
    requestTicket: client.requestTicket,

    /** Pairs with the computer that shows this code. Rejects with a code, a colon, a blank and the reason. */
    async pairHost(typed: string | readonly string[], code: string, me: { name: string; kind: string }) {
      const bases = [typed].flat().flatMap((one) => baseOf(one) ?? []);
      if (bases.length === 0) throw new Error('invalid: address');
      const answers = async (base: string) => {
        const ping = await send(`${base}/ping`, {}, LAN_MS).catch(() => undefined);
        const said = ping?.ok ? await ping.json().catch(() => null) : null;
        return isRecord(said) && said.app === 'lumivane' ? base : undefined;
      };
      const base = await firstOf(bases.map(answers));
      if (!base) throw new Error('offline: unreachable');
      const answer = await askToPair(base, code, me, PAIR_MS);
      if (!answer) throw new Error('offline: unreachable');
      if ('refused' in answer) throw new Error(`invalid: ${answer.refused || answer.status}`);
      return answer;
    },

    /** The signature that opens a connection to the bots of a host, once it has proved itself. */
    async botLogin(base: string, { rv, d, hostId }: HostLink): Promise<{ auth2: Jx2 }> {
      const probe = await client.probeHost(base, { rv, d, hostId }, LAN_MS);
      if (!probe.ok) throw new Error(`offline: ${probe.why}`);
      const t = now() + probe.offset;
      const n = base64urlOf(randomBytes(16));
      return { auth2: { d, t, n, s: macOf(kdOf(rv), botMsg(t, n, d, hostId)) } };
    },
  };
}
