import type { FrameWish, ScreenShot } from '@lumivane/ai/bots/ports';
import type { Guest } from '@lumivane/runtime/guests';
import { SIZE } from './input.ts';

export type Frame = Required<ScreenShot>;

interface Watcher {
  wish: FrameWish;
  /** The number and time of the last picture that it got. */
  seen: number;
  at: number;
  next?: (result: IteratorResult<Frame>) => void;
  timer?: NodeJS.Timeout;
}

interface Picture {
  n: number;
  at: number;
  jpeg: Uint8Array;
  /** As the browser was asked for it. */
  wish: FrameWish;
  encoded: Map<string, Promise<Frame>>;
}

/** What the browser needs from leave to go on until its next picture is here. */
const MAKING_MS = 30;
/** A picture may come so much late without making the next ones later. */
const JITTER_MS = 5;

const bounded = (value: number | undefined, usual: number, least: number, most: number) =>
  Math.min(most, Math.max(least, Number.isFinite(value) ? value! : usual));

const boundedWish = ({ fps, maxWidth, quality }: Partial<FrameWish>): FrameWish => ({
  fps: bounded(fps || undefined, 1, 0.1, 30),
  maxWidth: Math.round(bounded(maxWidth, SIZE.w, 160, 2560)),
  quality: Math.round(bounded(quality, 60, 10, 95)),
});

async function encode({ jpeg, at }: Picture, { maxWidth, quality }: FrameWish): Promise<Frame> {
  const { default: sharp } = await import('sharp');
  const picture = sharp(jpeg).resize({ width: maxWidth, withoutEnlargement: true }).jpeg({ quality });
  const { data, info } = await picture.toBuffer({ resolveWithObject: true });
  return { jpeg: data, w: info.width, h: info.height, at };
}

/** The page in front as a stream of pictures for each who watches. A page that stands still sends nothing. */
export function createFrames() {
  const watchers = new Set<Watcher>();
  let guest: Guest | undefined;
  let stop: (() => void) | undefined;
  let streamed: FrameWish | undefined;
  let picture: Picture | undefined;
  let count = 0;
  /** What ends the browser's pauses between pictures. */
  const pauses = new Set<() => void>();

  /** One encoding serves all who wish for the same, and the browser's own serves the most demanding. */
  function frameFor(source: Picture, wish: FrameWish): Promise<Frame> {
    const width = Math.min(wish.maxWidth, SIZE.w);
    const { jpeg, at } = source;
    if (width === Math.min(source.wish.maxWidth, SIZE.w) && wish.quality === source.wish.quality)
      return Promise.resolve({ jpeg, w: width, h: Math.round((width * SIZE.h) / SIZE.w), at });
    const key = `${width}:${wish.quality}`;
    if (!source.encoded.has(key)) source.encoded.set(key, encode(source, wish));
    return source.encoded.get(key)!;
  }

  function offer(watcher: Watcher): void {
    clearTimeout(watcher.timer);
    if (!watcher.next || !picture || watcher.seen === picture.n) return;
    const due = watcher.at + 1000 / watcher.wish.fps;
    const wait = due - performance.now();
    if (wait > 1) {
      watcher.timer = setTimeout(offer, wait, watcher).unref();
      return;
    }
    const { next } = watcher;
    watcher.next = undefined;
    watcher.seen = picture.n;
    watcher.at = Math.max(due, performance.now() - JITTER_MS);
    frameFor(picture, watcher.wish).then(
      (value) => next({ value, done: false }),
      () => {
        // A picture that can't be read is left out.
        watcher.next ??= next;
      },
    );
  }

  const fastest = () => Math.max(0.1, ...Array.from(watchers, ({ wish }) => wish.fps));

  async function take(jpeg: Uint8Array, wish: FrameWish): Promise<void> {
    picture = { n: ++count, at: Date.now(), jpeg, wish, encoded: new Map() };
    for (const watcher of watchers) offer(watcher);
    // The browser keeps two pictures ahead, and draws hardly more than anybody wants.
    await new Promise<void>((resolve) => {
      const goOn = () => {
        clearTimeout(timer);
        pauses.delete(goOn);
        resolve();
      };
      const timer = setTimeout(goOn, 2000 / fastest() - MAKING_MS).unref();
      pauses.add(goOn);
    });
  }

  function follow(): void {
    const wishes = Array.from(watchers, ({ wish }) => wish);
    const wanted: FrameWish | undefined =
      guest && wishes.length > 0
        ? {
            fps: 0,
            maxWidth: Math.max(...wishes.map(({ maxWidth }) => Math.min(maxWidth, SIZE.w))),
            quality: Math.max(...wishes.map(({ quality }) => quality)),
          }
        : undefined;
    const isSame = streamed?.maxWidth === wanted?.maxWidth && streamed?.quality === wanted?.quality;
    for (const goOn of pauses) goOn();
    if (stop && isSame) return;
    stop?.();
    stop = wanted && guest?.stream((jpeg) => take(jpeg, wanted), wanted);
    streamed = wanted;
  }

  function end(watcher: Watcher): void {
    if (!watchers.delete(watcher)) return;
    clearTimeout(watcher.timer);
    watcher.next?.({ value: undefined, done: true });
    watcher.next = undefined;
    follow();
  }

  return {
    /** From now on this page is shown. */
    show(next: Guest | undefined): void {
      if (next === guest) return;
      stop?.();
      stop = undefined;
      guest = next;
      picture = undefined;
      follow();
    },

    isWatched: (): boolean => watchers.values().some(({ wish }) => wish.fps > 1),

    stream: (wish: Partial<FrameWish>, isOpen: () => boolean): AsyncIterable<Frame> => ({
      [Symbol.asyncIterator]() {
        const watcher: Watcher = { wish: boundedWish(wish), seen: -1, at: Number.NEGATIVE_INFINITY };
        if (isOpen()) {
          watchers.add(watcher);
          follow();
        }
        return {
          next: () =>
            new Promise((resolve) => {
              if (!watchers.has(watcher)) return resolve({ value: undefined, done: true });
              watcher.next = resolve;
              offer(watcher);
            }),
          async return() {
            end(watcher);
            return { value: undefined, done: true };
          },
        };
      },
    }),

    endAll(): void {
      for (const watcher of [...watchers]) end(watcher);
    },
  };
}
