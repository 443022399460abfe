// Whether the user is at the computer, and a way to call them back.
import { iconAddress } from '../server/index.ts';
import type { NotificationOptions } from '../types.ts';
import { stage } from './stage.ts';

/** The browser takes no notification without a picture, and only one that it need not fetch. */
const ICON = `fetch('${iconAddress}').then((answer) => answer.blob()).then((blob) => new Promise((done) => {
  const reader = new FileReader();
  reader.onload = () => done(reader.result);
  reader.readAsDataURL(blob);
}))`;
const NO_ICON =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAAC0lEQVR4nGNgAAIAAAUAAXpeqz8AAAAASUVORK5CYII=';
/** A desktop may never say that a notification has gone. */
const REMEMBERED = 100;

/** The browser only tells whether the user has been idle for a given time of 15 s or more: hence a bisection. */
const IDLE_SECONDS = `(async () => {
  const isIdle = async (seconds) => (await chrome.idle.queryState(seconds)) !== 'active';
  let [low, high] = [15, 4 * 3600];
  if (!(await isIdle(low))) return 0;
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (await isIdle(middle)) low = middle;
    else high = middle;
  }
  return low;
})()`;

const clicks = new Map<string, (() => void) | undefined>();
let count = 0;

const inHelper = async (expression: string) => (await stage).helper.evaluate(expression);

/** Since the last key or move of the pointer anywhere, up to four hours. 0 below 15 s, and where nobody can tell. */
export const idleSeconds = (): Promise<number> => inHelper(IDLE_SECONDS).then(Number, () => 0);

/** Whether the system has taken it. It needs no window. */
export function showNotification(notification: NotificationOptions): Promise<boolean> {
  const { title, body, silent = false, onClick, signal } = notification;
  const id = `note-${++count}`;
  clicks.set(id, onClick);
  clicks.delete(`note-${count - REMEMBERED}`);
  const options = JSON.stringify({ type: 'basic', title, message: body, silent });
  const icon = `${ICON}.catch(() => '${NO_ICON}')`;
  const shown = inHelper(
    `${icon}.then((iconUrl) => chrome.notifications.create('${id}', { iconUrl, ...${options} }))`,
  ).then(Boolean, () => false);
  signal?.addEventListener('abort', () => void shown.then(() => clear(id)), { once: true });
  return shown;
}

const clear = (id: string) => void inHelper(`chrome.notifications.clear(${JSON.stringify(id)})`).catch(() => {});

export function notificationClicked(id: string): void {
  clear(id);
  clicks.get(id)?.();
  clicks.delete(id);
}

let kept = false;

/** Keeps the system from sleeping, though not the screen from going dark. */
export function keepAwake(on: boolean): void {
  if (on === kept) return;
  kept = on;
  inHelper(on ? "chrome.power.requestKeepAwake('system')" : 'chrome.power.releaseKeepAwake()').catch(() => {});
}
