/*
 * Adds callouts to marked: quotes whose first line names a kind in brackets. The tokenizer takes
 * that line and the quoted lines after it, and lets the lexer read the title as inline text and
 * the rest as blocks. The renderer then turns the keyword into a type and wraps both parts in
 * HTML, as a plain box or as a `details` element that folds. Keywords are matched without regard
 * to case, and an unknown one gets the look of a note but keeps its own word as the title.
 */
import { tx } from '@lumivane/core/i18n';
import type { Token, TokenizerAndRendererExtension } from 'marked';
import { escapeHtml } from '../../kit/typeset/index.ts';
import { type IconName, iconMark } from './icons.ts';

export type CalloutType =
  | 'note'
  | 'abstract'
  | 'info'
  | 'todo'
  | 'tip'
  | 'success'
  | 'question'
  | 'warning'
  | 'failure'
  | 'danger'
  | 'bug'
  | 'example'
  | 'quote';

export interface Callout {
  type: CalloutType;
  /** The word that the author wrote. */
  keyword: string;
  /** Folded open, folded closed, or not to be folded. */
  fold: '+' | '-' | '';
}

/**
 * Several keywords share one type, which decides the icon and the `data-callout` value. Each value
 * here needs an entry in `labels`, the last resort for a title.
 */
const keywords: Record<string, CalloutType> = {
  note: 'note',
  abstract: 'abstract',
  summary: 'abstract',
  tldr: 'abstract',
  info: 'info',
  todo: 'todo',
  tip: 'tip',
  hint: 'tip',
  important: 'tip',
  success: 'success',
  check: 'success',
  done: 'success',
  question: 'question',
  help: 'question',
  faq: 'question',
  warning: 'warning',
  caution: 'warning',
  attention: 'warning',
  failure: 'failure',
  fail: 'failure',
  missing: 'failure',
  danger: 'danger',
  error: 'danger',
  bug: 'bug',
  example: 'example',
  quote: 'quote',
  cite: 'quote',
};

/** The kind of callout that a keyword stands for; an unknown one is a note. */
export const calloutType = (keyword: string): CalloutType =>
  Object.hasOwn(keywords, keyword.toLowerCase()) ? (keywords[keyword.toLowerCase()] as CalloutType) : 'note';

/**
 * Made on each call, so the words are looked up when a title is needed. A keyword with its own
 * entry wins over its type: `caution` has one, while `hint` falls back to that of `tip`.
 */
const labels = (): Record<string, string> => ({
  important: tx('重要'),
  caution: tx('注意'),
  summary: tx('摘要'),
  done: tx('完成'),
  note: tx('备注'),
  abstract: tx('摘要'),
  info: tx('信息'),
  todo: tx('待办'),
  tip: tx('提示'),
  success: tx('完成'),
  question: tx('问题'),
  warning: tx('警告'),
  failure: tx('失败'),
  danger: tx('危险'),
  bug: tx('缺陷'),
  example: tx('示例'),
  quote: tx('引用'),
});

/** The title of a callout whose author gave none. */
export function calloutTitle({ keyword }: Callout): string {
  const known = keyword.toLowerCase();
  // `recipe` is unknown and becomes `Recipe`. `Object.hasOwn` keeps a word such as `constructor`
  // from finding an inherited property.
  if (!Object.hasOwn(keywords, known)) return keyword.charAt(0).toUpperCase() + keyword.slice(1);
  const all = labels();
  return all[known] ?? (all[calloutType(known)] as string);
}

/**
 * `title` and `inner` have to be finished HTML, because they are put in unchanged; only the title
 * made from the keyword is escaped here.
 */
export function calloutHtml(callout: Callout, title: string | undefined, inner: string): string {
  const { type, fold } = callout;
  const titleText = title || escapeHtml(calloutTitle(callout));
  const head = `${iconMark(type satisfies IconName)}<span class="callout-title-text">${titleText}</span>`;
  const content = inner.trim() ? `<div class="callout-content">${inner}</div>` : '';
  if (!fold) {
    return `<div class="callout" data-callout="${type}"><div class="callout-title">${head}</div>${content}</div>`;
  }
  const open = fold === '+' ? ' open' : '';
  return (
    `<details class="callout" data-callout="${type}"${open}>` +
    `<summary class="callout-title">${head}${iconMark('chevron')}</summary>${content}</details>`
  );
}

interface CalloutToken extends Callout {
  title: Token[];
  tokens: Token[];
}

/**
 * `> [!tip]- Title` gives the keyword `tip`, the fold `-` and the title `Title`. The match
 * includes the line break, so its length is where the next line starts.
 */
const firstLine = /^ {0,3}>[ \t]?\[!([\p{L}][\p{L}\p{N}_-]*)\]([+-]?)(?:[ \t]+([^\n]*))?[ \t]*(?:\n|$)/u;
const quotedLines = /(?: {0,3}>[^\n]*(?:\n|$))*/y;

/** A quote whose first line names a kind: `> [!tip] Title`. */
export const calloutExtension: TokenizerAndRendererExtension = {
  name: 'callout',
  level: 'block',
  tokenizer(source) {
    const first = firstLine.exec(source);
    if (!first) return;
    const [line, keyword = '', fold = '', title = ''] = first;
    // The expression is sticky and shared by all calls, so its start has to be set each time.
    quotedLines.lastIndex = line.length;
    const rest = quotedLines.exec(source)?.[0] ?? '';
    const { lexer } = this;
    const { top } = lexer.state;
    // At the top level the lexer makes paragraphs of loose text. Inside a list item it may not be
    // at the top, so the state is set for the body and put back afterwards.
    lexer.state.top = true;
    // Takes off one level of quoting only, so a callout written with `> >` comes out as a quote
    // again and is found by this same tokenizer.
    const tokens = lexer.blockTokens(rest.replace(/^ {0,3}> ?/gm, ''), []);
    lexer.state.top = top;
    // marked moves on by the length of `raw`, so it has to be exactly the text that was used up.
    return {
      type: 'callout',
      raw: line + rest,
      keyword,
      fold,
      title: lexer.inline(title.trim()),
      tokens,
    };
  },
  renderer(token) {
    const { keyword, fold, title, tokens } = token as unknown as CalloutToken;
    const callout = { type: calloutType(keyword), keyword, fold };
    return `${calloutHtml(callout, this.parser.parseInline(title), this.parser.parse(tokens))}\n`;
  },
  childTokens: ['title', 'tokens'],
};
