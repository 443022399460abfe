/*
 * Checks that a record becomes one short line, that a full log shrinks without breaking a line,
 * and that a failing write stays unheard.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setFolder } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { alog } from './index.ts';
import { appendRecord } from './log-file.ts';

it('writes a record as one short line', () => {
  const file = join(homedir(), 'logs', 'one.log');
  // The first three parts and their spaces take 12 of the 800 characters, which leaves 788.
  appendRecord(file, ['a\r\n  b', { n: 1 }, 'word '.repeat(500)]);
  expect(readFileSync(file, 'utf8')).toMatch(/^\d{4}-\S+\.\d{3}Z a b \{"n":1\} [word ]{788}\n$/);
});

it('halves a full log by its bytes, at the start of a line', () => {
  const file = join(homedir(), 'full.log');
  // Each line has 10 bytes, so the file has 1,000,010, just past the limit.
  writeFileSync(file, '出错了\n'.repeat(100_001));
  appendRecord(file, ['new']);
  expect(statSync(file).size).toBeLessThan(500_100);
  expect(readFileSync(file, 'utf8')).toMatch(/^出错了\n[\s\S]* new\n$/);
});

it('does not fail where it cannot write', () => {
  const file = join(homedir(), 'not a folder');
  writeFileSync(file, '');
  setFolder('userData', file);
  expect(() => alog('a')).not.toThrow();
});
