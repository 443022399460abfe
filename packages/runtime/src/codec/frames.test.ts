/*
 * Sends messages through toFrames and a frameReader and compares what comes out with what went in.
 * The table runs from plain records to values that JSON alone would lose or confuse. The other
 * tests cover the borders between messages, the sharing of bytes and the refusal of functions.
 */
import { expect, it } from 'vitest';
import { frameReader, toFrames } from './index.ts';

/**
 * One reader takes the frames of all messages in order, as on a single socket, so bytes left over
 * from one message would show in the next.
 */
function carry(...messages: unknown[]): unknown[] {
  const arrived: unknown[] = [];
  const read = frameReader((message) => arrived.push(message));
  for (const frame of messages.flatMap(toFrames)) read(frame);
  return arrived;
}

it.each<[string, unknown]>([
  ['plain records', { title: '卡片 "$" \ud800', list: [1, null, true, 'x'], deep: { a: { b: [] } } }],
  ['missing values beside null', { a: undefined, b: null, c: [undefined, null] }],
  ['numbers that JSON loses', [Number.NaN, Number.POSITIVE_INFINITY, -0, 2n ** 80n]],
  [
    'dates, maps and sets',
    {
      at: new Date(5),
      of: new Map<unknown, unknown>([
        ['k', { n: undefined }],
        [[1], 2],
      ]),
      in: new Set([[1]]),
    },
  ],
  [
    'byte arrays',
    { small: new Uint8Array([1, 2]), none: new Uint8Array(), wide: new Float64Array([0.5]), raw: new ArrayBuffer(3) },
  ],
  ['records that look like the codec’s own', { $: ['none'], in: { $: 1, x: undefined } }],
  ['a key named __proto__', JSON.parse('{"__proto__": {"x": 1}, "y": 2}')],
])('carries %s', (_, value) => {
  const [result] = carry([value, 'end']);
  // Unlike toEqual, toStrictEqual tells a key that holds undefined from a missing key.
  expect(result).toStrictEqual([value, 'end']);
});

it('keeps several messages with bytes apart and copies no bytes', () => {
  const bytes = new Uint8Array([1, 2, 3]);
  const [, sent] = toFrames(['call', bytes]);
  expect((sent as Uint8Array).buffer).toBe(bytes.buffer);
  expect(carry(['a', bytes], ['b'], ['c', [bytes, bytes]])).toEqual([['a', bytes], ['b'], ['c', [bytes, bytes]]]);
});

it('refuses what cannot be copied', () => {
  expect(() => toFrames({ run: () => {} })).toThrow("A function can't be sent");
});
