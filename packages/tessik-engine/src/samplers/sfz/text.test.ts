/*
 * Feeds the instrument reader texts that would cost a careless parser very much time, and asks for
 * at least one region each within bounded processor time. A second test has an instrument include
 * a link to an endless device, and expects the regions around it to survive.
 */
import { symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../../tests/harness/folder.ts';
import { readSfz } from './index.ts';

const MANY = 400_000;
/**
 * Each variable is two of the one before, so $V40 would be 8 × 2^40 characters long if nothing
 * bounded the filled text.
 */
const doubled = Array.from({ length: 40 }, (_, step) => `#define $V${step + 1} $V${step}$V${step}`).join('\n');

const manyOpcodes = Array.from({ length: 50_000 }, (_, index) => `xfin_locc${index}=1`).join(' ');

it.each([
  ['spaces in a value', `<region>sample=a${' '.repeat(MANY)}b`],
  ['one long word', `<region>sample=a ${'w'.repeat(MANY)}`],
  ['comments that never end', `<region>sample=a\n${'/*'.repeat(MANY)}`],
  ['a long name for a variable', `<region>sample=a\n$${'w'.repeat(MANY)}`],
  ['variables that double each other', `#define $V0 aaaaaaaa\n${doubled}\n<region>sample=a\n$V40`],
  ['many regions that inherit much', `<global>${manyOpcodes}\n${'<region>sample=a\n'.repeat(60_000)}`],
  ['many regions', '<region>sample=a volume=1 lfo1_freq=1 lfo1_pitch=9\n'.repeat(60_000)],
  ['a file that includes itself', `<region>sample=a\n${'#include "a.sfz"\n'.repeat(1000)}`],
])('reads an instrument with %s at once', (_, text) => {
  const folder = folderWith({ 'a.sfz': text });
  const before = process.threadCpuUsage();
  expect(readSfz(join(folder, 'a.sfz')).regions.length).toBeGreaterThan(0);
  // Microseconds become milliseconds here: five seconds of this thread's own work, whatever else
  // keeps the machine busy.
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(5000);
});

it.skipIf(process.platform === 'win32')('includes no device, which has no end', async () => {
  const folder = folderWith({
    'a.sfz': '<region>sample=a.wav key=60\n#include "zero.sfz"\n<region>sample=my b.wav key=61',
  });
  await symlink('/dev/zero', join(folder, 'zero.sfz'));
  // The second region stands after the include, so it shows that reading goes on.
  expect(readSfz(join(folder, 'a.sfz')).regions).toMatchObject([
    { path: join(folder, 'a.wav'), rootKey: 60 },
    { path: join(folder, 'my b.wav'), lowKey: 61 },
  ]);
});
