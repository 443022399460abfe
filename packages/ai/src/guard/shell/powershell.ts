/** A command line as one shell reads it, in the notation of Unix shells. */
export interface Reading {
  text: string;
  /** False where it holds what that notation lacks. Its parts still show, but nothing is let through for them. */
  plain: boolean;
}

const SINGLE = /['‘’‚‛]/;
const DOUBLE = /["“”„]/;
const BLANK = /[\t\v\f \u00a0\u0085\u1680\u2000-\u200a\u2028\u2029\u202f\u205f\u3000]/;
const BLOCK_COMMENT = /<#[\s\S]*?(?:#>|$)/y;
const LINE_COMMENT = /#[^\r\n]*/y;
const NEWLINE = /\r\n?|\n/y;
const HERE_STRING = /@(['‘’‚‛"“”„])[^\S\r\n]*(?:\r\n?|\n)/y;
/** `-Name:value`, with any dash. */
const PARAMETER = /[-–—―]([A-Za-z]\w*):(?=[^\s#])/y;
/** What follows is handed on as it stands. */
const VERBATIM = /[-–—―]{2}%/y;
/** These run a command for its result. */
const RESULT_OF = /(?:return|throw|exit)[^\S\r\n]+(?=[^\s;|&#])/iy;
const DASH = /[–—―]/;
const VARIABLE = /\$(?:\{([^}]*)\}?|([\w?^$:]+))/y;
const ASSIGNMENT = /\s*(?:[-+*/%]|\?\?)?=(?!=)/y;
/** After a backtick these stand for control characters. */
const CONTROL_ESCAPE = /[0abefnrtuv]/;
const FOLDERS = new Map([
  ['home', 'HOME'],
  ['env:userprofile', 'HOME'],
  ['env:home', 'HOME'],
  ['pwd', 'PWD'],
]);
const MAX_NESTING = 30;

class Translator {
  plain = true;
  text = '';
  private at = 0;
  private readonly source: string;

  constructor(source: string) {
    this.source = source;
  }

  private match(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.at;
    const found = pattern.exec(this.source);
    if (found) this.at = pattern.lastIndex;
    return found;
  }

  /** Adds something that has no equal in the other notation. */
  private unlike(text: string): void {
    this.plain = false;
    this.text += text;
  }

  /** Up to the closing character, which stays, or to the end. */
  list(closer: string, depth = 0): void {
    const { source } = this;
    /** Whether a word may begin here. */
    let fresh = true;
    /** What the statement begins with. */
    let first = '';
    while (this.at < source.length) {
      const char = source.charAt(this.at);
      if (char === closer) return;
      if (this.match(NEWLINE)) {
        this.text += '\n';
        fresh = true;
        first = '';
      } else if (BLANK.test(char) || this.match(BLOCK_COMMENT)) {
        if (BLANK.test(char)) this.at += 1;
        this.text += ' ';
        fresh = true;
      } else if (fresh && this.match(LINE_COMMENT)) {
        // Nothing runs there.
      } else if (/[;|&<>]/.test(char)) {
        this.text += char;
        this.at += 1;
        fresh = true;
        if (/[;|&]/.test(char)) first = '';
      } else if (char === ',') {
        this.text += ' ';
        this.at += 1;
        fresh = true;
      } else if (/[(){}]/.test(char) || (char === '@' && /[({]/.test(source.charAt(this.at + 1)))) {
        if (char === '@') this.at += 1;
        this.group(depth);
        fresh = true;
      } else if ((!first && this.match(RESULT_OF)) || (/[$[]/.test(first) && this.match(ASSIGNMENT))) {
        this.unlike(' ; ');
        first = '';
      } else {
        first ||= char;
        const parameter: RegExpExecArray | null = fresh ? this.match(PARAMETER) : null;
        if (parameter) this.text += `-${parameter[1]} `;
        else this.piece(fresh, depth);
        fresh = parameter !== null;
      }
    }
  }

  /** A script block or a parenthesis holds commands of its own. */
  private group(depth: number): void {
    const open = this.source.charAt(this.at);
    this.at += 1;
    if (/[)}]/.test(open) || depth > MAX_NESTING) {
      this.unlike(' ; ');
      return;
    }
    this.unlike(' (');
    this.list(open === '(' ? ')' : '}', depth + 1);
    this.at += 1;
    this.text += ') ';
  }

  private piece(fresh: boolean, depth: number): void {
    const char = this.source.charAt(this.at);
    const here = fresh && this.match(HERE_STRING);
    if (here) {
      this.plain = false;
      this.hereString(here[1]!, depth);
    } else if (SINGLE.test(char) || DOUBLE.test(char)) {
      this.at += 1;
      this.quoted(SINGLE.test(char) ? SINGLE : DOUBLE, depth);
      // A word that begins with a quote ends with it.
      if (fresh && !/^[\s;|&<>(){},]?$/.test(this.source.charAt(this.at))) this.unlike(' ');
    } else if (char === '`') this.escape(false);
    else if (char === '$') this.dollar(fresh, depth);
    else if (fresh && this.match(VERBATIM)) this.unlike('--%');
    else {
      this.at += 1;
      if (char === '\\') this.text += '/';
      else if (fresh && char === '@') this.unlike('$');
      else this.text += fresh && DASH.test(char) ? '-' : char;
    }
  }

  private escape(quoted: boolean): void {
    this.at += 1;
    if (this.match(NEWLINE)) {
      this.text += quoted ? '\n' : ' ';
      return;
    }
    const char = this.source.charAt(this.at);
    this.at += 1;
    if (char === '' || CONTROL_ESCAPE.test(char)) this.plain = false;
    if (char === '\\') this.text += '/';
    else this.text += (quoted ? /["$`]/ : /[^\w./:-]/).test(char) ? `\\${char}` : char;
  }

  private dollar(fresh: boolean, depth: number): void {
    const { source } = this;
    if (source.charAt(this.at + 1) === '(' && depth <= MAX_NESTING) {
      this.at += 2;
      this.text += '$(';
      this.list(')', depth + 1);
      this.at += 1;
      this.text += ')';
      return;
    }
    const variable = this.match(VARIABLE);
    if (!variable) {
      this.at += 1;
      this.unlike('\\$');
    } else if (fresh && this.match(ASSIGNMENT)) this.unlike(' ; ');
    else {
      const name = (variable[1] ?? variable[2] ?? '').toLowerCase();
      this.text += `$${FOLDERS.get(name) ?? (name.replace(/\W/g, '_') || '_')}`;
    }
  }

  /** A doubled quote stands for itself. In double ones variables and escapes count. */
  private quoted(quote: RegExp, depth: number, hereEnd?: number): void {
    const { source } = this;
    const end = hereEnd ?? source.length;
    const expands = quote === DOUBLE;
    const mark = expands ? '"' : "'";
    this.text += mark;
    while (this.at < end) {
      const char = source.charAt(this.at);
      if (quote.test(char) && hereEnd === undefined) {
        this.at += 1;
        if (!quote.test(source.charAt(this.at)) || this.at >= end) {
          this.text += mark;
          return;
        }
        this.text += expands ? '\\"' : "'\\''";
        this.at += 1;
      } else if (expands && char === '`') this.escape(true);
      else if (expands && char === '$') this.dollar(false, depth);
      else {
        this.text += char === '\\' ? '/' : char === mark ? (expands ? '\\"' : "'\\''") : char;
        this.at += 1;
      }
    }
    if (hereEnd === undefined) this.plain = false;
    else this.text += mark;
  }

  private hereString(opened: string, depth: number): void {
    const quote = SINGLE.test(opened) ? SINGLE : DOUBLE;
    const closing = new RegExp(`(?:\\r\\n?|\\n)${quote.source}@`, 'g');
    closing.lastIndex = this.at - 1;
    const found = closing.exec(this.source);
    this.quoted(quote, depth, found?.index ?? this.source.length);
    if (found) this.at = Math.max(this.at, closing.lastIndex);
  }
}

export function fromPowerShell(source: string): Reading {
  const translator = new Translator(source);
  translator.list('');
  const { text, plain } = translator;
  return { text, plain };
}

/**
 * A command as each shell reads it that may get it. On Windows that is PowerShell, and for some agents the bash that
 * comes with Git.
 */
export function readingsOf(command: string, windows: boolean): Reading[] {
  const asWritten = { text: command, plain: true };
  if (!windows) return [asWritten];
  const own = fromPowerShell(command);
  return own.text === command ? [own] : [own, asWritten];
}
