import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import { origins } from './origins.ts';

/** Held by the application's own browser alone, as a cookie that no script can read. */
export const key = { name: 'lumivane-key', value: randomBytes(32).toString('hex') };

function sameSecret(given: string, wanted: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(wanted)];
  return one.length === other.length && timingSafeEqual(one, other);
}

/** Whether a request comes from the application's own browser and names the application's own host. */
export function isOwnRequest(headers: IncomingHttpHeaders, secret = key.value): boolean {
  if (`http://${headers.host}` !== origins.app) return false;
  const cookies = (headers.cookie ?? '').split(/;\s*/);
  return cookies.some(
    (cookie) => cookie.startsWith(`${key.name}=`) && sameSecret(cookie.slice(key.name.length + 1), secret),
  );
}

/** A socket must also have been opened by an application page, not merely sent by the same browser. */
export const isOwnSocket = (headers: IncomingHttpHeaders, secret = key.value): boolean =>
  headers.origin === origins.app && isOwnRequest(headers, secret);
