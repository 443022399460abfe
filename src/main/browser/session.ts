import { join } from 'node:path';
import { getLang, tx } from '@lumivane/core/i18n';
import { getFolder } from '@lumivane/runtime';
import { type GuestSession, startGuests } from '@lumivane/runtime/guests';
import { prepareViews } from '../guests/index.ts';

export const PARTITION = 'persist:browser';

let started: Promise<GuestSession> | undefined;

async function start(): Promise<GuestSession> {
  const folder = join(getFolder('userData'), 'partitions', 'browser');
  const session = await startGuests({
    partition: PARTITION,
    profile: folder,
    downloads: join(folder, 'incoming'),
    language: getLang() === 'zh' ? 'zh-CN,zh,en' : 'en-US,en',
  });
  session.on('ended', () => (started = undefined));
  prepareViews(session);
  return session;
}

/** Starts the built-in browser on first use, and again after it has ended. */
export function browserSession(): Promise<GuestSession> {
  started ??= start().catch(({ message }) => {
    started = undefined;
    throw new Error(tx('内置浏览器没能启动：{message}', { message }));
  });
  return started;
}
