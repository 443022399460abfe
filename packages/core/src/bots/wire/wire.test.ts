/*
 * Checks both directions of the screen's traffic: input events that clients send, and pictures
 * packed into binary messages. The table pairs each sent value with the exact event expected, or
 * null. The frame test packs a picture, reads it back, and then feeds the parser damaged or
 * foreign bytes.
 */
import { expect, it } from 'vitest';
import { type BotFrame, parseInputEvent, parseScreenFrame, screenFrameBytes } from './index.ts';

it.each([
  [{ t: 'mouse', kind: 'click', x: 0, y: 0 }, null],
  [{ t: 'mouse', kind: 'move', y: 0 }, null],
  [{ t: 'mouse', kind: 'move', x: Number.NaN, y: 0 }, null],
  [
    { t: 'mouse', kind: 'down', x: 1.2, y: -1, clicks: 7, button: 'fourth', mods: ['alt', 'super', 'alt'], more: 1 },
    { t: 'mouse', kind: 'down', x: 1, y: 0, clicks: 3, mods: ['alt'] },
  ],
  [
    { t: 'mouse', kind: 'wheel', x: 0, y: 0, clicks: 0, dy: -40, dx: '1', mods: ['super'] },
    { t: 'mouse', kind: 'wheel', x: 0, y: 0, clicks: 1, dy: -40 },
  ],
  [{ t: 'key', kind: 'down', key: 'a'.repeat(33) }, null],
  [
    { t: 'key', kind: 'up', key: 'a', code: 'a'.repeat(33) },
    { t: 'key', kind: 'up', key: 'a' },
  ],
  [{ t: 'text', text: 'a'.repeat(10_001) }, null],
  [
    { t: 'text', text: '字', mods: ['alt'] },
    { t: 'text', text: '字' },
  ],
  [[], null],
])('takes of %j only what makes an input event', (sent, event) => expect(parseInputEvent(sent)).toEqual(event));

it('carries a frame in one message, and takes nothing else for one', () => {
  // The character 一 takes three bytes in UTF-8, so a header length counted in characters would cut
  // the JSON short.
  const frame: BotFrame = { botId: 'b_一', n: 3, at: 5, w: 640, h: 400, jpeg: new Uint8Array([1, 2]) };
  const whole = screenFrameBytes(frame);
  expect(parseScreenFrame(whole)).toEqual(frame);
  expect(parseScreenFrame(screenFrameBytes({ ...frame, jpeg: new Uint8Array() }).buffer)?.jpeg).toHaveLength(0);
  // A view into a larger buffer, as sockets hand them out.
  expect(parseScreenFrame(Buffer.concat([Buffer.from('xyz'), whole]).subarray(3))).toEqual(frame);
  // The header alone is 46 bytes after the 4 leading ones, so 20 bytes end inside it.
  expect(parseScreenFrame(whole.subarray(0, 20))).toBeNull();
  expect(parseScreenFrame(new TextEncoder().encode('{"ev":{}}'))).toBeNull();
  // JSON keeps '640' a string, which the parser's number check refuses.
  expect(parseScreenFrame(screenFrameBytes({ ...frame, w: '640' as never }))).toBeNull();
});
