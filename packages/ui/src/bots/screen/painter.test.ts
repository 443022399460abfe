/*
 * Tests `framePainter` with a fake canvas and a decoder that finishes only on demand. `painting`
 * queues each decode as a function, and `decoded` completes the oldest one, so a test decides
 * which frames arrive while another is being decoded.
 */
import type { BotFrame } from '@lumivane/core/bots';
import { expect, it } from 'vitest';
import { framePainter } from './painter.ts';

const frame = (at: number): BotFrame => ({ botId: 'b', n: at, at, w: 1, h: 1, jpeg: new Uint8Array() });

function painting() {
  const drawn: number[] = [];
  const decoding: (() => void)[] = [];
  const canvas = { width: 0, height: 0, getContext: () => ({ drawImage() {} }) } as unknown as HTMLCanvasElement;
  const paint = framePainter(
    canvas,
    ({ at }) => drawn.push(at),
    ({ n }: BotFrame) =>
      new Promise((done, fail) => {
        // The width repeats the frame's number, so the canvas width tells which frame was drawn
        // last. Number 13 stands for a frame that fails to decode.
        const picture = { image: {} as CanvasImageSource, width: n, height: 1, close() {} };
        decoding.push(() => (n === 13 ? fail(new Error('No picture')) : done(picture)));
      }),
  );
  const decoded = async () => {
    decoding.shift()?.();
    // A timer runs after the pending promise callbacks, so the painter has finished its step by
    // then.
    await new Promise((done) => setTimeout(done));
  };
  return { drawn, canvas, paint, decoded, waiting: () => decoding.length };
}

it('draws the newest of the frames that come while one is decoded, and never goes back', async () => {
  const { drawn, canvas, paint, decoded, waiting } = painting();
  // Frame 5 starts decoding at once. 6 waits, 9 replaces it, and 8 and 7 are older than 9 and are
  // dropped.
  for (const at of [5, 6, 9, 8, 7]) paint(frame(at));
  expect(waiting()).toBe(1);
  await decoded();
  await decoded();
  paint(frame(6));
  expect([drawn, canvas.width, waiting()]).toEqual([[5, 9], 9, 0]);
});

it('skips what is no picture, and draws nothing once stopped', async () => {
  const { drawn, paint, decoded } = painting();
  paint(frame(13));
  paint(frame(14));
  await decoded();
  await decoded();
  paint(frame(15));
  paint(frame(16));
  paint.stop();
  await decoded();
  await decoded();
  expect(drawn).toEqual([14]);
});
