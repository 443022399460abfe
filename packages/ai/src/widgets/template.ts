/*
 * Cuts a text into literal strings and `{ src }` parts, which hold the source of an expression
 * that is not parsed here. In text and md mode a single pair of braces holds an expression and a
 * doubled brace stands for itself. In md mode formulas between dollar signs go by the rule of math
 * mode instead, where `{=` opens an expression and other braces are left to TeX. Both ways fill
 * one `parts` list in reading order.
 */
import { mt } from '@lumivane/core/i18n';
import { WidgetExprError } from './tokenize.ts';

export type TextMode = 'text' | 'md' | 'math';
export type TemplatePart = string | { src: string };

/** The position of the first right brace from `start` on that is not inside a quoted string. */
function closingBrace(text: string, start: number): number {
  let quote = '';
  for (let at = start; at < text.length; at++) {
    const char = text.charAt(at);
    if (quote) {
      // The character after a backslash is skipped, so `\'` does not end the string and a brace
      // behind it still counts as quoted.
      if (char === '\\') at++;
      else if (char === quote) quote = '';
    } else if (char === '}') return at;
    else if (char === "'" || char === '"') quote = char;
  }
  throw new WidgetExprError(
    mt('「{」没有配对的「}」（要写字面的花括号用 {{ }}）', 'unmatched "{" (write {{ }} for literal braces)'),
  );
}

function append(parts: TemplatePart[], literal: string): void {
  // Neighbouring literals merge into one part, and an empty one adds none: `{a}{b}` gives two
  // `src` parts with nothing between.
  if (typeof parts.at(-1) === 'string') parts[parts.length - 1] += literal;
  else if (literal) parts.push(literal);
}

/** Only `{=expression}` inserts a value. `{=}` is TeX, as in `\stackrel{?}{=}`. */
function splitFormula(text: string, parts: TemplatePart[]): TemplatePart[] {
  const opening = /\{=(?!\s*\})/g;
  let at = 0;
  for (let found = opening.exec(text); found; found = opening.exec(text)) {
    const end = closingBrace(text, found.index + 2);
    append(parts, text.slice(at, found.index));
    parts.push({ src: text.slice(found.index + 2, end) });
    // The search goes on after the closing brace, so a `{=` within a quoted string of the
    // expression is not taken for another opening.
    at = opening.lastIndex = end + 1;
  }
  append(parts, text.slice(at));
  return parts;
}

/** An inline formula hugs its dollar signs and no digit follows it, which tells it from two prices. */
const FORMULA = /\$\$[\s\S]+?\$\$|\$(?![\s$])[^$\n]*?[^\s$\\]\$(?!\d)/y;

function formulaAt(text: string, at: number): string | undefined {
  if (text[at] !== '$' || text[at - 1] === '\\') return undefined;
  // The pattern is sticky, so it matches at this index or not at all.
  FORMULA.lastIndex = at;
  return FORMULA.exec(text)?.[0];
}

export function splitWidgetText(text: string, mode: TextMode = 'text'): TemplatePart[] {
  if (mode === 'math') return splitFormula(text, []);
  const parts: TemplatePart[] = [];
  let at = 0;
  while (at < text.length) {
    const char = text.charAt(at);
    const formula = mode === 'md' ? formulaAt(text, at) : undefined;
    if (formula) {
      splitFormula(formula, parts);
      at += formula.length;
    } else if ((char === '{' || char === '}') && text[at + 1] === char) {
      append(parts, char);
      at += 2;
    } else if (char === '{') {
      const end = closingBrace(text, at + 1);
      parts.push({ src: text.slice(at + 1, end) });
      at = end + 1;
    } else {
      // A lone `}` ends up here too and stays as it is.
      append(parts, char);
      at++;
    }
  }
  return parts;
}

export const splitTemplate = (text: string): TemplatePart[] => splitWidgetText(text, 'text');
