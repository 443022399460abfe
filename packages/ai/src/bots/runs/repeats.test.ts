import { expect, it } from 'vitest';
import { createRepeats } from './repeats.ts';

const SECOND = 1000;

it.each([
  ['the same call', ['a'], SECOND, 6],
  ['two calls in turn', ['a', 'b'], SECOND, 60],
  ['two calls in turn, with a wait between them', ['sleep', 'look'], 20 * SECOND, undefined],
  ['many different calls', [...'abcdefghi'], SECOND, undefined],
])('tells when a run only repeats itself: %s', (_, calls, pause, expected) => {
  let now = 0;
  const repeats = createRepeats(() => now);
  let stopped: number | undefined;
  for (let n = 0; n < 200 && stopped === undefined; n++) {
    now += pause;
    if (repeats(calls[n % calls.length]!)) stopped = n + 1;
  }
  expect(stopped).toBe(expected);
});
