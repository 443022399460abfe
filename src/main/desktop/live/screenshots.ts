import { setTimeout as sleep } from 'node:timers/promises';
import type { DesktopPreview } from '@lumivane/ai/desktop';
import type { DesktopLiveFrame, LiveState } from '@lumivane/core/channels';

/** Each picture costs processes of its own. */
export const LIVE_MAX_FPS = 3;
/** While an agent works, the pictures must not keep the outside tool from it. */
export const LIVE_BUSY_FPS = 1;
export const LIVE_FAIL_AFTER = 3;
export const LIVE_BACKOFF_MAX = 8000;
export const LIVE_HOLD_WAIT = 250;
const SHORTEST_PAUSE = 30;
const DEFAULT_WIDTH = 480;

/** A page that watches the work screen. */
export interface LiveSub {
  width: number;
  /** 0 pauses it. */
  fps: number;
  send(frame: DesktopLiveFrame): void;
  state?(state: LiveState): void;
}

export interface LiveScreenPorts {
  grab(width: number): Promise<DesktopPreview>;
  /** An agent operates other programs. */
  busy(): boolean;
  /** No picture may be taken for now. */
  hold?(): boolean;
  now?(): number;
  wait?(ms: number): Promise<unknown>;
}

/** The fastest rate and the largest width that somebody wants. */
export function widestWish(subs: Iterable<LiveSub>): { fps: number; width: number } {
  const playing = [...subs].filter(({ fps }) => fps > 0);
  return {
    fps: Math.max(0, ...playing.map(({ fps }) => fps)),
    width: Math.round(Math.max(0, ...playing.map(({ width }) => width))),
  };
}

/** A rate of 0 means that nobody watches. */
export function livePlan(subs: Iterable<LiveSub>, busy: boolean): { fps: number; width: number } {
  const { fps, width } = widestWish(subs);
  return {
    fps: Math.min(fps, busy ? LIVE_BUSY_FPS : LIVE_MAX_FPS),
    width: Math.min(1280, Math.max(160, width || DEFAULT_WIDTH)),
  };
}

export const liveBackoff = (misses: number, spacing: number): number =>
  misses < LIVE_FAIL_AFTER
    ? spacing
    : Math.max(spacing, Math.min(LIVE_BACKOFF_MAX, 1000 * 2 ** (misses - LIVE_FAIL_AFTER)));

/** Takes one picture of the work screen after another, for as long as somebody watches. */
export function createLiveScreen({ grab, busy, hold = () => false, now = Date.now, wait = sleep }: LiveScreenPorts) {
  const subs = new Map<number, LiveSub>();
  let isRunning = false;
  let isStopped = false;
  let misses = 0;
  let state: LiveState = 'ok';

  function report(next: LiveState): void {
    if (next === state) return;
    state = next;
    for (const sub of subs.values()) sub.state?.(next);
  }

  async function run(): Promise<void> {
    while (!isStopped) {
      const { fps, width } = livePlan(subs.values(), busy());
      if (fps === 0) return;
      if (hold()) {
        await wait(LIVE_HOLD_WAIT);
        continue;
      }
      const started = now();
      const { open, jpeg, w, h, at } = await grab(width).catch((): DesktopPreview => ({ open: false, mine: true }));
      if (!open) {
        misses = 0;
        report('ok');
        return;
      }
      if (jpeg && w && h) {
        misses = 0;
        report('ok');
        for (const sub of subs.values()) if (sub.fps > 0) sub.send({ jpeg, w, h, at: at ?? now() });
      } else {
        misses += 1;
        if (misses >= LIVE_FAIL_AFTER) report('failing');
      }
      const next = livePlan(subs.values(), busy()).fps;
      const pause = liveBackoff(misses, next === 0 ? 0 : 1000 / next) - (now() - started);
      await wait(Math.max(SHORTEST_PAUSE, pause));
    }
  }

  function start(): void {
    if (isRunning || isStopped) return;
    isRunning = true;
    void run().finally(() => {
      isRunning = false;
    });
  }

  return {
    set(id: number, sub: LiveSub): void {
      if (isStopped) return;
      subs.set(id, sub);
      if (state !== 'ok') sub.state?.(state);
      start();
    },
    drop: (id: number): void => void subs.delete(id),
    /** The work screen has opened again. */
    kick(): void {
      misses = 0;
      start();
    },
    /** Ends it for good. */
    stop(): void {
      isStopped = true;
      subs.clear();
    },
    size: () => subs.size,
    running: () => isRunning,
  };
}

export type LiveScreen = ReturnType<typeof createLiveScreen>;
