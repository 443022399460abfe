// Who may act on a screen: one run at a time, and never beside a person.
import type { RunId, ScreenHolder } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { clean } from './page-text.ts';

/** A person waits no longer than this for what the bot is just doing. */
const TAKE_PATIENCE = 10_000;

export type Person = Exclude<ScreenHolder, 'bot'>;

export interface AccessPorts {
  /** Closed for good. */
  isClosed(): boolean;
  isAwake(): boolean;
  wake(): Promise<void>;
  /** Before the bot goes on after a person: it must read its pages anew. */
  handedBack(): Promise<void>;
  used(): void;
  /** With `now`, something that must outlive whatever comes next. */
  changed(now?: boolean): void;
}

/**
 * A request for the lease that is waiting its turn; grant and refuse both stop its timer before
 * they settle its promise.
 */
interface Waiting {
  run: RunId;
  grant(): void;
  refuse(reason: Error): void;
}

export const closedScreen = (): Error => new Error(mt('屏幕已经关了', 'The screen has been closed'));

export function createAccess(ports: AccessPorts, holder: ScreenHolder = 'bot') {
  // One run may hold the lease several times over; it is free again once each of its grants has
  // been released.
  let lease: { run: RunId; grants: number } | undefined;
  let queue: Waiting[] = [];
  /** Take-overs and releases under way. */
  let handovers = 0;
  let acting = 0;
  const atGate: { go(): void; refuse(reason: Error): void }[] = [];
  const onQuiet: (() => void)[] = [];

  // Counts as held while a handover is still under way, even if the holder is the bot, so no new
  // action slips in between.
  const isHeld = () => holder !== 'bot' || handovers > 0;

  function grant(run: RunId): () => void {
    if (lease?.run !== run) lease = { run, grants: 0 };
    lease.grants++;
    const granted = lease;
    let isOver = false;
    return () => {
      // Releasing twice counts once, and a release from before close() finds another lease or none
      // and changes nothing.
      if (isOver || lease !== granted) return;
      isOver = true;
      if (--granted.grants > 0) return;
      lease = undefined;
      // All waiting requests of the first run in the queue are served together. With B, C, B
      // waiting, both B requests are granted, the lease counts 2, and C stays queued.
      const next = queue[0]?.run;
      const served = queue.filter(({ run }) => run === next);
      queue = queue.filter(({ run }) => run !== next);
      for (const waiting of served) waiting.grant();
      ports.changed();
    };
  }

  const throughGate = () =>
    new Promise<void>((go, refuse) => {
      if (isHeld()) atGate.push({ go, refuse });
      else go();
    });

  function openGate(): void {
    // The end of one handover is not enough: while a person holds the screen or another handover
    // runs, the actions keep waiting.
    if (isHeld()) return;
    for (const { go } of atGate.splice(0)) go();
  }

  function quiet(): Promise<void> {
    return acting === 0 ? Promise.resolve() : new Promise((resolve) => onQuiet.push(resolve));
  }

  async function handOver(change: () => Promise<void>): Promise<void> {
    handovers++;
    try {
      await change();
    } finally {
      // Also runs when the change fails, so that a take-over that did not succeed lets the waiting
      // actions go on.
      handovers--;
      openGate();
      ports.changed(true);
    }
  }

  return {
    isHeld,
    holder: () => holder,
    leasedBy: () => lease?.run,
    isBusy: () => acting > 0 || isHeld(),
    isActing: () => acting > 0,

    async lease(run: RunId, waitMs: number): Promise<() => void> {
      if (ports.isClosed()) throw closedScreen();
      ports.used();
      // The run that already has the lease gets another grant at once, ahead of the queue, and so
      // does not wait for itself.
      if (!lease || lease.run === run) {
        const release = grant(run);
        ports.changed();
        return release;
      }
      return new Promise((resolve, reject) => {
        const late = () => {
          queue = queue.filter((other) => other !== waiting);
          reject(new Error(mt('屏幕忙：另一个任务一直占着', 'The screen is busy: another task is using it')));
        };
        const timer = setTimeout(late, Math.max(0, waitMs));
        const waiting: Waiting = {
          run,
          grant() {
            clearTimeout(timer);
            resolve(grant(run));
          },
          refuse(reason) {
            clearTimeout(timer);
            reject(reason);
          },
        };
        queue.push(waiting);
      });
    },

    /** The way of everything that the bot does there. `atOnce` neither waits for a person nor wakes the screen. */
    async act<T>(action: () => Promise<T>, atOnce = false): Promise<T> {
      if (ports.isClosed()) throw closedScreen();
      if (atOnce && isHeld()) throw new Error(mt('有人接管着这块屏幕', 'Someone has taken over this screen'));
      if (atOnce && !ports.isAwake()) throw new Error(mt('屏幕睡着了', 'The screen is asleep'));
      await throughGate();
      // Waking takes time in which a person may take over, so the gate is passed again after it,
      // and the screen may by then be asleep once more.
      while (!ports.isAwake()) {
        await ports.wake();
        await throughGate();
      }
      if (ports.isClosed()) throw closedScreen();
      acting++;
      ports.used();
      try {
        return await action();
      } finally {
        acting--;
        ports.used();
        if (acting === 0) for (const tell of onQuiet.splice(0)) tell();
      }
    },

    async take({ device, client, name }: Person): Promise<void> {
      if (ports.isClosed()) throw closedScreen();
      await handOver(async () => {
        if (!ports.isAwake()) await ports.wake();
        let timer: NodeJS.Timeout | undefined;
        const late = new Promise<void>((resolve) => (timer = setTimeout(resolve, TAKE_PATIENCE)));
        // New actions already stop at the gate, so only running ones are awaited. After ten
        // seconds the person gets the screen even if one is still running; it is not cancelled.
        await Promise.race([quiet(), late]).finally(() => clearTimeout(timer));
        // Tested again, since the screen may have closed during the wait.
        if (ports.isClosed()) throw closedScreen();
        holder = { device, client, ...(name && { name: clean(name, 100) }) };
        ports.used();
      });
    },

    async release(): Promise<void> {
      if (holder === 'bot') return;
      await handOver(async () => {
        // The holder changes first, but the handover still counts, so the gate stays shut until
        // handedBack has finished.
        holder = 'bot';
        ports.used();
        await ports.handedBack();
      });
    },

    /** Ends all waiting. `forGood`: the person who holds the screen loses it too. */
    close(forGood: boolean): void {
      if (forGood) holder = 'bot';
      lease = undefined;
      for (const { refuse } of [...queue.splice(0), ...atGate.splice(0)]) refuse(closedScreen());
      // Lets a take-over that waits for quiet go on at once, without sitting out its time limit.
      for (const tell of onQuiet.splice(0)) tell();
    },
  };
}

export type Access = ReturnType<typeof createAccess>;
