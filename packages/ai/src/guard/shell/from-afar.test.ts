/*
 * Pins down both sides of `onlyReadOnly` without the Windows readings: command lines that must
 * pass and ones that must be refused.
 */
import { expect, it } from 'vitest';
import { onlyReadOnly } from './from-afar.ts';

// The `pnpm tsc` line sits on the limit: three words may follow `tsc`, one any other check.
it.each([
  'npm test',
  'npm run test',
  'pnpm tsc --noEmit -p .',
  'ls 2>&1 | head',
  'grep -r x . 2>/dev/null',
  'find . -name x',
  'cd sub && ls -la',
  'cat < file',
  'sleep 5 &',
  'git status; git log -3',
])('may be allowed from afar: %s', (command) => {
  expect(onlyReadOnly(command)).toBe(true);
});

// `\ls` and `"ls"` fail although `ls` passes, because a program word must be written plainly.
it.each([
  '',
  'rm -rf lib',
  'echo hi > f',
  'echo hi >&1X',
  'ls &> out',
  'ls $(touch x)',
  'ls `touch x`',
  "test -v 'a[$(touch x)]'",
  "printf -v 'a[`touch x`]' y",
  "find . '-delete'",
  'find . -{delete,print}',
  'rg --pre cmd x',
  'sort -oX a',
  'sort --o=X a',
  'uniq a X',
  "git diff '--output=X'",
  "git grep -nO'touch X' a",
  "git grep --open='touch X' a",
  'git -C . status',
  'git status; git push',
  'npm run build',
  'npm test -- --watch',
  'npx tsc',
  'FOO=1 ls',
  '/bin/ls',
  '"ls"',
  '\\ls',
  '(cd x; ls)',
  'env ls',
  'bash -c ls',
  'hostname evil',
  'ls\nShows the files',
])('needs the computer: %s', (command) => {
  expect(onlyReadOnly(command)).toBe(false);
});
