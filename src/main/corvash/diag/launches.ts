// How each executable was last started, and what it complained of. Its input and output never come here.
import { KEY_BLOCK_BEGIN, KEY_BLOCK_END } from '../secrets/index.ts';
import { maskArgs, scrub } from './scrub.ts';

export const STDERR_KEEP = 4096;
const PEND_MAX = 2048;
const CARRY = 128;
const LINE_END = /(?=\n)/;

export interface Launch {
  at: number;
  /** Masked. */
  args: string[];
}

export type DiagSink = (kind: string, data: Record<string, unknown>) => void;

interface ErrorOutput {
  /** Scrubbed. */
  tail: string;
  /** The unfinished line, raw. */
  held: string;
  /** A secret has begun, and all output is dropped up to this. */
  secretEnd?: RegExp;
}

const launches = new Map<string, Launch>();
const outputs = new Map<string, ErrorOutput>();
let sink: DiagSink | undefined;

export function setDiagSink(next: DiagSink): void {
  sink = next;
}

export function resetDiagRecord(): void {
  launches.clear();
  outputs.clear();
  sink = undefined;
}

/** Call it for every process of a shell, with the path that detection found. */
export function noteLaunch(path: string, args: readonly string[], at = Date.now()): void {
  const launch = { at, args: maskArgs(args) };
  launches.set(path, launch);
  // A key block that an earlier process left open must not silence this one.
  const output = outputs.get(path);
  if (output?.secretEnd) outputs.set(path, { tail: output.tail, held: '' });
  sink?.('launch', { shell: path, args: launch.args });
}

/** What may go out now, and what must wait for more. No cut falls inside a secret. */
function split(text: string): { ready: string } & Omit<ErrorOutput, 'tail'> {
  const blocks = text.split(KEY_BLOCK_BEGIN);
  const last = blocks.at(-1)!;
  if (blocks.length > 1 && !KEY_BLOCK_END.test(last)) {
    return { ready: text, held: last.slice(-CARRY), secretEnd: KEY_BLOCK_END };
  }
  const blockEnd = blocks.length > 1 ? KEY_BLOCK_END.exec(last)! : undefined;
  const afterBlock = blockEnd ? text.length - last.length + blockEnd.index + blockEnd[0].length : 0;
  const lineStart = Math.max(text.lastIndexOf('\n') + 1, afterBlock);
  const line = text.slice(lineStart);
  if (line.length <= PEND_MAX) return { ready: text.slice(0, lineStart), held: line };
  const held = line.slice(-CARRY);
  const isSafeCut = scrub(line.slice(0, -CARRY)) + scrub(held) === scrub(line);
  return isSafeCut ? { ready: text.slice(0, -CARRY), held } : { ready: text, held: '', secretEnd: LINE_END };
}

/** Call it with every piece of a process's error output. */
export function noteStderr(path: string, piece: string): void {
  const output = outputs.get(path) ?? { tail: '', held: '' };
  let text = output.held + piece;
  if (output.secretEnd) {
    const end = output.secretEnd.exec(text);
    output.held = text.slice(-CARRY);
    if (!end) return;
    text = text.slice(end.index + end[0].length);
  }
  const { ready, ...waiting } = split(text);
  const clean = scrub(ready);
  outputs.set(path, { tail: (output.tail + clean).slice(-STDERR_KEEP), ...waiting });
  if (clean) sink?.('stderr', { shell: path, text: clean });
}

export const lastLaunch = (path: string): Launch | undefined => launches.get(path);

export function stderrTail(path: string): string {
  const { tail = '', held = '', secretEnd } = outputs.get(path) ?? {};
  return (tail + (secretEnd ? '' : scrub(held))).slice(-STDERR_KEEP);
}

/** Lines of noise may hold a conversation's words, and those of a spawn the unmasked arguments. */
export const diagLogWanted = (parts: readonly unknown[]): boolean =>
  !parts.slice(0, 2).some((part) => /noise|-spawn$/.test(String(part ?? '')));
