import { createHmac, randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { isRecord } from '@lumivane/core/formats';
import { isLang, type Lang, tx } from '@lumivane/core/i18n';
import {
  BODY_SHA_HEADER,
  botMsg,
  ctEqual,
  isDeviceId,
  type Jx2,
  kdOf,
  macOf,
  pageIdOf,
  parseJx2,
  reqMsg,
  sha256Hex,
  wsMsg,
} from '@lumivane/core/remote';
import {
  createBackoff,
  createLimiter,
  createReplayCache,
  createTickets,
  retryAfterSec,
  type TicketMeta,
} from '../guards/index.ts';
import type { Device, Devices, SettingsFile } from '../settings/index.ts';
import { headersOf, sendJson } from './requests.ts';

const SKEW_MS = 60_000;

export type Refusal =
  | { ok: false; why: 'limited'; wait: number }
  | { ok: false; why: 'skew'; t: number }
  | { ok: false; why?: 'expired' | 'revoked' | 'v1-locked' };
export type Login = { ok: true; device: Device; signed: boolean } | Refusal;

/** What a page says of itself as it connects. */
export interface PageAbout {
  cid: string;
  /** The number of the last frame that it holds together with all before. */
  last: number;
  /** Whether it fetches large bytes beside its line, and signs the requests for them. */
  apart: 'signed' | 'unsigned' | false;
  /** What it speaks; pages of earlier versions don't say. */
  lang?: Lang | undefined;
}

const APART: Record<string, PageAbout['apart']> = { signed: 'signed', apart: 'unsigned' };

/** What opens a page's socket, or the line with which it is refused. */
export type SocketLogin = { device: Device; page: PageAbout } | { refused: string };

export interface LoginPorts {
  settings: SettingsFile;
  devices: Devices;
  /** Who a request comes from. */
  ipOf(request: IncomingMessage): string;
  /** Whether it came through the tailnet or the tunnel, by its `Host`. */
  isForwarded(host: string | undefined): boolean;
  now(): number;
}

const isOn = (name: string) => process.env[name] === '1';

/** Finds out which paired device is behind a request. Strangers learn nothing but that they are refused. */
export function createLogin({ settings, devices, ipOf, isForwarded, now }: LoginPorts) {
  const startedAt = performance.now();
  /** When this process began, by the clock of now: the computer's may have been set since. */
  const since = () => Math.floor(now() - (performance.now() - startedAt));
  const decoySecret = randomBytes(32);
  const replays = createReplayCache({ now });
  const tickets = createTickets(now);
  // By source and never by device: a device's id travels in clear, so anybody could lock it out.
  const backoff = createBackoff({ free: 3, now });
  const badCredentials = createLimiter({ max: 40, windowMs: 60_000, now });
  const ticketsPerDevice = createLimiter({ max: 30, windowMs: 60_000, keys: 2000, now });
  const told = new Set<string>();

  /** A key for an id that no device has, so that it costs the same work as a real one. */
  const decoyOf = (id: string): Uint8Array => createHmac('sha256', decoySecret).update(id).digest();

  /** The key that a device or a removed one signs with; whatever else signs is compared with a key nobody has. */
  function keyOf(id: string) {
    const { devices: all, revoked, hostId } = settings.loadCfg();
    const device = all.find((each) => each.id === id);
    const tomb = device ? undefined : revoked.find((each) => each.id === id);
    if (device?.rv) return { key: kdOf(device.rv), device, hostId };
    if (tomb) return { key: new Uint8Array(Buffer.from(tomb.kd, 'base64url')), tomb, hostId };
    return { key: decoyOf(id), hostId };
  }

  function bad(source: string): Refusal {
    backoff.fail(source);
    return badCredentials.hit(source) ? { ok: false } : { ok: false, why: 'limited', wait: 1000 };
  }

  function accept(source: string, device: Device): void {
    backoff.ok(source);
    devices.renew(device.id);
  }

  function warnOnce(device: Device, text: string): void {
    if (told.has(device.id)) return;
    told.add(device.id);
    console.warn(text);
  }

  /** `messageFor` is what the device has signed for the host of this id. */
  function proved(source: string, { t, n, d, s }: Jx2, messageFor: (hostId: string) => string): Login {
    const { key, device, tomb, hostId } = keyOf(d);
    if (!ctEqual(macOf(key, messageFor(hostId)), s) || !(device ?? tomb)) return bad(source);
    if (Math.abs(now() - t) > SKEW_MS) return { ok: false, why: 'skew', t: now() };
    // What was signed before this start may have been answered by the process before it. A phone that only took the
    // clock for a little slower asks again; without a reason it would forget the pairing.
    if (t < since()) return { ok: false, why: 'skew', t: now() };
    if (replays.has(d, n)) return bad(source);
    if (!device) return { ok: false, why: 'revoked' };
    if (devices.isExpired(device)) return { ok: false, why: 'expired' };
    if (!replays.add(d, n, t)) return bad(source);
    accept(source, device);
    devices.markV2(d);
    return { ok: true, device, signed: true };
  }

  function signed(request: IncomingMessage, source: string, jx2: Jx2 | null): Login {
    if (!jx2) return bad(source);
    const { t, n, d } = jx2;
    const bodySha = headersOf(request)[BODY_SHA_HEADER];
    return proved(source, jx2, (hostId) =>
      reqMsg({
        method: request.method ?? '',
        target: request.url ?? '',
        t,
        n,
        d,
        hostId,
        bodySha: typeof bodySha === 'string' ? bodySha : undefined,
      }),
    );
  }

  const deviceOfToken = (token: string): Device | undefined => {
    const hash = sha256Hex(token);
    return settings.loadCfg().devices.find((device) => ctEqual(String(device.hash), hash));
  };

  const isLocked = (device: Device) => device.v === 2 && !isOn('KQ_REMOTE_NO_LOCK');

  const oldWay = (label: string) => (name: string) =>
    tx('[remote] 设备「{name}」用旧的令牌方式（{label}）认证：请把手机上的 Lumivane 升级到新版；这种方式以后会去掉', {
      name,
      label,
    });

  function byToken(source: string, token: string, warning: (name: string) => string): Login {
    const device = token ? deviceOfToken(token) : undefined;
    if (!device) return bad(source);
    if (isOn('KQ_REMOTE_STRICT') || isLocked(device)) return { ok: false, why: 'v1-locked' };
    if (devices.isExpired(device)) return { ok: false, why: 'expired' };
    warnOnce(device, warning(device.name));
    accept(source, device);
    return { ok: true, device, signed: false };
  }

  function authenticate(request: IncomingMessage, label = 'http'): Login {
    const header = (request.headers.authorization ?? '').trim();
    // Not counted: a page that only asks whether the computer is there must not hinder a phone beside it.
    if (!header || /^bearer$/i.test(header)) return { ok: false };
    const source = ipOf(request);
    const wait = backoff.wait(source);
    if (wait > 0) return { ok: false, why: 'limited', wait };
    if (header.startsWith('JX2 ')) return signed(request, source, parseJx2(header));
    return byToken(source, /^Bearer +(\S+)$/.exec(header)?.[1] ?? '', oldWay(label));
  }

  function sendAuthFail(response: ServerResponse, refusal: Refusal) {
    if (refusal.why === 'limited')
      return sendJson(response, 429, {}, { 'retry-after': String(retryAfterSec(refusal.wait)) });
    const error = refusal.why && { error: refusal.why, ...(refusal.why === 'skew' && { t: refusal.t }) };
    sendJson(response, 401, error ?? {});
  }

  function answerTicket(request: IncomingMessage, response: ServerResponse) {
    const login = authenticate(request, '/ticket');
    if (!login.ok) return sendAuthFail(response, login);
    if (!ticketsPerDevice.hit(login.device.id)) return sendJson(response, 429, {}, { 'retry-after': '10' });
    sendJson(response, 200, tickets.issue(login.device.id, { ip: ipOf(request), v2: login.signed }));
  }

  /** Whether a ticket may be spent from where its socket comes. */
  function comesFromThere(request: IncomingMessage, device: Device, { ip, v2 }: TicketMeta): boolean {
    if (ip === ipOf(request)) return true;
    const forwarded = isForwarded(request.headers.host);
    // A phone may ask over one kind of address and connect over the other; the signature protects it.
    if (!v2 && !forwarded) return false;
    const text = forwarded
      ? '[remote] 设备「{name}」升级 /ws 的来源和领票时不同（经代理，只记日志）'
      : '[remote] 设备「{name}」升级 /ws 的来源和领票时不同（v2 有签名保护，双栈 IPv4 / IPv6 会这样，只记日志）';
    console.warn(tx(text, { name: device.name }));
    return true;
  }

  function deviceOfTicket(request: IncomingMessage, query: URLSearchParams, cid: string): Device | undefined {
    const ticket = query.get('ticket') ?? '';
    const spent = tickets.redeemFull(ticket);
    const device = spent ? devices.find(spent.device) : undefined;
    if (!spent || !device || devices.isExpired(device) || !comesFromThere(request, device, spent.meta))
      return undefined;
    if (!spent.meta.v2) return device;
    if (!device.rv) return undefined;
    const expected = macOf(kdOf(device.rv), wsMsg(ticket, cid, device.id, settings.loadCfg().hostId));
    return ctEqual(query.get('s') ?? '', expected) ? device : undefined;
  }

  function deviceOfOldPage(token: string): Device | undefined {
    if (isOn('KQ_REMOTE_STRICT_WS') || isOn('KQ_REMOTE_STRICT')) return undefined;
    const device = deviceOfToken(token);
    if (!device || devices.isExpired(device) || isLocked(device)) return undefined;
    warnOnce(
      device,
      tx('[remote] 设备「{name}」用网址里的令牌连 /ws（旧版页面）：请在手机上刷新页面；这种方式以后会去掉', {
        name: device.name,
      }),
    );
    return device;
  }

  function loginOfSocket(request: IncomingMessage, query: URLSearchParams): SocketLogin {
    const source = ipOf(request);
    if (backoff.wait(source) > 0) return { refused: '429 Too Many Requests' };
    const cid = pageIdOf(query.get('cid'));
    const token = query.get('token');
    const tried = query.has('ticket') || !!token;
    const device = query.has('ticket')
      ? deviceOfTicket(request, query, cid)
      : token
        ? deviceOfOldPage(token)
        : undefined;
    if (device) {
      accept(source, device);
      const last = Number(query.get('last'));
      const apart = APART[query.get('bytes') ?? ''] ?? false;
      const { origin = '', host = '' } = request.headers;
      // The app signs for its page, which can't do so by itself.
      if (apart === 'signed' && URL.parse(origin)?.host === host.toLowerCase()) devices.notePage(device.id, origin);
      const spoken = query.get('lang');
      const lang = isLang(spoken) ? spoken : undefined;
      if (lang) devices.noteLang(device.id, lang);
      return { device, page: { cid, last: Math.max(last || 0, 0), apart, lang } };
    }
    const refusal = tried ? bad(source) : { why: undefined };
    return { refused: refusal.why === 'limited' ? '429 Too Many Requests' : '401 Unauthorized' };
  }

  /** Who opens a connection to the bots, by its first message. A refusal says nothing about its reason. */
  function loginOfBotSocket(request: IncomingMessage, { auth, auth2 }: Record<string, unknown>): Device | null {
    const source = ipOf(request);
    if (backoff.wait(source) > 0) return null;
    const login = isRecord(auth2)
      ? signedForBots(source, auth2)
      : byToken(source, typeof auth === 'string' ? auth : '', (name) =>
          tx('[remote] 设备「{name}」用旧的令牌方式（/bot）认证：请把 Lumivane 升级到新版', { name }),
        );
    if (login.ok) return login.device;
    if (login.why && login.why !== 'limited') backoff.fail(source);
    return null;
  }

  function signedForBots(source: string, { d, t, n, s }: Record<string, unknown>): Login {
    const isText = (value: unknown, longest: number): value is string =>
      typeof value === 'string' && value.length <= longest && /^[\w-]+$/.test(value);
    const isTime = (value: unknown): value is number => Number.isSafeInteger(value);
    if (!isDeviceId(d) || !isTime(t) || !isText(n, 64) || !isText(s, 128)) return bad(source);
    return proved(source, { d, t, n, s }, (hostId) => botMsg(t, n, d, hostId));
  }

  return {
    authenticate,
    loginOfBotSocket,
    sendAuthFail,
    answerTicket,
    loginOfSocket,
    /** The key by which a device recognises this computer, also after it was removed; else one that nobody has. */
    proofKeyOf: (id: string): Uint8Array => keyOf(id).key,
    revokeTickets: tickets.revoke,
    backoff,
    replays,
    since,
    decoyOf,
  };
}

export type LoginDesk = ReturnType<typeof createLogin>;
