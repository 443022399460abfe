/*
 * Plays frames into a stream on fake time, with a screenshot that takes `takes` milliseconds, and
 * compares what has been shown after each frame.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { createStream } from './stream.ts';

it('shows a small change of a resting page sharp at once, and movement as it comes', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let takes = 40;
  const { stream, hearFrame } = createStream({
    send: async () => ({}),
    isDense: () => true,
    screenshot: () => new Promise((done) => setTimeout(() => done(Buffer.from('sharp')), takes)),
  });
  const shown: string[] = [];
  stream(async (jpeg) => void shown.push(Buffer.from(jpeg).toString()));
  const frame = async (name: string, rest: number) => {
    hearFrame({ data: Buffer.from(name), sessionId: 1 });
    await vi.advanceTimersByTimeAsync(rest);
    return shown.splice(0);
  };
  expect(await frame('page', 500)).toEqual(['page', 'sharp']);
  expect(await frame('caret', 500)).toEqual(['sharp']);
  // The first frame is held back for 25 ms, but the next comes after 16 and replaces it. From then
  // on frames show at once.
  expect([await frame('scrolls', 16), await frame('on', 16), await frame('and on', 500)]).toEqual([
    [],
    ['on'],
    ['and on', 'sharp'],
  ]);
  // A slow computer shows what it has.
  takes = 300;
  // The 300 ms are known only once a picture has taken them, so the letter still waits and the
  // next frame does not.
  expect([await frame('letter', 500), await frame('next', 200)]).toEqual([['sharp'], ['next']]);
});
