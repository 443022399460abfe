import { mt } from '@lumivane/core/i18n';
import { plainTerminalText } from '@lumivane/core/text';

/** Of a long text the end says most: a test run or a build names its failures there. */
const BEGINNING = 0.25;
/** So much may go to begin and end with whole lines. */
const MAX_LINE_REST = 500;

/** A line that is still written over is cleaned whenever it has grown by so much. */
const MAX_OPEN_LINE = 50_000;

/** Hands a command's output on as a terminal leaves it: without colours, and with the last state of a progress bar. */
export function createPlainOutput(add: (text: string) => void) {
  let open = '';
  return {
    write(text: string): void {
      open += text;
      const lines = open.lastIndexOf('\n') + 1;
      if (lines > 0) add(plainTerminalText(open.slice(0, lines)));
      open = open.slice(lines);
      if (open.length <= MAX_OPEN_LINE) return;
      const passes = open.lastIndexOf('\r');
      if (passes > 0) open = plainTerminalText(open.slice(0, passes)) + open.slice(passes);
      if (open.length <= MAX_OPEN_LINE) return;
      add(plainTerminalText(open));
      open = '';
    },
    end(): void {
      add(plainTerminalText(open));
      open = '';
    },
  };
}

/** The beginning and the end of a text of any length, in about `size` characters each. */
export function createExcerpt(size: number) {
  let head = '';
  let tail = '';
  let length = 0;

  function cut(limit: number): string {
    const begin = Math.floor(limit * BEGINNING);
    const lineEnd = head.lastIndexOf('\n', begin - 1) + 1;
    const first = head.slice(0, begin - lineEnd <= MAX_LINE_REST ? lineEnd : begin);
    const end = (head + tail).slice(first.length - limit);
    const lineStart = end.indexOf('\n') + 1;
    const last = end.slice(lineStart <= MAX_LINE_REST ? lineStart : 0);
    const count = length - first.length - last.length;
    const gap = mt(`…（省略了中间的 ${count} 个字符）…`, `…(${count} characters in the middle left out)…`);
    return `${first.toWellFormed().trimEnd()}\n${gap}\n${last.toWellFormed()}`;
  }

  return {
    add(text: string): void {
      length += text.length;
      const room = size - head.length;
      head += text.slice(0, room);
      tail += text.slice(room);
      if (tail.length > 4 * size) tail = tail.slice(-size);
    },
    length: (): number => length,
    text: (limit = size): string => (length <= limit ? head + tail : cut(limit)),
  };
}
