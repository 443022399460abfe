// Unified diffs without a final line feed. A secret file never gets one.
import { isSecretPath } from '@lumivane/ai/guard';
import { tx } from '@lumivane/core/i18n';
import { lineDiff, lineHunks } from '@lumivane/core/text';
import { redactTokens } from '../secrets/index.ts';

/**
 * Starts and counts may be missing; `hunkLines` then uses 1 for a start and counts the lines
 * itself.
 */
export interface PatchHunk {
  oldStart?: number;
  oldLines?: number;
  newStart?: number;
  newLines?: number;
  /** Each begins with its mark. */
  lines?: string[];
}

export interface CodexChange {
  path?: string;
  kind?: { type?: 'add' | 'delete' | 'update'; move_path?: string | null };
  /** Hunks without a file header; of an added file its whole content. */
  diff?: string;
}

const CONTEXT = 3;

export function clipDiff(diff: string, limit = 600): string {
  // Redaction sees the whole text, before the cut could split a token.
  const lines = redactTokens(diff).split('\n');
  // `splice` leaves the first `limit` lines in place and returns the rest: of 700 lines, 600 stay
  // and 100 are counted.
  const rest = lines.splice(limit).length;
  return [...lines, ...(rest > 0 ? [`\\ ${tx('… 省略了后面 {n} 行 …', { n: rest })}`] : [])].join('\n');
}

/** A line break in a name could pass for lines of the change. */
const named = (side: string, path: string | null) =>
  path === null ? '/dev/null' : side + path.replace(/[\r\n]/g, '\ufffd');

/**
 * Either name being secret empties the diff, so a move is covered from both ends. A null name
 * stands for the side where the file doesn't exist.
 */
const fileDiff = (from: string | null, to: string | null, body: string[]): string =>
  [from, to].some((path) => path && isSecretPath(path))
    ? ''
    : clipDiff([`--- ${named('a/', from)}`, `+++ ${named('b/', to)}`, ...body].join('\n'));

function hunkLines(hunk: PatchHunk | null): string[] {
  const lines = Array.isArray(hunk?.lines) ? hunk.lines.map(String) : [];
  // `other` is the mark of the opposite side. For `-x`, `+y` and ` z`, the old side skips `+y` and
  // counts 2; the new side skips `-x` and also counts 2.
  const side = (start: number | undefined, count: number | undefined, other: string) =>
    `${start ?? 1},${count ?? lines.filter((line) => line[0] !== other && line[0] !== '\\').length}`;
  return [
    `@@ -${side(hunk?.oldStart, hunk?.oldLines, '+')} +${side(hunk?.newStart, hunk?.newLines, '-')} @@`,
    ...lines,
  ];
}

export const diffFromPatch = (path: string, hunks: PatchHunk[], kind: 'add' | 'update' = 'update'): string =>
  fileDiff(kind === 'add' ? null : path, path, Array.isArray(hunks) ? hunks.flatMap(hunkLines) : []);

export function diffFromTexts(path: string, before: string, after: string): string {
  const hunks = lineHunks(lineDiff(before, after), CONTEXT).map(({ lines }) => ({
    oldStart: lines.find(({ a }) => a)?.a ?? 0,
    newStart: lines.find(({ b }) => b)?.b ?? 0,
    lines: lines.map(({ kind, text }) => kind + text),
  }));
  return hunks.length > 0 ? diffFromPatch(path, hunks) : '';
}

export function diffWhole(path: string, text: string, kind: 'add' | 'delete'): string {
  const lines = text ? text.replace(/\n$/, '').split('\n') : [];
  // Two lines give `1,2`; an empty file gives `0,0`.
  const range = `${Math.min(1, lines.length)},${lines.length}`;
  return kind === 'add'
    ? fileDiff(null, path, [`@@ -0,0 +${range} @@`, ...lines.map((line) => `+${line}`)])
    : fileDiff(path, null, [`@@ -${range} +0,0 @@`, ...lines.map((line) => `-${line}`)]);
}

function withoutLastBreaks(text: string): string {
  let end = text.length;
  while (text[end - 1] === '\n') end--;
  return text.slice(0, end);
}

export function diffFromChange(change: CodexChange | null | undefined): string {
  // Fields of a wrong type become empty texts, so the checks below can rely on strings.
  const [path = '', moved = '', content = ''] = [change?.path, change?.kind?.move_path, change?.diff].map((field) =>
    typeof field === 'string' ? field : '',
  );
  const type = change?.kind?.type;
  // Needed here as well as in `fileDiff`, because a diff with its own header goes straight to
  // `clipDiff`.
  if (isSecretPath(path) || isSecretPath(moved)) return '';
  // A deletion without a hunk header carries the file's content, not a diff, so its lines still
  // need their marks.
  if (type === 'add' || (type === 'delete' && !/^@@/m.test(content))) return diffWhole(path, content, type);
  // Codex ends the diff of a move with a remark.
  const hunks = withoutLastBreaks(moved ? content.replace(/(?:^|\n)Moved to: .*\n?$/, '') : content);
  if (type === 'delete') return fileDiff(path, null, [hunks]);
  // It already names its files; a second header would be wrong.
  if (/^(?:---|diff )/.test(hunks)) return clipDiff(hunks);
  // A move without changed lines has no hunks and gives an empty text.
  return hunks.trim() ? fileDiff(path, moved || path, [hunks]) : '';
}
