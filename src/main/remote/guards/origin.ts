import { isIP, isIPv6 } from 'node:net';

/** Header names in lower case; a list where a header was sent more than once. */
export type Headers = Readonly<Record<string, string | readonly string[] | undefined>>;

export interface GuardCtx {
  /** The names this computer answers to, in lower case and without a port. */
  hosts: readonly string[];
  /** Exact origins that are allowed while developing. */
  devOrigins: readonly string[];
  /** Whether somebody merely follows a link to the start page, which may stand on any site. */
  visit?: boolean;
}

export type GuardVerdict =
  { ok: true } | { ok: false; status: 421 | 403; why: 'host' | 'cross-site without origin' | 'origin' };

/** The web views of the phone app. */
const APP_ORIGINS = ['capacitor://localhost', 'https://localhost', 'http://localhost'];

/** The bare host of a `Host` header: in lower case, without port, brackets and the dot at its end. */
export function stripPort(host: string | undefined): string {
  const value = (host ?? '').trim().toLowerCase();
  if (value.startsWith('[')) return value.includes(']') ? value.slice(1, value.indexOf(']')) : '';
  if (value.includes(':') && isIPv6(value)) return value;
  const colon = value.lastIndexOf(':');
  return (colon < 0 ? value : value.slice(0, colon)).replace(/\.$/, '');
}

export function hostHeaderAllowed(host: Headers[string], { hosts }: GuardCtx): boolean {
  if (typeof host !== 'string' || /[@#/?\\\s]/.test(host)) return false;
  const name = stripPort(host);
  if (!name) return false;
  if (isIP(name) || name === 'localhost') return true;
  // Only the local network can give out such a name, so no page from outside can point one here.
  if (/^([a-z\d-]+\.)+local$/.test(name)) return true;
  return hosts.some((known) => known.toLowerCase().replace(/\.$/, '') === name);
}

function portOf(host: string): string {
  if (host.includes(':') && isIPv6(host)) return '';
  return /^(?:\[[^\]]*\]|[^\]]*):(\d+)$/.exec(host.trim())?.[1] ?? '';
}

const DEFAULT_PORTS: Record<string, string> = { 'http:': '80', 'ws:': '80', 'https:': '443', 'wss:': '443' };

export function originAllowed(origin: Headers[string], host: Headers[string], ctx: GuardCtx): boolean {
  if (origin === undefined) return true;
  if (typeof origin !== 'string' || !origin || origin === 'null') return false;
  if (APP_ORIGINS.includes(origin) || ctx.devOrigins.includes(origin)) return true;
  // A page that made its own name lead here sends that name as host and origin alike.
  if (typeof host !== 'string' || !hostHeaderAllowed(host, ctx)) return false;
  const url = URL.parse(origin);
  const usual = url && DEFAULT_PORTS[url.protocol];
  if (!url || !usual || url.username || url.password) return false;
  if (url.pathname !== '/' || origin.includes('?') || origin.includes('#')) return false;
  return stripPort(url.hostname) === stripPort(host) && (url.port || usual) === (portOf(host) || usual);
}

/** Whether a request is really meant for this computer, before anything else is looked at. */
export function guardRequest(headers: Headers, ctx: GuardCtx): GuardVerdict {
  const { host, origin } = headers;
  if (!hostHeaderAllowed(host, ctx)) return { ok: false, status: 421, why: 'host' };
  if (headers['sec-fetch-site'] === 'cross-site' && origin === undefined && !ctx.visit)
    return { ok: false, status: 403, why: 'cross-site without origin' };
  if (!originAllowed(origin, host, ctx)) return { ok: false, status: 403, why: 'origin' };
  return { ok: true };
}
