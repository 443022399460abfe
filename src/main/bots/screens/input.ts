import type { CdpKey, CdpMouse, KeyMod } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';

/** Of every page, in CSS pixels. */
export const SIZE = { w: 1280, h: 800 };

const MOST_WAITING = 100;
const MOST_WHEEL = 5000;
const MOST_TEXT = 10_000;

/** What a person does on a screen that they hold. Points are fractions of the screen. */
export type ScreenInput = ({ t: 'mouse' } & CdpMouse) | ({ t: 'key' } & CdpKey) | { t: 'text'; text: string };

interface Entry<Target> {
  target: Target;
  event: ScreenInput;
  client: string;
}

const within = (value: unknown, least: number, most: number) =>
  Math.min(most, Math.max(least, Number.isFinite(value) ? (value as number) : 0));
const pixels = (share: number, length: number) => Math.round(within(share, 0, 1) * length * 100) / 100;

const sameMods = (one: KeyMod[] = [], other: KeyMod[] = []) => one.join() === other.join();

/** A page that is slow to answer gets one move to where the pointer is now, and all of the wheel's turns at once. */
function merged(before: ScreenInput, next: ScreenInput): ScreenInput | undefined {
  if (before.t !== 'mouse' || next.t !== 'mouse' || before.kind !== next.kind) return undefined;
  if (!sameMods(before.mods, next.mods)) return undefined;
  if (next.kind === 'move') return next;
  if (next.kind !== 'wheel') return undefined;
  return { ...next, dx: (before.dx ?? 0) + (next.dx ?? 0), dy: (before.dy ?? 0) + (next.dy ?? 0) };
}

/** In the page's pixels and within bounds. */
export function mouseOnPage({ kind, x, y, button, clicks, dx, dy, mods }: CdpMouse): CdpMouse {
  return {
    kind,
    x: pixels(x, SIZE.w),
    y: pixels(y, SIZE.h),
    ...(button && { button }),
    ...(clicks !== undefined && { clicks: Math.round(within(clicks, 1, 3)) }),
    ...(Number.isFinite(dx) && { dx: within(dx, -MOST_WHEEL, MOST_WHEEL) }),
    ...(Number.isFinite(dy) && { dy: within(dy, -MOST_WHEEL, MOST_WHEEL) }),
    ...(mods?.length && { mods }),
  };
}

export interface PageKeys {
  mouse(event: CdpMouse): Promise<void>;
  keyEvent(event: CdpKey): Promise<void>;
  text(text: string): Promise<void>;
}

async function send(page: PageKeys, event: ScreenInput): Promise<void> {
  if (event.t === 'mouse') await page.mouse(mouseOnPage(event));
  else if (event.t === 'key') {
    const { kind, key, code, mods } = event;
    await page.keyEvent({ kind, key: key.slice(0, 32), ...(code && { code: code.slice(0, 32) }), mods });
  } else if (event.text) await page.text(event.text.slice(0, MOST_TEXT));
}

/** Sends a person's input in its order, each event when the page has taken the one before. */
export function createInputQueue<Target>(ports: {
  /** The page's input, while this client may still use it. */
  pageOf(target: Target, client: string): PageKeys | undefined;
  before?(target: Target, event: ScreenInput): Promise<unknown>;
  log(text: string): void;
}) {
  let queue: Entry<Target>[] = [];
  let isSending = false;
  let isFull = false;

  async function pump(): Promise<void> {
    if (isSending) return;
    isSending = true;
    for (let entry = queue.shift(); entry; entry = queue.shift()) {
      if (ports.pageOf(entry.target, entry.client)) await ports.before?.(entry.target, entry.event);
      const page = ports.pageOf(entry.target, entry.client);
      if (page) await send(page, entry.event).catch((error) => ports.log(String(error.message)));
    }
    isSending = false;
    isFull = false;
  }

  return {
    add(target: Target, client: string, event: unknown): void {
      if (!isRecord(event)) return;
      const entry = { target, client, event: event as unknown as ScreenInput };
      const newest = queue.at(-1);
      const both =
        newest?.target === target && newest.client === client ? merged(newest.event, entry.event) : undefined;
      if (newest && both) newest.event = both;
      else if (queue.length < MOST_WAITING) queue.push(entry);
      else {
        if (!isFull) ports.log('queue full: dropping input until the page catches up');
        isFull = true;
      }
      void pump();
    },
    clear(): void {
      queue = [];
    },
  };
}
