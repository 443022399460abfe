import { fingerprint } from './hash.ts';

/** What turns one text into another: `text` takes the place of its characters from `start` to `end`. */
export interface Splice {
  /** The fingerprint of the text that it fits. */
  former: string;
  start: number;
  end: number;
  text: string;
}

/** Whole blocks are compared far faster than single characters. */
const BLOCK = 4096;

export function spliceBetween(former: string, next: string): Splice {
  const shortest = Math.min(former.length, next.length);
  let [head, tail] = [0, 0];
  const block = (text: string, at: number) => text.slice(at, at + BLOCK);
  const lastBlock = (text: string) => block(text, text.length - tail - BLOCK);
  while (head + BLOCK <= shortest && block(former, head) === block(next, head)) head += BLOCK;
  while (head + tail + BLOCK <= shortest && lastBlock(former) === lastBlock(next)) tail += BLOCK;
  const text = next.slice(head, next.length - tail);
  return { former: fingerprint(former), start: head, end: former.length - tail, text };
}

/** Null for a text that the splice was not made for. */
export const applySplice = (text: string, splice: Splice): string | null =>
  fingerprint(text) === splice.former ? text.slice(0, splice.start) + splice.text + text.slice(splice.end) : null;
