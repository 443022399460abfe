import { closingQuote, unquoteWord } from './unquote.ts';

export interface Token {
  /** As written, with its quotes. */
  raw: string;
  value: string;
  /** Absent for a word of the command; else a redirection's operator, or what its target is for. */
  redir?: 'operator' | 'write' | 'read' | 'text';
  /** The shell makes something else of it: a variable, a substitution, a brace list. */
  computed: boolean;
  /** Holds an unquoted `*`, `?` or `[`. */
  glob: boolean;
}

export interface SimpleCommand {
  text: string;
  tokens: Token[];
  depth: number;
  /** Stands inside a command or process substitution. */
  substituted: boolean;
  hereDocument: boolean;
  /** Reads what the command before it writes. */
  piped: boolean;
}

export interface Scan {
  commands: SimpleCommand[];
  /** Holds a substitution, or is nested too deeply to be read. */
  opaque: boolean;
  /**
   * Only words, redirections and separators, which bash, zsh and dash all read as we do. Nothing else is ever let
   * through on the strength of its parts.
   */
  plain: boolean;
}

const MAX_DEPTH = 6;
const MAX_BRACE_NESTING = 16;

const OPERATOR = /&>>|&>|<<<|<<-|<<|<>|>>|>\||>&|<&|<|>/y;
const DESCRIPTOR = /[ \t]*(\d+|-)(?=$|[ \t\n;&|<>()])/y;
const NUMBER_RANGE = /<\d*-\d*>/y;
const WORD_END = new Set(' \t\r\n;&|<>)');
const CONTROL = /[\x00-\x08\x0b-\x1f\x7f]/;

interface HereDocument {
  delim: string;
  strip: boolean;
  expand: boolean;
}

/** Recursive descent in one pass; only backtick and here-document bodies are read a second time. */
class Scanner {
  private at = 0;
  private braces = 0;
  private readonly text: string;
  private readonly scan: Scan;

  constructor(text: string, scan: Scan) {
    this.text = text;
    this.scan = scan;
  }

  /** Reads commands up to the end of the text or, when `enclosed`, up to the closing parenthesis. */
  list(depth: number, substituted: boolean, enclosed: boolean): void {
    const { text, scan } = this;
    if (depth > MAX_DEPTH) {
      this.skipUnread(enclosed);
      return;
    }
    let announced: HereDocument[] = [];
    let tokens: Token[] = [];
    let [start, end, hereDocument, piped] = [0, 0, false, false];
    const finish = () => {
      if (tokens.length === 0) return;
      scan.commands.push({ text: text.slice(start, end), tokens, depth, substituted, hereDocument, piped });
      [tokens, hereDocument, piped] = [[], false, false];
    };

    while (this.at < text.length) {
      const char = text.charAt(this.at);
      if (this.skipBlank()) continue;
      if (char === '#' && text[this.at - 1] !== '\r') {
        this.at = this.lineEnd();
      } else if (char === '\n') {
        finish();
        this.at += 1;
        for (const pending of announced) this.hereDocument(pending, depth);
        announced = [];
      } else if (char === '(' || char === ')') {
        finish();
        this.at += 1;
        scan.plain = false;
        if (char === '(') this.list(depth + 1, substituted, true);
        else if (enclosed) return;
      } else if (char === ';' || char === '|' || (char === '&' && text[this.at + 1] !== '>')) {
        finish();
        const or = text.startsWith('||', this.at);
        piped ||= char === '|' && !or;
        this.at += or ? 2 : 1;
      } else {
        if (tokens.length === 0) start = this.at;
        const document = this.wordOrRedirection(tokens, depth);
        if (document) announced.push(document);
        hereDocument ||= document !== null;
        end = this.at;
      }
    }
    finish();
  }

  private skipBlank(): boolean {
    const char = this.text[this.at];
    if (char === ' ' || char === '\t' || char === '\r') this.at += 1;
    else if (char === '\\' && this.text[this.at + 1] === '\n') this.at += 2;
    else return false;
    return true;
  }

  private lineEnd(): number {
    const found = this.text.indexOf('\n', this.at);
    return found < 0 ? this.text.length : found;
  }

  private skipUnread(enclosed: boolean): void {
    this.scan.opaque = true;
    this.scan.plain = false;
    for (let open = 1; this.at < this.text.length && (open > 0 || !enclosed); this.at++) {
      if (this.text[this.at] === '(') open += 1;
      else if (this.text[this.at] === ')') open -= 1;
    }
  }

  private match(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.at;
    const found = pattern.exec(this.text);
    if (found) this.at = pattern.lastIndex;
    return found;
  }

  private atProcessSubstitution(): boolean {
    const char = this.text[this.at];
    return (char === '<' || char === '>') && this.text[this.at + 1] === '(';
  }

  private wordOrRedirection(tokens: Token[], depth: number): HereDocument | null {
    const { text, scan } = this;
    const word = this.word(depth);
    const touches = text[this.at] === '<' || text[this.at] === '>';
    const descriptor = touches && /^\d+$/.test(word.raw) ? word.raw : '';
    if (word.raw && !descriptor) {
      // `{NAME}>file` assigns a variable, and dash runs the words after `&>file` as a command of their own.
      if ((touches && word.raw.endsWith('}')) || tokens.at(-2)?.raw.startsWith('&>')) scan.plain = false;
      tokens.push(word);
      return null;
    }
    // zsh takes it for a wildcard that stands for numbers.
    NUMBER_RANGE.lastIndex = this.at;
    if (NUMBER_RANGE.test(text)) scan.plain = false;
    const operator = this.match(OPERATOR)?.[0];
    if (!operator) return null;
    if (descriptor.length > 1 || tokens.at(-2)?.raw.startsWith('&>')) scan.plain = false;
    const duplicated = operator.endsWith('&') ? this.match(DESCRIPTOR)?.[1] : undefined;
    const raw = descriptor + operator + (duplicated ?? '');
    tokens.push({ raw, value: raw, redir: 'operator', computed: false, glob: false });
    if (duplicated) return null;

    while (this.skipBlank());
    const target = text[this.at] === '#' ? null : this.word(depth);
    // zsh reads `>!` as one operator; after `>&` bash cuts a leading `-` off the word, and expands the word twice.
    if (!target?.raw || target.raw.startsWith('!') || operator.endsWith('&')) scan.plain = false;
    if (!target?.raw) return null;
    const redir = operator.startsWith('<<') ? 'text' : operator === '<' || operator === '<&' ? 'read' : 'write';
    tokens.push({ ...target, redir });
    if (operator !== '<<' && operator !== '<<-') return null;
    scan.plain = false;
    return { delim: target.value, strip: operator === '<<-', expand: !/['"\\]/.test(target.raw) };
  }

  private word(depth: number): Token {
    const { text } = this;
    let raw = '';
    let [computed, glob, brace, home] = [false, false, false, false];
    while (this.at < text.length) {
      const from = this.at;
      const char = text.charAt(from);
      if (char === '\\' && text[from + 1] === '\n') {
        this.at += 2;
        continue;
      }
      if (this.atProcessSubstitution()) {
        this.substitution(depth);
        computed = true;
      } else if (WORD_END.has(char)) {
        break;
      } else if (char === '(') {
        // An array, a function's name, or a zsh glob qualifier, which can run commands.
        this.at += 1;
        this.scan.plain = false;
        this.list(depth + 1, true, true);
      } else {
        computed = this.piece(depth, false) || computed;
        glob ||= char === '*' || char === '?' || char === '[';
        brace ||= char === '{';
        // In what looks like an assignment, bash makes it the home folder.
        home ||= char === '~' && /[=:]$/.test(raw);
      }
      raw += text.slice(from, this.at);
    }
    computed ||= home || (brace && /,|\.\./.test(raw)) || /^(=.|~[^/])/s.test(raw);
    return { raw, value: unquoteWord(raw), computed, glob };
  }

  /** Steps over one character, escape, quoted span or expansion. True when the shell computes it. */
  private piece(depth: number, quoted: boolean): boolean {
    const { text } = this;
    const char = text[this.at];
    if (char === '$') return this.dollar(depth, quoted);
    if (char === '`') {
      const body = this.span(this.at + 1, closingQuote(text, this.at + 1, '`'));
      this.scan.opaque = true;
      this.scan.plain = false;
      new Scanner(body.replace(/\\([`\\$])/g, '$1'), this.scan).list(depth + 1, true, false);
      return true;
    }
    if (char === "'" && !quoted) {
      const found = text.indexOf("'", this.at + 1);
      this.span(this.at + 1, found < 0 ? text.length : found);
    } else if (char === '"' && !quoted) {
      this.at += 1;
      return this.piecesUpTo('"', depth, true);
    } else {
      this.at += char === '\\' ? 2 : 1;
      if (this.at > text.length) this.scan.plain = false;
    }
    return false;
  }

  private piecesUpTo(closer: string, depth: number, quoted: boolean): boolean {
    let computed = false;
    while (this.at < this.text.length && this.text[this.at] !== closer)
      computed = this.piece(depth, quoted) || computed;
    this.span(this.at, this.at);
    return computed;
  }

  /** Moves behind the closing character at `end` and gives what stood before it. */
  private span(from: number, end: number): string {
    if (end >= this.text.length) this.scan.plain = false;
    this.at = Math.min(end + 1, this.text.length);
    return this.text.slice(from, end);
  }

  private dollar(depth: number, quoted: boolean): boolean {
    const { text, scan } = this;
    // The shell joins continued lines before it looks at what follows the sign.
    while (text.startsWith('\\\n', this.at + 1)) {
      this.at += 2;
      scan.plain = false;
    }
    const next = text.charAt(this.at + 1);
    if (next === '(') {
      this.substitution(depth);
    } else if (next === '{') {
      this.at += 2;
      scan.plain = false;
      this.braces += 1;
      if (this.braces > MAX_BRACE_NESTING) this.skipUnread(false);
      else this.piecesUpTo('}', depth, false);
      this.braces -= 1;
    } else if (next === "'" && !quoted) {
      // dash ends the span at an escaped quote.
      if (this.span(this.at + 2, closingQuote(text, this.at + 2, "'")).includes("'")) scan.plain = false;
    } else {
      this.at += next === '$' ? 2 : 1;
      if (/^[\s/|\\)]?$/.test(next) || (quoted && next === '"')) return false;
      // Subscripts are arithmetic, which can assign and run; zsh takes them after a bare name too.
      if (this.match(/[\w#~=^+]*\[/y)) scan.plain = false;
    }
    return true;
  }

  private substitution(depth: number): void {
    this.at += 2;
    this.scan.opaque = true;
    this.scan.plain = false;
    this.list(depth + 1, true, true);
  }

  private hereDocument({ delim, strip, expand }: HereDocument, depth: number): void {
    const start = this.at;
    let end = this.text.length;
    while (this.at < this.text.length) {
      const from = this.at;
      const line = this.span(from, this.lineEnd());
      if ((strip ? line.replace(/^\t+/, '') : line) !== delim) continue;
      end = from;
      break;
    }
    if (expand) new Scanner(this.text.slice(start, end), this.scan).piecesUpTo('', depth, true);
  }
}

/** Cuts shell text into simple commands. Never throws: whatever is left open runs to the end of the text. */
export function scanShell(text: string, depth = 0): Scan {
  const scan: Scan = { commands: [], opaque: false, plain: !CONTROL.test(text) };
  new Scanner(text, scan).list(depth, false, false);
  return scan;
}

export const wordsOf = (command: SimpleCommand): Token[] => command.tokens.filter((token) => !token.redir);

/** The simple commands of a command line as written, followed by those of its substitutions. */
export function splitShell(command: string): string[] {
  const { commands } = scanShell(command);
  return [...commands.filter((one) => !one.substituted), ...commands.filter((one) => one.substituted)].map(
    (one) => one.text,
  );
}
