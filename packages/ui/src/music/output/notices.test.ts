/*
 * Checks how engine reports become messages and how the list of outputs follows them. Each table
 * row gives a report, the toasts due at once, and the message that waits for a possible switch.
 */
import { expect, test } from 'vitest';
import { type OutputReport, outputDeviceNotices } from './notices.ts';

const speakers = { id: 's', name: '音箱' };
const headset = { id: 'h', name: '耳机' };

test.each<[string, OutputReport, string[], string | null]>([
  ['one that goes', { lost: 'h', removed: [headset] }, [], '输出设备「耳机」没了，换到系统默认'],
  [
    'one that goes and is replaced',
    { lost: 'h', switched: { to: { deviceName: '音箱' }, fallback: true } },
    ['已退回系统默认输出「音箱」'],
    null,
  ],
  [
    'one that is back',
    { switched: { to: { deviceName: '耳机' }, reason: 'recover', fallback: true } },
    ['输出设备回来了，已恢复到「耳机」'],
    null,
  ],
  [
    'a failure while it plays',
    { switchFailed: { running: true, error: 'x' } },
    ['换输出设备没成功（x），还在原来的设备上'],
    null,
  ],
  ['another default', { rerouted: 's' }, ['系统默认输出换成了「音箱」，已跟过去'], null],
])('tells of %s', (_, report, toasts, deferred) => {
  // Both devices are known beforehand, so a report that carries only an id can still be told by
  // name.
  expect(outputDeviceNotices(report, [speakers, headset])).toMatchObject({ toasts, deferred });
});

test('keeps the list of outputs', () => {
  const after = (report: OutputReport, before: (typeof speakers)[] | null) =>
    outputDeviceNotices(report, before).devices;
  // The speakers are known already, so adding them again must not list them twice.
  expect(after({ removed: [headset], added: [speakers] }, [speakers, headset])).toEqual([speakers]);
  // Additions alone can't make a full list.
  expect(after({ added: [speakers] }, null)).toBeNull();
  expect(after({ all: [headset] }, [speakers])).toEqual([headset]);
});
