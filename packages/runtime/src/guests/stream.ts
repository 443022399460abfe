import { setTimeout as sleep } from 'node:timers/promises';
import type { Fields } from '../browser/index.ts';
import type { Guest } from './types.ts';

/** Milliseconds without a new frame. */
const SHARP_AFTER = 200;
/** The same, after which a frame is no movement's first one. */
const ALONE_AFTER = 25;
/** Milliseconds that a sharp picture may take for a change to wait for it. */
const SOON = 100;
const START_TRIES = 100;

interface Source {
  send: Guest['send'];
  isDense(): boolean;
  screenshot(format: string, quality: number): Promise<Buffer>;
}

/** Frames have single density, which keeps them flowing; a sharp picture follows when all is still. */
export function createStream({ send, isDense, screenshot }: Source) {
  let onFrame: ((params: Fields) => void) | undefined;

  const stream: Guest['stream'] = (show, { quality = 85, maxWidth, ahead = 2 } = {}) => {
    let last: Buffer | undefined;
    let resting: NodeJS.Timeout | undefined;
    let isSharp = false;
    let isQuick = true;

    async function sharpen(): Promise<void> {
      const before = last;
      const start = performance.now();
      const jpeg = await screenshot('jpeg', 90);
      isQuick = performance.now() - start < SOON;
      if (last !== before || onFrame !== own) return;
      isSharp = true;
      await show(jpeg);
    }

    async function take(data: Buffer): Promise<void> {
      // A caret that blinks, or a letter, would blur the whole page for a moment.
      const waits = isSharp && isQuick && isDense();
      isSharp = false;
      last = data;
      clearTimeout(resting);
      const finish = () => sharpen().catch(() => (waits ? show(data) : undefined));
      if (isDense()) resting = setTimeout(finish, waits ? ALONE_AFTER : SHARP_AFTER);
      if (!waits) await show(data);
    }

    async function own({ data, sessionId }: Fields): Promise<void> {
      // Taking the sharp picture makes the same frame come again.
      if (!last?.equals(data)) await take(data);
      await send('Page.screencastFrameAck', { sessionId }).catch(() => {});
    }

    onFrame = own;
    const options = { format: 'jpeg', quality, maxWidth, maxFramesInFlight: ahead, sendLastFrame: true };
    // It is refused while the page passes from one document to the next.
    void (async () => {
      for (let tries = 0; tries < START_TRIES && onFrame === own; tries++)
        if (await send('Page.startScreencast', options).catch(() => sleep(100, null))) return;
    })();
    return () => {
      clearTimeout(resting);
      if (onFrame !== own) return;
      onFrame = undefined;
      send('Page.stopScreencast').catch(() => {});
    };
  };
  return { stream, hearFrame: (params: Fields) => onFrame?.(params) };
}
