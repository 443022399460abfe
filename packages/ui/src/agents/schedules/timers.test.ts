/*
 * Checks the pure parts of the chat timers: which single step an idle chat's timer takes at a
 * fixed time, and how the text of the loop command is read. No clock or session is involved.
 */
import type { ChatTimer } from '@lumivane/core/channels';
import { expect, it } from 'vitest';
import { parseLoop } from './loop-syntax.ts';
import { timerStep } from './timer-step.ts';

/**
 * The cases run at time 100, so this wake-up is just due and the period's 90 is overdue.
 */
const wake = { at: 100, prompt: 'wake' };
const paced = { prompt: 'loop', until: 999, runs: 0 };
const periodic = { ...paced, every: 60, next: 90 };

// Columns: name, timer before, timer after (undefined means no step at all), and the parts of the
// message that matter. The overdue period moves to 100 + 60 = 160, not 90 + 60 = 150.
it.each<[string, ChatTimer, ChatTimer | undefined, object?]>([
  ['a wake-up that is not due waits', { wake: { ...wake, at: 101 }, loop: paced }, undefined],
  ['a wake-up is not the wish of the user', { wake }, {}, { auto: 'wake', text: 'wake', wish: undefined }],
  ['a period counts from now', { loop: periodic }, { loop: { ...periodic, next: 160, runs: 1 } }, { text: 'loop' }],
  ['a wake-up goes before the period', { wake, loop: periodic }, { loop: { ...periodic, runs: 1 } }, { text: 'wake' }],
  ['the end of a loop goes before both', { wake, loop: { ...periodic, until: 100 } }, { wake }],
  [
    'a model that sets the pace is reminded',
    { wake, loop: paced },
    { loop: { ...paced, runs: 1 } },
    { auto: 'loop', display: 'wake', wish: 'loop', text: expect.stringContaining('schedule_wakeup') },
  ],
  ['and its loop ends without a wake-up', { loop: paced }, {}],
])('%s', (_, timer, after, send) => {
  // toEqual ignores keys that hold undefined, so {} matches a timer whose wake and loop are both
  // cleared.
  expect(timerStep(timer, 100)).toEqual(after && { timer: after, send: send && expect.objectContaining(send) });
});

it('reads the loop command', () => {
  expect(parseLoop('10m look')).toEqual({ prompt: 'look', every: 600_000 });
  expect(parseLoop('2小时看看')).toEqual({ prompt: '看看', every: 7_200_000 });
  // A leading number without a unit belongs to the prompt, although "more" starts with an m.
  expect(parseLoop('3 more tests')).toEqual({ prompt: '3 more tests' });
  expect(parseLoop('stop the server if it hangs')).not.toBe('stop');
  for (const text of ['', '10m', '5s look', '2d look']) expect(() => parseLoop(text)).toThrow();
});
