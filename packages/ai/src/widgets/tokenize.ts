/*
 * Turns the source of an expression into a list of tokens, each with the index at which it starts.
 * One loop tries a blank, a number, a string and then a name or operator at the current position,
 * and moves on by the length of what it found. Text that fits none of them ends the work with a
 * `WidgetExprError`. Otherwise an `end` token closes the list, even for an empty source.
 */
import { mt } from '@lumivane/core/i18n';

/** A fault in the syntax of an expression or template. Its message is meant for the model. */
export class WidgetExprError extends Error {
  override name = 'WidgetExprError';
}

export type WidgetToken = { at: number } & ({ t: 'num'; v: number } | { t: 'str' | 'id' | 'op' | 'end'; v: string });

const NUMBER = /^(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?/;
const IDENTIFIER = /[A-Za-z_]\w{0,79}/y;
/**
 * The two-character operators come first, or `<=` would be read as `<` and a stray `=`. A single
 * `=` is missing on purpose of the match: it falls through to `strayCharacter`, which has a
 * message for it.
 */
const OPERATOR = /==|!=|<=|>=|&&|\|\||[-+*/%^!<>?:(),]/y;

function matchAt(pattern: RegExp, text: string, at: number): string | undefined {
  // The sticky patterns are shared constants that keep their position between calls, so it is set
  // before each match.
  pattern.lastIndex = at;
  return pattern.exec(text)?.[0];
}

function readString(text: string, start: number): { value: string; end: number } {
  let value = '';
  for (let at = start + 1; at < text.length; at++) {
    const char = text[at];
    if (char === text[start]) return { value, end: at + 1 };
    // `\n` becomes a line break; any other escaped character stands for itself, so `\"` does not
    // close the string.
    if (char === '\\' && at + 1 < text.length) value += text[++at] === 'n' ? '\n' : text[at];
    else value += char;
  }
  throw new WidgetExprError(mt('字符串没有闭合', 'unterminated string'));
}

function strayCharacter(text: string, at: number): string {
  // Destructuring goes by code points, so a character made of two UTF-16 units is shown whole.
  const [char = ''] = text.slice(at, at + 2);
  if ('.[]'.includes(char)) {
    return mt(`不支持「${char}」（没有成员访问和下标）`, `"${char}" is not supported (no member access or indexing)`);
  }
  if (char === '=') return mt('不支持赋值；比较相等用 ==', 'assignment is not supported; use == to compare');
  return mt(`第 ${at + 1} 个字：不认识的符号「${char}」`, `char ${at + 1}: unexpected "${char}"`);
}

export function tokenizeWidgetExpr(text: string): WidgetToken[] {
  const tokens: WidgetToken[] = [];
  let at = 0;
  while (at < text.length) {
    const char = text.charAt(at);
    if (' \t\n\r'.includes(char)) {
      at++;
      continue;
    }
    const number = NUMBER.exec(text.slice(at, at + 64))?.[0];
    if (number) {
      tokens.push({ t: 'num', v: Number(number), at });
      at += number.length;
      // Without this check `2x` would pass as the number 2 and the name `x`, and `1.2.3` as 1.2
      // and .3.
      if (/[A-Za-z_.]/.test(text.charAt(at))) {
        throw new WidgetExprError(
          mt(
            `第 ${at + 1} 个字附近：数字后面不能紧跟字母或点`,
            `near char ${at + 1}: a number can't be followed by a letter or dot`,
          ),
        );
      }
    } else if (char === "'" || char === '"') {
      const { value, end } = readString(text, at);
      tokens.push({ t: 'str', v: value, at });
      at = end;
    } else {
      const name = matchAt(IDENTIFIER, text, at);
      const v = name ?? matchAt(OPERATOR, text, at);
      if (!v) throw new WidgetExprError(strayCharacter(text, at));
      tokens.push({ t: name ? 'id' : 'op', v, at });
      at += v.length;
    }
  }
  tokens.push({ t: 'end', v: '', at: text.length });
  return tokens;
}
