// Tells the user that a hub chat waits or has ended, when nobody looks at it.
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, idleSeconds, showNotification } from '@lumivane/runtime';
import { openWindows, realWindows } from '../../window-list/index.ts';
import { hubPath } from '../folder/index.ts';
import { createNotifier, type Note } from './notifier.ts';
import { createPushCfg, sendPush } from './push.ts';

/** Who has touched nothing for so many seconds has walked away. */
const IDLE_BACK = 60;

/** What remote access knows of the paired devices. */
export interface PhoneHost {
  /** The kind `computer` is no phone. */
  devices(): { id: string; kind: string }[];
  /** What `say` gives, in the device's language. */
  sayTo?(device: string, say: () => string): string;
  /** Whether the phone behind a virtual window is connected now. */
  connected(window: AppWindow): boolean;
  /** Null for a window of the computer. */
  deviceOf(page: number): string | null;
  anyConnected(): boolean;
  /** What opens a place there, such as `zarize/ID`; nothing where that can't be. */
  linkFor(device: string, place: string): string | undefined;
}

interface ReminderPorts {
  waiting(sid: string): number;
  targets(sid: string): AppWindow[];
  owner(sid: string): AppWindow | undefined;
  phone(): PhoneHost | undefined;
}

export const pushSettings = createPushCfg(hubPath('corvash-push.json'));

/** Only an isolated instance has these. */
const testSwitch = (name: string): number =>
  process.env.KQ_USER_DATA ? Number(process.env[name]?.trim() || Number.NaN) : Number.NaN;

const bodyOf = (kind: Note['kind']) =>
  ({ wait: tx('Corvash 在等你'), failed: tx('Corvash 这一轮出错了'), done: tx('Corvash 这一轮完成了') })[kind];

const isShown = (window: AppWindow) =>
  window.role !== 'phone' && window.isFocused() && window.isVisible() && !window.isMinimised();

async function bringForward(window: AppWindow | undefined): Promise<void> {
  if (window?.isMinimised()) await window.restore();
  await window?.show();
  await window?.focus();
}

export function createReminders({ waiting, targets, owner, phone }: ReminderPorts) {
  let idle = 0;
  let isStopped = false;

  /** The system tells its idle time only after a wait, so it is asked before each of the notifier's judgements. */
  async function judge(action: () => void): Promise<void> {
    const given = testSwitch('KQ_KVR_FAKE_IDLE');
    if (Number.isFinite(given)) idle = Math.max(0, given);
    else if (openWindows().some(isShown)) idle = await idleSeconds();
    if (!isStopped) action();
  }

  const isFront = (window: AppWindow) =>
    window.role === 'phone' ? !!phone()?.connected(window) : isShown(window) && idle < IDLE_BACK;
  const windowFor = (sid: string) => [owner(sid), ...realWindows()].find((one) => one && one.role !== 'phone');
  /** Each phone with what opens the chat there. */
  function phones(sid?: string): Map<string, string | undefined> {
    const host = phone();
    const place = sid ? `zarize/${encodeURIComponent(sid)}` : 'zarize';
    const known = (host?.devices() ?? []).filter(({ kind }) => kind !== 'computer');
    return new Map(known.map(({ id }) => [id, host?.linkFor(id, place)]));
  }
  const waitMs = testSwitch('KQ_KVR_PUSH_WAIT_MS');

  const notifier = createNotifier({
    ...(waitMs > 0 && { waitMs, mergeMs: testSwitch('KQ_KVR_PUSH_MERGE_MS') || 1000 }),
    waiting,
    front: (sid) => targets(sid).some(isFront) || !!phone()?.anyConnected(),
    desktopFront: () => openWindows().some(isShown) && idle < IDLE_BACK,
    push: (count, sid) => sendPush(pushSettings.get(), phones(sid), count, phone()?.sayTo),
    desktop({ kind, sid }) {
      if (process.env.KQ_KVR_NO_NOTIFY) return;
      const onClick = () => void bringForward(windowFor(sid)).catch(() => {});
      void showNotification({ title: 'Lumivane', body: bodyOf(kind), silent: kind === 'done', onClick });
    },
    after(ms, action) {
      let isCancelled = false;
      const timer = setTimeout(() => judge(() => isCancelled || action()), ms).unref();
      return () => {
        isCancelled = true;
        clearTimeout(timer);
      };
    },
    log: (message) => console.log('[corvash-notify]', message),
  });

  return {
    settled: notifier.settled,
    forget: notifier.forget,
    // A chat that is allowed everything answers its card at once, and that is no news.
    pending: (sid: string) => void setImmediate(() => judge(() => waiting(sid) > 0 && notifier.pending(sid))),
    finished: (sid: string, end: { failed: boolean; ms: number }) => void judge(() => notifier.finished(sid, end)),
    stop(): void {
      isStopped = true;
      notifier.stop();
    },
  };
}
