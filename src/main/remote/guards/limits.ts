import { randomBytes } from 'node:crypto';

// Small stores that keep strangers slow. All live in memory, and each has a cap, so that no flood can fill it.

type Now = () => number;

/** Adds an entry as the newest and drops the oldest above the cap. */
function keep<K, V>(map: Map<K, V>, key: K, value: V, cap: number): void {
  map.delete(key);
  map.set(key, value);
  for (const oldest of map.keys()) {
    if (map.size <= cap) return;
    map.delete(oldest);
  }
}

export interface TicketMeta {
  /** Where it was asked for. */
  ip?: string;
  /** Whether the asking request was signed: the connection must then be signed too. */
  v2?: boolean;
}

const TICKET_MS = 30_000;
const OPEN_TICKETS = 2000;

/** Tickets that open one connection each, so that no lasting login stands in an address. */
export function createTickets(now: Now = Date.now) {
  const held = new Map<string, { device: string; meta: TicketMeta; until: number }>();
  const redeemFull = (ticket: string | null | undefined) => {
    const found = ticket ? held.get(ticket) : undefined;
    if (!ticket || !found) return null;
    held.delete(ticket);
    return found.until > now() ? { device: found.device, meta: found.meta } : null;
  };
  return {
    issue(device: string, meta: TicketMeta = {}) {
      for (const [ticket, { until }] of held) if (until <= now()) held.delete(ticket);
      const ticket = randomBytes(24).toString('base64url');
      keep(held, ticket, { device, meta, until: now() + TICKET_MS }, OPEN_TICKETS);
      return { ticket, ttl: TICKET_MS };
    },
    /** Spends the ticket, also one that has expired. */
    redeemFull,
    redeem: (ticket: string | null | undefined) => redeemFull(ticket)?.device ?? null,
    revoke(device: string) {
      for (const [ticket, entry] of held) if (entry.device === device) held.delete(ticket);
    },
    size: () => held.size,
  };
}

export interface LimiterOptions {
  max: number;
  windowMs: number;
  keys?: number;
  now?: Now;
}

/** At most `max` hits of a key within any stretch of `windowMs`. */
export function createLimiter({ max, windowMs, keys = 5000, now = Date.now }: LimiterOptions) {
  const hits = new Map<string, number[]>();
  const recent = (key: string) => (hits.get(key) ?? []).filter((time) => now() - time < windowMs);
  return {
    /** False when it is one too many; such a hit does not count, or a refused caller would never get out. */
    hit(key: string): boolean {
      const times = recent(key);
      if (times.length >= max) {
        hits.set(key, times);
        return false;
      }
      keep(hits, key, [...times, now()], keys);
      return true;
    },
    peek: (key: string): boolean => recent(key).length < max,
    size: () => hits.size,
  };
}

export interface BackoffOptions {
  windowMs?: number;
  baseMs?: number;
  capMs?: number;
  keys?: number;
  /** Failures that cost no wait. */
  free?: number;
  now?: Now;
}

/** Waits that double with every failure of a key, and end with a success. */
export function createBackoff(options: BackoffOptions = {}) {
  const { windowMs = 600_000, baseMs = 250, capMs = 30_000, keys = 5000, free = 0, now = Date.now } = options;
  const failed = new Map<string, { count: number; last: number }>();
  const live = (key: string) => {
    const record = failed.get(key);
    if (record && now() - record.last > windowMs) failed.delete(key);
    return failed.get(key);
  };
  return {
    /** Milliseconds to wait; 0 when the caller may go on. */
    wait(key: string): number {
      const record = live(key);
      if (!record || record.count <= free) return 0;
      return Math.max(0, record.last + Math.min(baseMs * 2 ** (record.count - free), capMs) - now());
    },
    fail: (key: string): void =>
      keep(failed, key, { count: Math.min(30, (live(key)?.count ?? 0) + 1), last: now() }, keys),
    ok: (key: string): void => void failed.delete(key),
    failures: (key: string): number => live(key)?.count ?? 0,
    size: () => failed.size,
  };
}

export const retryAfterSec = (ms: number): number => Math.max(1, Math.ceil(ms / 1000));

/** Longer than a signature's time may differ, on either side. */
const REPLAY_MS = 70_000;

/** Which signed requests were answered already. Ask only after the signature was found right. */
export function createReplayCache({ perDevice = 2000, now = Date.now }: { perDevice?: number; now?: Now } = {}) {
  const devices = new Map<string, Map<string, number>>();
  return {
    has: (device: string, nonce: string): boolean => devices.get(device)?.has(nonce) ?? false,
    /** False when the device has used this nonce before. */
    add(device: string, nonce: string, time: number): boolean {
      const nonces = devices.get(device) ?? new Map<string, number>();
      devices.set(device, nonces);
      for (const [old, until] of nonces) if (until <= now()) nonces.delete(old);
      if (nonces.has(nonce)) return false;
      keep(nonces, nonce, Math.max(time, now()) + REPLAY_MS, perDevice);
      return true;
    },
    size: (device: string): number => devices.get(device)?.size ?? 0,
  };
}

const DAY = 86_400_000;
/** A device that was not used for so long has to pair again. */
export const TOKEN_IDLE_MS = 30 * DAY;
/** How long an expired device stays in the list, and the trace of a removed one. */
export const EXPIRED_PURGE_MS = 90 * DAY;

/** A last use in the future means that the clock was set back, and counts as just now. */
export const idleExpired = (lastSeen: number, now: number): boolean => now - lastSeen > TOKEN_IDLE_MS;

/** What becomes of a page whose phone has been away for a while. */
export const graceStep = (away: number, now: number, keepIt: boolean, longest: number): 'wait' | 'close' =>
  keepIt && now - away < longest ? 'wait' : 'close';

/** A piece of what a bot is writing, as it comes: its stored line follows. */
export interface BotWords {
  t: 'delta';
  seq: 0;
  chatId: string;
  text: string;
  drop?: number;
}

/** Those in an event that nobody needs to get later, since it holds nothing else. */
export function botWords(channel: string, [event]: readonly unknown[]): BotWords | undefined {
  if (channel !== 'bot:event' || typeof event !== 'object' || !event) return undefined;
  const { t, seq } = event as Partial<BotWords>;
  return t === 'delta' && seq === 0 ? (event as BotWords) : undefined;
}

/** Whether an event only adds words to an answer, so that several may travel as one. */
export function mergeableDelta(channel: string, args: readonly unknown[]): boolean {
  const [chat, event] = args;
  if (channel !== 'agent:event' || typeof chat !== 'string' || typeof event !== 'object' || !event) return false;
  // A numbered event must arrive as it is: a page that was away asks for what follows its last number.
  return (
    'type' in event && event.type === 'delta' && 'text' in event && typeof event.text === 'string' && !('seq' in event)
  );
}
