/*
 * Tests the reading of unified diffs and the comparison of two texts. Both yield hunks, which are
 * flattened into short strings, so one expected list checks marks, text and the numbering of both
 * sides together.
 */
import { expect, test } from 'vitest';
import { compareTexts } from './compare.ts';
import { type DiffHunk, parseUnifiedDiff, readUnifiedDiff } from './unified-diff.ts';

const rows = (hunks: DiffHunk[]) =>
  hunks.map(({ lines }) => lines.map(({ k, t, a, b }) => `${a ?? ''},${b ?? ''}${k}${t}`));

// Expected lists alternate between a file's summary (kind, path, added, removed) and its hunks. A
// count left out means one line, so the surplus +c is dropped. Within the counts, a line starting
// with three dashes is a removed line and no header. A note directly before a new header ends the
// hunk early, even with lines still due.
test.each([
  ['a new file', '--- /dev/null\n+++ b/a/x\n@@ -0,0 +1,2 @@\n+one\n+two\n', ['add a/x 2 0', [[',1+one', ',2+two']]]],
  ['a deleted file', '--- a/x\n+++ /dev/null\n@@ -1 +0,0 @@\n-one', ['delete x 0 1', [['1,-one']]]],
  ['counts left out', 'diff x\n--- a/x\n+++ b/x\n@@ -4 +5 @@\n-a\n+b\n+c', ['update x 1 1', [['4,-a', ',5+b']]]],
  [
    'body lines that look like a header',
    '--- a/x\n+++ b/x\n@@ -1,2 +1,2 @@\n--- a/y\n+++ b/y\n\n\\ No newline',
    ['update x 1 1', [['1,--- a/y', ',1+++ b/y', '2,2 ', ',\\No newline']]],
  ],
  [
    'a file that is cut short by a note',
    '--- a/x\n+++ b/x\n@@ -1,9 +1,9 @@\n-a\n\\ cut\n--- a/y\n+++ b/y\n@@ -1 +1 @@\n b',
    ['update x 0 1', [['1,-a', ',\\cut']], 'update y 0 0', [['1,1 b']]],
  ],
  ['no header', '@@ -1 +1 @@\n-a\n+b', []],
])('a unified diff with %s', (_, text, expected) => {
  const files = parseUnifiedDiff(text);
  expect(files.flatMap((f) => [`${f.kind} ${f.path} ${f.added} ${f.removed}`, rows(f.hunks)])).toEqual(expected);
});

test('lines beyond the counts of a hunk are handed back, so that a card can still show them', () => {
  // The first line comes before any header, and the hunk's single new line is already used up by
  // +b.
  expect(readUnifiedDiff('why\n--- a/x\n+++ b/x\n@@ -1 +1 @@\n-a\n+b\n+hidden').skipped).toEqual(['why', '+hidden']);
});

test('two texts are compared with three lines around each change, and near changes share a hunk', () => {
  const before = Array.from({ length: 22 }, (_, at) => `${at + 1}\n`).join('');
  const after = before.replace('\n2\n', '\n2\nnew\n').replace('\n6\n', '\n').replace('\n21\n', '\nx\n');
  expect(rows(compareTexts(before, after))).toEqual([
    ['1,1 1', '2,2 2', ',3+new', '3,4 3', '4,5 4', '5,6 5', '6,-6', '7,7 7', '8,8 8', '9,9 9'],
    ['18,18 18', '19,19 19', '20,20 20', '21,-21', ',21+x', '22,22 22'],
  ]);
  expect(rows(compareTexts('', 'a\nb\n'))).toEqual([[',1+a', ',2+b']]);
  // Only the line ending differs. It is not part of the shown text, so both rows read a.
  expect(rows(compareTexts('a\r\n', 'a\n'))).toEqual([['1,-a', ',1+a']]);
  expect(compareTexts(before, before)).toEqual([]);
});
