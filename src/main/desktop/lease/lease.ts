import type { Rect } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import type { Point } from '../rects.ts';

const DEFAULT_SECONDS = 120;
const LEAST_SECONDS = 10;
const MOST_SECONDS = 600;
/** Who has taken the mouse back is not asked again for as long, unless a new turn begins. */
const STOP_HOLD = 600_000;
/** How far the mouse may be from where the agent has left it, and still count as untouched. */
const NEAR = 2;
const RESTORE_MS = 1000;

/** The real mouse and keyboard, lent to one conversation. */
export interface Lease {
  key: string;
  /** As the banner names it. */
  who: string;
  until: number;
  /** Fires when the lease ends, however that comes about. */
  signal: AbortSignal;
}

export interface LeaseApp {
  app: string;
  pid?: number;
}

/** How the user had things before. */
export interface LeaseBefore {
  cursor: Point | null;
  front: (LeaseApp & { id: string }) | null;
}

export interface RestoreWhen {
  by: number;
  /** Whether the user has left the mouse alone, and there is time left. */
  still(): Promise<boolean>;
}

export interface LeaseBanner {
  bounds(): Promise<Rect | null>;
  /** Goes where it covers none of the places, and never onto a hidden display. Answers whether it has moved. */
  avoid(places: readonly Rect[], hidden: readonly Rect[]): Promise<boolean>;
  close(): void;
}

export interface LeasePorts {
  cursor(): Promise<Point | null>;
  /** Shows who has the mouse until when. It may fail: the lease holds without it. */
  openBanner(lease: Pick<Lease, 'who' | 'until'>, stop: () => void): Promise<LeaseBanner>;
  capture(): Promise<LeaseBefore['front']>;
  /** Gives the keyboard back to the window that had it before the banner came. */
  refocus(front: NonNullable<LeaseBefore['front']>): Promise<void>;
  restore(before: LeaseBefore, last: LeaseApp | null, when: RestoreWhen): Promise<void>;
  changed(): void;
}

export interface LeaseOptions {
  who: string;
  reason?: string;
  seconds?: number;
  ask(seconds: number, reason: string): boolean | Promise<boolean>;
  signal?: AbortSignal;
}

type Ending = 'returned' | 'expired' | 'stopped';

interface Current extends Lease {
  ending: AbortController;
  timer: NodeJS.Timeout;
  before: LeaseBefore;
  banner?: LeaseBanner;
  left: Point | null;
  last: LeaseApp | null;
}

interface Pending {
  key: string;
  who: string;
  /** Fires when the lease must not come into force any more. */
  dropping: AbortController;
  lease: Promise<Lease>;
}

export const leaseStoppedText = (): string =>
  mt(
    '用户收回了鼠标键盘：停下，不要再用 desktop_pointer，告诉用户你做到哪了',
    'The user took the mouse and keyboard back: stop, do not use desktop_pointer again, and tell the user how far you got',
  );

const stopped = () => new Error(mt('已停止', 'Stopped'));

/** The computer has one mouse, so there is one lease, whoever asks. */
export function createLease(ports: LeasePorts) {
  const { cursor, openBanner, capture, refocus, restore, changed } = ports;
  let current: Current | undefined;
  let pending: Pending | undefined;
  const stops = new Map<string, number>();
  const unfinished = new Set<Promise<void>>();

  /** Whoever waits for the mouse to rest waits for this too. */
  function track(work: Promise<unknown>): void {
    const ended: Promise<void> = work.then(
      () => void unfinished.delete(ended),
      () => void unfinished.delete(ended),
    );
    unfinished.add(ended);
  }

  const leaseStopped = (key: string): boolean => Date.now() - (stops.get(key) ?? Number.NEGATIVE_INFINITY) < STOP_HOLD;
  const clearLeaseStop = (key: string): void => void stops.delete(key);

  function putBack({ before, left, last }: Current): void {
    if (!left) return;
    const by = Date.now() + RESTORE_MS;
    const still = async () => {
      if (Date.now() > by) return false;
      const at = await cursor().catch(() => null);
      // Asking may have taken longer than there was time.
      return at !== null && Date.now() <= by && Math.abs(at.x - left.x) <= NEAR && Math.abs(at.y - left.y) <= NEAR;
    };
    const work = async () => {
      if (await still()) await restore(before, last, { by, still });
    };
    track(work());
  }

  function endCurrent(reason: Ending): void {
    const ended = current;
    if (!ended) return;
    current = undefined;
    clearTimeout(ended.timer);
    if (reason === 'stopped') stops.set(ended.key, Date.now());
    ended.ending.abort();
    ended.banner?.close();
    if (reason === 'returned') putBack(ended);
    changed();
  }

  function endLease(key?: string, reason: Ending = 'returned'): void {
    const isMeant = (one: { key: string } | undefined) => one !== undefined && (key === undefined || one.key === key);
    if (isMeant(pending)) {
      if (reason === 'stopped') stops.set(pending!.key, Date.now());
      pending!.dropping.abort();
    }
    if (isMeant(current)) endCurrent(reason);
  }

  function activeLease(key: string): Lease | null {
    if (current?.key !== key) return null;
    if (Date.now() < current.until) return current;
    endCurrent('expired');
    return null;
  }

  function leaseHolder(): Pick<Lease, 'key' | 'who' | 'until'> | null {
    if (pending) return { key: pending.key, who: pending.who, until: Date.now() };
    if (!current || Date.now() >= current.until) return null;
    const { key, who, until } = current;
    return { key, who, until };
  }

  function refuseWhileLent(key: string): void {
    const holder = leaseHolder();
    if (holder && holder.key !== key)
      throw new Error(
        mt(
          `鼠标键盘正借给别的任务（${holder.who}）用着：等它用完再试`,
          `The mouse and keyboard are lent to another task (${holder.who}): try again after it is done`,
        ),
      );
  }

  /** Throws while the mouse can't be had, so that nobody is asked for nothing. */
  function refuseBorrowing(key: string): void {
    if (activeLease(key)) return;
    if (leaseStopped(key)) throw new Error(leaseStoppedText());
    refuseWhileLent(key);
  }

  async function begin(key: string, who: string, seconds: number, dropped: AbortSignal): Promise<Lease> {
    const [at, front] = await Promise.all([cursor().catch(() => null), capture().catch(() => null)]);
    if (dropped.aborted) throw stopped();
    const length = seconds * 1000;
    const until = Date.now() + length;
    // A lease that was slept through still has its banner.
    endCurrent('expired');
    const banner = await openBanner({ who, until }, () => endLease(key, 'stopped')).catch(() => undefined);
    if (banner && front) await refocus(front).catch(() => {});
    if (dropped.aborted) {
      banner?.close();
      throw leaseStopped(key) ? new Error(leaseStoppedText()) : stopped();
    }
    const ending = new AbortController();
    current = {
      ...{ key, who, until, ending, signal: ending.signal },
      timer: setTimeout(() => endLease(key, 'expired'), until - Date.now()),
      before: { cursor: at, front },
      ...(banner && { banner }),
      left: null,
      last: null,
    };
    changed();
    return current;
  }

  async function ensureLease(key: string, options: LeaseOptions): Promise<Lease> {
    const { who, reason = '', seconds = DEFAULT_SECONDS, ask, signal } = options;
    const held = activeLease(key);
    if (held) return held;
    refuseBorrowing(key);
    if (signal?.aborted) throw stopped();
    const length = Math.min(MOST_SECONDS, Math.max(LEAST_SECONDS, Math.round(seconds)));
    if (!(await ask(length, reason)))
      throw new Error(mt('用户没有借出鼠标键盘', 'The user did not lend the mouse and keyboard'));
    if (signal?.aborted) throw stopped();
    // Two conversations may have been allowed at the same moment: nothing waits from here until one has the place.
    refuseWhileLent(key);
    const meanwhile = activeLease(key);
    if (meanwhile) return meanwhile;
    if (pending) return pending.lease;
    const dropping = new AbortController();
    const dropped = signal ? AbortSignal.any([dropping.signal, signal]) : dropping.signal;
    const mine: Pending = { key, who, dropping, lease: begin(key, who, length, dropped) };
    pending = mine;
    return mine.lease.finally(() => {
      if (pending === mine) pending = undefined;
    });
  }

  return {
    ensureLease,
    refuseBorrowing,
    activeLease,
    leaseHolder,
    leaseStopped,
    clearLeaseStop,
    endLease,
    returnLease: (key: string): void => endLease(key),
    stopLease: (): void => endLease(undefined, 'stopped'),
    track,
    /** Resolves when no action is under way any more, and what was being put back stands where it was. */
    leaseRestored: async (): Promise<void> => void (await Promise.all(unfinished)),
    busy: (): boolean => leaseHolder() !== null || unfinished.size > 0,

    /** Notes where an action has left the mouse, and which program is in front since. */
    async leaseMoved(key: string, { at, front }: { at?: Point | 'now'; front?: LeaseApp }): Promise<void> {
      const lease = current;
      if (lease?.key !== key) return;
      if (front) lease.last = front;
      const point = at === 'now' ? await cursor().catch(() => null) : at;
      if (point) lease.left = { x: Math.round(point.x), y: Math.round(point.y) };
    },

    leaseBanner: async (): Promise<Rect | null> => (await current?.banner?.bounds().catch(() => null)) ?? null,

    async moveLeaseBanner(places: readonly Rect[], hidden: readonly Rect[] = []): Promise<boolean> {
      if (places.length === 0) return false;
      return (await current?.banner?.avoid(places, hidden).catch(() => false)) ?? false;
    },
  };
}

export type Leases = ReturnType<typeof createLease>;
