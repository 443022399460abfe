/*
 * Turns a tool's raw result into the text to show. `toolOutput` joins the text blocks, cleans and
 * redacts them, and then cuts the middle; that order keeps a cut from hiding part of a secret from
 * redaction.
 */
import { tx } from '@lumivane/core/i18n';
import { withoutEscapes } from '@lumivane/core/text';
import { redactOutput } from '../secrets/index.ts';

/**
 * Lengths are in UTF-16 units; up to 8000 in total stay uncut.
 */
export const OUT_HEAD = 3000;
export const OUT_TAIL = 5000;
export const LIVE_TAIL = 65_536;

/** A progress bar may end with a carriage return. */
const lastState = (line: string) => line.split('\r').findLast(Boolean) ?? '';

export function cleanOutput(text: string): string {
  const plain = withoutEscapes(text);
  // `50%\r100%\r` becomes `100%`, and the carriage return of a Windows line end goes the same way.
  return redactOutput(plain.includes('\r') ? plain.split('\n').map(lastState).join('\n') : plain);
}

/**
 * `codePointAt` exceeds 0xffff only if a whole pair starts just before `at`. At 0 it finds
 * nothing, which counts as no split.
 */
export const splitsPair = (text: string, at: number): boolean => (text.codePointAt(at - 1) ?? 0) > 0xffff;

export function tailOf(text: string, length = LIVE_TAIL): string {
  const from = Math.max(0, text.length - length);
  // Moves forward past half a pair, so the tail may be one unit short.
  return text.slice(splitsPair(text, from) ? from + 1 : from);
}

export function capOutput(text: string): { text: string; cut: number } {
  if (text.length <= OUT_HEAD + OUT_TAIL) return { text, cut: 0 };
  const head = text.slice(0, splitsPair(text, OUT_HEAD) ? OUT_HEAD - 1 : OUT_HEAD);
  const tail = tailOf(text, OUT_TAIL);
  // Counted from the real parts, as either may have shrunk by one.
  const cut = text.length - head.length - tail.length;
  return { text: `${head}\n${tx('… 省略了中间 {n} 个字符 …', { n: cut })}\n${tail}`, cut };
}

/** A text, or the text blocks of a tool's result. */
export function contentText(content: unknown): string {
  if (!Array.isArray(content)) return typeof content === 'string' ? content : '';
  return content
    .flatMap((block) => (block?.type === 'text' && typeof block.text === 'string' ? block.text : []))
    .join('\n');
}

export const toolOutput = (content: unknown): string | undefined =>
  capOutput(cleanOutput(contentText(content)).trimEnd()).text || undefined;
