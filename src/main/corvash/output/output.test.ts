/*
 * Tests output and diffs through the module's index. Most cases compare exact text; the generated
 * diffs are instead handed to `git apply`, which has to rebuild the new file from them.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import {
  type CodexChange,
  capOutput,
  diffFromChange,
  diffFromPatch,
  diffFromTexts,
  OUT_HEAD,
  OUT_TAIL,
  toolOutput,
} from './index.ts';

// In the third case an escape splits `TOKEN`, so it must be removed before redaction can recognise
// the word.
it.each([
  ['\x1b[31mred\x1b[0m word\x1b]0;title\x07\n\n', 'red word'],
  ['10%\r50%\r100%\r\ndone\r\n99%\r100%\r', '100%\ndone\n100%'],
  [[{ type: 'text', text: 'TOK\x1b[1mEN=abc' }, null, { type: 'image' }, { type: 'text', text: 'b' }], 'TOKEN=***\nb'],
  ['  \n', undefined],
])('shows the output %j', (content, shown) => expect(toolOutput(content)).toBe(shown));

it('redacts before it cuts, and cuts no character in two', () => {
  // These 8053 characters exceed the limit. Cut first, the tail would be bare `Z`s without the
  // `sk-` that marks them as a key.
  expect(toolOutput(`${' '.repeat(OUT_HEAD)}sk-${'Z'.repeat(OUT_TAIL + 50)}`)).not.toContain('Z');
  // Both cuts fall inside an emoji. The head shrinks to 2999 and the tail to 4999 of 8003 units,
  // which leaves 5 cut.
  const { text, cut } = capOutput(`${'a'.repeat(OUT_HEAD - 1)}😀-😀${'b'.repeat(OUT_TAIL - 1)}`);
  expect([text.isWellFormed(), cut, text.includes(' 5 ')]).toEqual([true, 5, true]);
});

it('writes diffs that git applies', () => {
  const sandbox = createSandbox();
  // A fixed seed gives the same texts on each run.
  let seed = 1;
  function random(below: number): number {
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  }
  for (let round = 0; round < 12; round++) {
    // Six possible texts for 60 lines force many repeats, which make matching lines ambiguous.
    const lines = Array.from({ length: 60 }, () => `line ${random(6)}`);
    // 0 drops the line, 1 puts `new` before it, 2 replaces it, and 3 to 23 keep it.
    const changed = lines.flatMap((line) => [[], ['new', line], ['other']][random(24)] ?? [line]);
    // Git and we count a last line feed differently, so the changes stay away from the end.
    const [before, after] = [lines, changed].map((text) => `first\n${text.join('\n')}\n1\n2\n3\n4\n`) as [
      string,
      string,
    ];
    sandbox.write({ 'home/a.txt': before });
    // Our diffs lack the final line feed that a patch file needs.
    const input = `${diffFromTexts('a.txt', before, after)}\n`;
    execFileSync('git', ['apply'], { cwd: sandbox.home, env: sandbox.env, input });
    expect(readFileSync(sandbox.path('home/a.txt'), 'utf8')).toBe(after);
  }
});

const HUNK = '@@ -1 +1 @@\n-x\n+y';

it.each<[CodexChange | null, string]>([
  [{ path: 'a', kind: { type: 'add' }, diff: 'hi\n' }, '--- /dev/null\n+++ b/a\n@@ -0,0 +1,1 @@\n+hi'],
  [{ path: 'a', kind: { type: 'delete' }, diff: 'x\ny' }, '--- a/a\n+++ /dev/null\n@@ -1,2 +0,0 @@\n-x\n-y'],
  [{ path: 'a', kind: { move_path: 'b' }, diff: `${HUNK}\n\n\nMoved to: b` }, `--- a/a\n+++ b/b\n${HUNK}`],
  [{ path: 'a', kind: { move_path: '.env' }, diff: `--- a/a\n${HUNK}` }, ''],
  [null, ''],
])('shows the change %j', (change, diff) => expect(diffFromChange(change)).toBe(diff));

it('clips a long diff, and shows none of a secret file', () => {
  // With two file headers and one hunk header, 697 lines make 700, so 100 are left out.
  const hunks = [{ lines: Array<string>(697).fill('+a') }];
  expect(diffFromPatch('a', hunks).split('\n').slice(599)).toEqual(['+a', '\\ … 省略了后面 100 行 …']);
  expect(diffFromPatch('/p/.npmrc', hunks) + diffFromTexts('id_rsa', 'a', 'b')).toBe('');
});
