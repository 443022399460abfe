/** Thrown for all that does not have the plain form for sure. */
export const UNSURE = new Error('not the plain form');

const BLANK = 32;
const LINE_FEED = 10;

const KEY = /[A-Za-z_\u4e00-\u9fff][\w\-\u4e00-\u9fff]*(?=:(?:[ \n]|$))/y;
const DOUBLE_QUOTED = /^"(?:[^"\\\0-\x1f\x7f-\x9f]|\\(?:["\\/bfnrt]|u[0-9a-fA-F]{4}))*"$/;
const SINGLE_QUOTED = /^'(?:[^'\0-\x1f\x7f-\x9f]|'')*'$/;
const SIMPLE_NUMBER = /^-?(?:0|[1-9][0-9]{0,14})(?:\.[0-9]{1,17})?$/;
/** A date, or the start of a text that is surely no number and nothing that YAML gives a meaning by its first character. */
const PLAIN_START = /^(?:[0-9].*[^0-9a-fxo.+-]|\d{4}-\d\d-\d\d$|-?[^\s\-?:,[\]{}#&*!|>'"%@`.+0-9~])/i;
const WORD = /^(?:null|true|false)$/i;
/** What ends a plain text, or can only stand in quotes. */
const NOT_PLAIN = /[\0-\x1f\x7f-\x9f\ufeff]|:(?: |$)| #| $/;

/** Whether a text of one line is written without quotes. */
export const isPlainText = (text: string): boolean =>
  PLAIN_START.test(text) && !WORD.test(text) && !NOT_PLAIN.test(text) && text.isWellFormed();

export function isPlainKey(key: string): boolean {
  KEY.lastIndex = 0;
  return KEY.exec(`${key}:`)?.[0] === key && !WORD.test(key) && key.length < 100;
}

function readInline(text: string): unknown {
  if (SIMPLE_NUMBER.test(text)) return Number(text);
  if (isPlainText(text)) return text;
  if (text === 'true') return true;
  if (text === 'false') return false;
  if (text === 'null') return null;
  if (DOUBLE_QUOTED.test(text)) return JSON.parse(text);
  if (SINGLE_QUOTED.test(text)) return text.slice(1, -1).replaceAll("''", "'");
  if (text === '{}') return {};
  if (text === '[]') return [];
  throw UNSURE;
}

/** Walks the lines of a text; `at` stands where the next value, key or line begins. */
class Reader {
  private readonly text: string;
  private at = 0;

  constructor(text: string) {
    this.text = text;
  }

  document(): Record<string, unknown> {
    const map = this.map(0);
    if (this.at < this.text.length) throw UNSURE;
    return map;
  }

  private line(): string {
    const start = this.at;
    const end = this.text.indexOf('\n', start);
    this.at = end < 0 ? this.text.length : end + 1;
    return this.text.slice(start, end < 0 ? undefined : end);
  }

  /** The number of blanks before the next line's text, -1 at the end. */
  private indent(): number {
    if (this.at >= this.text.length) return -1;
    let end = this.at;
    while (this.text.charCodeAt(end) === BLANK) end++;
    return end - this.at;
  }

  private key(): string | undefined {
    KEY.lastIndex = this.at;
    return KEY.exec(this.text)?.[0];
  }

  private startsItem(): boolean {
    return this.text.startsWith('- ', this.at);
  }

  private map(column: number): Record<string, unknown> {
    const map: Record<string, unknown> = {};
    for (;;) {
      const key = this.key();
      if (key === undefined || key in map || WORD.test(key)) throw UNSURE;
      this.at += key.length + 2;
      map[key] = this.text.charCodeAt(this.at - 1) === BLANK ? this.scalar(column) : this.below(column);
      if (!this.continues(column)) return map;
    }
  }

  private list(column: number): unknown[] {
    const list: unknown[] = [];
    for (;;) {
      if (!this.startsItem()) throw UNSURE;
      this.at += 2;
      list.push(this.value(column + 2, column));
      if (!this.continues(column)) return list;
    }
  }

  /** Moves to the next entry of the collection at this column, if there is one. */
  private continues(column: number): boolean {
    const indent = this.indent();
    if (indent < column) return false;
    if (indent > column) throw UNSURE;
    this.at += column;
    return true;
  }

  private below(column: number): unknown {
    const indent = this.indent();
    if (indent <= column) throw UNSURE;
    this.at += indent;
    return this.startsItem() ? this.list(indent) : this.map(indent);
  }

  private value(column: number, parent: number): unknown {
    if (this.startsItem()) return this.list(column);
    return this.key() === undefined ? this.scalar(parent) : this.map(column);
  }

  private scalar(parent: number): unknown {
    const text = this.line();
    return text === '|-' || text === '|' ? this.literal(parent, text === '|' ? '\n' : '') : readInline(text);
  }

  private literal(parent: number, end: string): string {
    const indent = this.indent();
    if (indent <= parent) throw UNSURE;
    const lines: string[] = [];
    for (let next = indent; next >= indent || this.text.charCodeAt(this.at) === LINE_FEED; next = this.indent()) {
      const line = this.line();
      lines.push(line.slice(indent));
    }
    const text = lines.join('\n');
    // Blank lines at either end have rules of their own.
    if (!lines[0] || !lines.at(-1) || this.indent() > parent || /[\0-\x08\x0b-\x1f\x7f-\x9f\ufeff]/.test(text))
      throw UNSURE;
    return text + end;
  }
}

/**
 * Reads the block YAML that the card writer makes, many times faster than a full YAML reader.
 * Gives undefined for everything that it does not know for sure.
 */
export function readPlainYaml(text: string): Record<string, unknown> | undefined {
  try {
    return new Reader(text).document();
  } catch (error) {
    if (error === UNSURE) return undefined;
    throw error;
  }
}
