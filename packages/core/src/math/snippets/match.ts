// biome-ignore-all lint/suspicious/noTemplateCurlyInString: snippets mark their places like this
import { withNames } from './names.ts';
import type { SnippetRule } from './rule.ts';
import { type Expansion, parseTabstops } from './tabstops.ts';

export interface SnippetContext {
  /** The cursor is in a formula. */
  math: boolean;
  /** That formula is a display formula. */
  block: boolean;
}

export interface SnippetMatch extends Expansion {
  /** How many characters before the cursor the text replaces. */
  remove: number;
}

export interface RankedSnippet extends SnippetRule {
  /** Present for pattern triggers; matches only at the end of a text. */
  matcher?: RegExp;
}

const ranked = new WeakMap<SnippetRule[], RankedSnippet[]>();
const selectionMark = '\ue000';

/** The rules in the order in which they are tried. */
export function rankSnippets(rules: SnippetRule[]): RankedSnippet[] {
  let list = ranked.get(rules);
  if (!list) {
    const length = ({ trigger }: SnippetRule) => (typeof trigger === 'string' ? trigger : trigger.source).length;
    list = rules
      .map((rule) => ({ ...rule, matcher: compile(rule) }))
      .sort((a, b) => (b.priority ?? 0) - (a.priority ?? 0) || length(b) - length(a));
    ranked.set(rules, list);
  }
  return list;
}

function compile({ trigger, options }: SnippetRule): RegExp | undefined {
  if (typeof trigger === 'string' && !options.includes('r')) return undefined;
  const source = typeof trigger === 'string' ? trigger : trigger.source;
  // A pattern that asks for another character first also holds where the formula itself begins.
  const fromStart = withNames(source).replace(/^\((\[\^(?:\\.|[^\]\\])+\])\)/, '(^|$1)');
  return new RegExp(`(?:${fromStart})(?![\\s\\S])`, typeof trigger === 'string' ? '' : trigger.flags.replace('g', ''));
}

const fits = (options: string, { math, block }: SnippetContext): boolean =>
  (math && options.includes('m')) ||
  (math && block && options.includes('M')) ||
  (math && !block && options.includes('n')) ||
  (!math && options.includes('t'));

/** Chinese, Japanese and Korean characters delimit as well: nothing stands between them and a trigger. */
const delimiter = /[^\p{L}\p{M}\p{N}\\]|[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u;

/** The first snippet that the text before the cursor asks for: while typing (`automatic`), or on Tab. */
export function matchSnippet(
  rules: SnippetRule[],
  before: string,
  context: SnippetContext,
  automatic: boolean,
): SnippetMatch | null {
  const endsWithCommand = /\\[A-Za-z]+$/.test(before);
  for (const rule of rankSnippets(rules)) {
    const { options, matcher, replacement } = rule;
    if (options.includes('v') || options.includes('A') !== automatic || !fits(options, context)) continue;
    const match = matcher
      ? matcher.exec(before)
      : before.endsWith(rule.trigger as string)
        ? [rule.trigger as string]
        : null;
    // A pattern that finds nothing, as `x*` does, would answer every key.
    if (!match?.[0]) continue;
    const start = before.length - match[0].length;
    if (endsWithCommand && automatic && /^[A-Za-z]/.test(match[0])) continue;
    if (options.includes('w') && start > 0 && !delimiter.test(before[start - 1]!)) continue;
    let text = typeof replacement === 'string' ? replacement : replacement([...match]);
    if (text === false) continue;
    if (matcher || typeof replacement === 'string')
      text = text.replace(/\[\[(\d+)\]\]/g, (_, group) => match[Number(group) + 1] ?? '');
    return { remove: match[0].length, ...parseTabstops(text) };
  }
  return null;
}

/** The snippet that wraps a selected text when this is typed over it. */
export function wrapWithSnippet(
  rules: SnippetRule[],
  typed: string,
  selected: string,
  context: SnippetContext,
): Expansion | null {
  const rule = rankSnippets(rules).find(
    ({ options, trigger, replacement }) =>
      options.includes('v') && trigger === typed && typeof replacement === 'string' && fits(options, context),
  );
  if (!rule) return null;
  const { text, stops } = parseTabstops((rule.replacement as string).replaceAll('${VISUAL}', selectionMark));
  const shift = (position: number) =>
    position + (text.slice(0, position).split(selectionMark).length - 1) * (selected.length - 1);
  return {
    text: text.replaceAll(selectionMark, () => selected),
    stops: stops.map((group) => group.map(({ from, to }) => ({ from: shift(from), to: shift(to) }))),
  };
}
