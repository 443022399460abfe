export interface DiffLine {
  /** Added, removed, unchanged, or a note such as a missing last line break. */
  k: '+' | '-' | ' ' | '\\';
  t: string;
  /** Line number in the old text. */
  a?: number;
  /** Line number in the new text. */
  b?: number;
}

export interface DiffHunk {
  head: string;
  lines: DiffLine[];
}

export interface DiffFile {
  path: string;
  kind: 'add' | 'delete' | 'update';
  added: number;
  removed: number;
  hunks: DiffHunk[];
}

const HUNK_HEAD = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;
const MISSING = '/dev/null';

function fileOf(oldLine: string, newLine: string): DiffFile {
  const [before, after] = [oldLine, newLine].map((line) => line.slice(4).split('\t', 1)[0]!.trimEnd());
  const kind = before === MISSING ? 'add' : after === MISSING ? 'delete' : 'update';
  const path = kind === 'delete' ? before!.replace(/^a\//, '') : after!.replace(/^b\//, '');
  return { path, kind, added: 0, removed: 0, hunks: [] };
}

/** The files of a unified diff, and the lines that belong to none of them. */
export function readUnifiedDiff(text: string): { files: DiffFile[]; skipped: string[] } {
  const lines = text.split('\n');
  const files: DiffFile[] = [];
  const skipped: string[] = [];
  const startsFile = (at: number) => lines[at]?.startsWith('--- ') && lines[at + 1]?.startsWith('+++ ');
  let [a, b, remainingOld, remainingNew] = [0, 0, 0, 0];

  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!;
    const file = files.at(-1);
    const hunk = file?.hunks.at(-1);
    if (hunk && line[0] === '\\') {
      hunk.lines.push({ k: '\\', t: line.slice(1).trim() });
      if (startsFile(at + 1)) remainingOld = remainingNew = 0;
    } else if (file && hunk && (remainingOld > 0 || remainingNew > 0)) {
      const k = line[0] === '+' || line[0] === '-' ? line[0] : ' ';
      hunk.lines.push({ k, t: line.slice(1), ...(k !== '+' && { a: a++ }), ...(k !== '-' && { b: b++ }) });
      if (k !== '+') remainingOld--;
      if (k !== '-') remainingNew--;
      if (k === '+') file.added++;
      if (k === '-') file.removed++;
    } else if (startsFile(at)) {
      files.push(fileOf(line, lines[++at]!));
    } else {
      const head = HUNK_HEAD.exec(line);
      if (file && head) {
        [a, b] = [Number(head[1]), Number(head[3])];
        [remainingOld, remainingNew] = [Number(head[2] ?? 1), Number(head[4] ?? 1)];
        file.hunks.push({ head: line, lines: [] });
      } else skipped.push(line);
    }
  }
  return { files, skipped };
}

/** Never fails: lines that fit no rule are left out. */
export const parseUnifiedDiff = (text: string): DiffFile[] => readUnifiedDiff(text).files;
