// One streamer process shows the work screen to everybody who watches, each at a rate of their own.
import type { Readable, Writable } from 'node:stream';
import { createPacketReader, type StreamRecord } from './packets.ts';
import { type LiveSub, widestWish } from './screenshots.ts';

export const SCREEN_EXIT = { denied: 77, noDisplay: 66, stream: 65, args: 64 } as const;
export const STREAM_MAX_FPS = 30;
export const STREAM_FAIL_AFTER = 3;
export const STREAM_IDLE_EXIT = 20_000;
const RETRY = 500;
/** Frames don’t arrive to the millisecond. */
const JITTER = 0.9;
const WIDTH_STEP = 160;
const MAX_WIDTH = 1280;
const DEFAULT_WIDTH = 960;

export type ScreenPerm = 'unknown' | 'granted' | 'denied';

export interface StreamProcess {
  pid?: number | undefined;
  stdin: Writable;
  stdout: Readable;
  kill(): void;
  onExit(listener: (code: number | null) => void): void;
}

export interface ScreenStreamPorts {
  /** Null when it can’t be started. */
  launch(args: string[]): StreamProcess | null;
  present(): boolean;
  /** The work screen’s display while it is open. */
  display(): Promise<string | null>;
  /** Whose windows are left out of the picture. */
  excludePid(): Promise<number>;
  onPerm?(perm: ScreenPerm): void;
  /** The stream can’t serve any longer. */
  onFallback?(): void;
  /** Asks a new process, since a running one goes on reporting what it saw first. */
  check?(): Promise<'granted' | 'denied' | null>;
  now?(): number;
  setTimer?(job: () => void, ms: number): NodeJS.Timeout;
  clearTimer?(timer: NodeJS.Timeout | undefined): void;
}

export function streamPlan(subs: Iterable<LiveSub>): { fps: number; width: number } {
  const { fps, width } = widestWish(subs);
  const stepped = Math.ceil((width || DEFAULT_WIDTH) / WIDTH_STEP) * WIDTH_STEP;
  return { fps: Math.min(fps, STREAM_MAX_FPS), width: Math.min(MAX_WIDTH, Math.max(WIDTH_STEP, stepped)) };
}

export function createScreenStream(ports: ScreenStreamPorts) {
  const { setTimer = setTimeout, clearTimer = clearTimeout, now = Date.now } = ports;
  const subs = new Map<number, LiveSub>();
  const sentAt = new Map<number, number>();
  let current: StreamProcess | undefined;
  /** The display that the current process shows, or the last one did. */
  let shown: string | null = null;
  let told = { fps: 0, width: 0, isPlaying: false };
  let perm: ScreenPerm = 'unknown';
  let failures = 0;
  /** Given up until a kick allows another try. */
  let isOff = false;
  let isStopped = false;
  let isStarting = false;
  let idle: NodeJS.Timeout | undefined;
  let frames = 0;

  const displayNow = () => ports.display().catch(() => null);

  function setPerm(next: ScreenPerm): void {
    if (next === perm) return;
    perm = next;
    ports.onPerm?.(next);
  }

  function stopIdling(): void {
    clearTimer(idle);
    idle = undefined;
  }

  function letGo(): void {
    stopIdling();
    current = undefined;
    told = { fps: 0, width: 0, isPlaying: false };
  }

  function end(): void {
    const ended = current;
    letGo();
    ended?.stdin.end();
    ended?.kill();
  }

  function fallBack(): void {
    isOff = true;
    end();
    ports.onFallback?.();
  }

  async function giveUp(): Promise<void> {
    fallBack();
    const answer = await ports.check?.().catch(() => null);
    if (answer && !isStopped) setPerm(answer);
  }

  function pause({ stdin }: StreamProcess): void {
    if (told.isPlaying) stdin.write('stop\n');
    told.isPlaying = false;
    idle ??= setTimer(() => {
      idle = undefined;
      if (streamPlan(subs.values()).fps === 0) end();
    }, STREAM_IDLE_EXIT);
  }

  function play({ stdin }: StreamProcess, { fps, width }: ReturnType<typeof streamPlan>): void {
    if (!told.isPlaying) stdin.write('start\n');
    if (fps !== told.fps) stdin.write(`fps ${fps}\n`);
    if (width !== told.width) stdin.write(`width ${width}\n`);
    told = { fps, width, isPlaying: true };
  }

  /** Brings the process in line with what the watchers want. */
  async function synchronise(): Promise<void> {
    if (isStopped || isOff) return;
    const plan = streamPlan(subs.values());
    if (plan.fps === 0) {
      if (current) pause(current);
      return;
    }
    stopIdling();
    if (current) return play(current, plan);
    if (isStarting) return;
    isStarting = true;
    const [display, excluded] = await Promise.all([displayNow(), ports.excludePid()]).finally(() => {
      isStarting = false;
    });
    const { fps, width } = streamPlan(subs.values());
    if (isStopped || isOff || current || display === null || fps === 0) return;
    const size = ['--fps', String(fps), '--width', String(width)];
    const started = ports.launch(['--display', display, ...size, '--exclude-pid', String(excluded)]);
    if (!started) return fallBack();
    current = started;
    shown = display;
    told = { fps, width, isPlaying: true };
    follow(started);
  }

  function receive(record: StreamRecord): void {
    if ('event' in record) {
      if (record.event.event === 'ready') setPerm('granted');
      return;
    }
    failures = 0;
    frames += 1;
    setPerm('granted');
    const at = now();
    for (const [id, { fps, send }] of subs) {
      const isSoon = at - (sentAt.get(id) ?? Number.NEGATIVE_INFINITY) < (JITTER * 1000) / fps;
      // Whoever wants the process’s own rate gets all, however unevenly they come.
      if (fps <= 0 || (isSoon && fps < told.fps)) continue;
      sentAt.set(id, at);
      send(record.frame);
    }
  }

  function follow(streamer: StreamProcess): void {
    const read = createPacketReader();
    let isDenied = false;
    let isBroken = false;
    streamer.stdout.on('data', (chunk: Buffer) => {
      if (streamer !== current || isBroken) return;
      try {
        for (const record of read(chunk)) {
          if ('event' in record && record.event.event === 'denied') isDenied = true;
          receive(record);
        }
      } catch {
        // What follows can’t be read either; it starts anew once it has ended.
        isBroken = true;
        streamer.kill();
      }
    });
    streamer.onExit((code) => {
      if (streamer !== current) return;
      letGo();
      if (isStopped) return;
      if (isDenied || code === SCREEN_EXIT.denied) {
        setPerm('denied');
        fallBack();
      } else if (code === SCREEN_EXIT.noDisplay) {
        shown = null;
        fallBack();
      } else if (streamPlan(subs.values()).fps > 0) void failed(code);
    });
  }

  async function failed(code: number | null): Promise<void> {
    if (code === SCREEN_EXIT.args) return giveUp();
    failures += 1;
    if (failures >= STREAM_FAIL_AFTER) return giveUp();
    setTimer(() => void synchronise(), RETRY * failures);
  }

  return {
    usable: (): boolean => !isStopped && !isOff && perm !== 'denied' && ports.present(),
    perm: (): ScreenPerm => perm,
    set(id: number, sub: LiveSub): void {
      if (isStopped) return;
      subs.set(id, sub);
      void synchronise();
    },
    drop(id: number): void {
      subs.delete(id);
      sentAt.delete(id);
      void synchronise();
    },
    /** The work screen has opened, closed or changed, or the user has granted the permission. */
    async kick(granted?: ScreenPerm): Promise<void> {
      if (isStopped) return;
      if (granted) setPerm(granted);
      const display = await displayNow();
      const hasMoved = display !== shown;
      if (current && hasMoved) end();
      // The next one may have the same number.
      if (display === null) shown = null;
      if (granted || (isOff && hasMoved && display !== null)) {
        isOff = false;
        failures = 0;
      }
      await synchronise();
    },
    /** Ends it for good. */
    stop(): void {
      isStopped = true;
      subs.clear();
      sentAt.clear();
      end();
    },
    size: () => subs.size,
    running: () => current !== undefined,
    pid: () => current?.pid ?? null,
    frames: () => frames,
  };
}

export type ScreenStream = ReturnType<typeof createScreenStream>;
