import { setTimeout as sleep } from 'node:timers/promises';
import { tx } from '@lumivane/core/i18n';
import { StatusError, type WebCall, type WebReply } from '@lumivane/core/sync';
import { expiredError, jsonOf, type TokenHolder, textOf } from './oauth.ts';

export const BYTES = { 'Content-Type': 'application/octet-stream' };
export const JSON_TYPE = { 'Content-Type': 'application/json' };

const POLL_EVERY = 10_000;

export type Send<Reply extends WebReply = WebReply> = (call: WebCall) => Promise<Reply>;

export const changedMeanwhile = (path: string) => new StatusError(path, 412);

export const tooManyRequests = (name: string) =>
  new StatusError(tx('{name} 说请求太频繁了，过一会儿再同步', { name }), 429);

export const driveFull = () => new StatusError(tx('网盘满了。腾出空间后再同步；这台设备上的文件都还在'), 507);

/** What the drive says went wrong. */
export function reasonOf(reply: WebReply): string {
  const { error, error_summary } = jsonOf<{ error: { message?: string }; error_summary: string }>(reply);
  return String(error_summary || error?.message || textOf(reply).trim() || `HTTP ${reply.status}`).slice(0, 200);
}

/** Sends with the access token, and once more with a new one if that is refused. */
export async function withToken<Reply extends WebReply>(
  name: string,
  auth: TokenHolder,
  send: Send<Reply>,
  call: WebCall,
): Promise<Reply> {
  for (const force of [false, true]) {
    const Authorization = `Bearer ${await auth.token(force)}`;
    const reply = await send({ ...call, headers: { Authorization, ...call.headers } });
    if (reply.status !== 401) return reply;
  }
  throw expiredError(name);
}

/** Fails for the replies that end a run whatever was asked. */
export function unlessRefused<Reply extends WebReply>(name: string, reply: Reply): Reply {
  const { status } = reply;
  if (status === 429) throw tooManyRequests(name);
  if (status === 507) throw driveFull();
  if (status < 500) return reply;
  throw new StatusError(tx('{name} 服务器暂时出错（{status}），过一会儿再同步', { name, status }), 503);
}

/** Sleeps, but no longer than the signal allows. */
export async function pause(milliseconds: number, signal: { readonly aborted: boolean }): Promise<void> {
  for (const end = Date.now() + milliseconds; !signal.aborted && Date.now() < end; )
    await sleep(Math.min(250, end - Date.now()), undefined, { ref: false });
}

/** Asks every ten seconds until the answer is yes or the time has passed. */
export async function poll(
  seconds: number,
  signal: { readonly aborted: boolean },
  hasChanged: () => Promise<boolean>,
): Promise<boolean> {
  for (const end = Date.now() + seconds * 1000; !signal.aborted && Date.now() < end; ) {
    if (await hasChanged()) return true;
    await pause(Math.min(POLL_EVERY, end - Date.now()), signal);
  }
  return false;
}
