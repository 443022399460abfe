/*
 * Builds the editor's Markdown support: CommonMark and GFM, joined by inline parsers for formulas,
 * highlights, underlines, wiki links and pictures, and emphasis beside Chinese punctuation. A
 * parser gets a character code and its position, and returns -1 to leave the place to the next
 * parser or the position after what it took. Formulas, wiki marks and Chinese emphasis are matched
 * whole by sticky patterns, while highlight and underline only report opening and closing
 * delimiters, which the Markdown parser pairs later. The order set by `before` and `after`
 * matters, because the first parser to accept a character wins.
 */
import { commonmarkLanguage, markdown } from '@codemirror/lang-markdown';
import type { Extension } from '@codemirror/state';
import type { InlineContext, InlineParser, MarkdownConfig } from '@lezer/markdown';
import { GFM } from '@lezer/markdown';
import { comparesAt, isPictureName } from '@lumivane/core/text';
import { codeLanguage } from './code-languages.ts';

const $ = '$'.charCodeAt(0);
const asterisk = '*'.charCodeAt(0);
const backslash = '\\'.charCodeAt(0);
const bracket = '['.charCodeAt(0);
const equals = '='.charCodeAt(0);
const exclamation = '!'.charCodeAt(0);
const less = '<'.charCodeAt(0);

/**
 * A single-dollar formula stays on one line, has no blank just inside its dollar signs and no
 * digit after the closing one. So "$5 and $6" stays plain text: a blank stands before the second
 * sign.
 */
const formula = /\$\$[\s\S]+?\$\$|\$(?![\s$])[^$\n]*?[^\s$\\]\$(?!\d)|\\\([\s\S]+?\\\)|\\\[[\s\S]+?\\\]/y;

const matchAt = (cx: InlineContext, pos: number, pattern: RegExp) => {
  // The patterns are shared and keep `lastIndex` between calls, so it is set anew each time. It
  // counts from the start of `cx.text`, not of the document.
  pattern.lastIndex = pos - cx.offset;
  return pattern.exec(cx.text);
};

/** Keeps marks inside a formula from being read as emphasis or links. */
const formulas: InlineParser = {
  name: 'Formula',
  before: 'Escape',
  parse(cx, next, pos) {
    // Has to come before Escape, which would read `\(` as an escaped bracket.
    if (next !== $ && next !== backslash) return -1;
    const found = matchAt(cx, pos, formula);
    return found ? cx.addElement(cx.elt('Formula', pos, pos + found[0].length)) : -1;
  },
};

const asianMark = '[\\u3001-\\u303f\\uff01-\\uff0f\\uff1a-\\uff20\\uff3b-\\uff40\\uff5b-\\uff65“”‘’—…·]';
/**
 * At least one inner end must be such punctuation; otherwise the standard Emphasis parser decides.
 * Runs of three asterisks don't match.
 */
const asianRun = new RegExp(
  `(\\*{1,2})(?!\\*)(?:(?=${asianMark})[^*\\n]*[^*\\s]|[^*\\s][^*\\n]*${asianMark})\\1(?!\\*)`,
  'y',
);

/** Chinese has no blanks around words, so emphasis also begins and ends at Chinese punctuation. */
const asianEmphasis: InlineParser = {
  name: 'AsianEmphasis',
  before: 'Emphasis',
  parse(cx, next, pos) {
    const found = next === asterisk && cx.char(pos - 1) !== asterisk && matchAt(cx, pos, asianRun);
    if (!found) return -1;
    const size = found[1]!.length;
    const end = pos + found[0].length;
    const mark = (at: number) => cx.elt('EmphasisMark', at, at + size);
    // The outer element skips past its whole content, so marks inside must be parsed here. With
    // `**“好”**` at 10, the marks are 10–12 and 15–17, and 12–15 is parsed.
    const inner = cx.parser.parseInline(cx.slice(pos + size, end - size), pos + size);
    return cx.addElement(
      cx.elt(size === 2 ? 'StrongEmphasis' : 'Emphasis', pos, end, [mark(pos), ...inner, mark(end - size)]),
    );
  },
};

/**
 * Delimiters pair only with others of this same object, so it must stay one shared constant.
 */
const highlightDelimiter = { resolve: 'Highlight', mark: 'HighlightMark' };

const highlight: InlineParser = {
  name: 'Highlight',
  after: 'Emphasis',
  parse(cx, next, pos) {
    // In a longer run of equals signs only the last two can form a mark.
    if (next !== equals || cx.char(pos + 1) !== equals || cx.char(pos + 2) === equals) return -1;
    if (comparesAt(cx.text, pos - cx.offset)) return -1;
    // A position outside the inline text gives an empty slice and counts as blank, so a mark at
    // the very end can't open.
    const blank = (at: number) => !/\S/.test(cx.slice(Math.max(at, cx.offset), Math.min(at + 1, cx.end)));
    return cx.addDelimiter(highlightDelimiter, pos, pos + 2, !blank(pos + 2), pos > cx.offset && !blank(pos - 1));
  },
};

const underlineDelimiter = { resolve: 'Underline', mark: 'UnderlineMark' };

const underline: InlineParser = {
  name: 'Underline',
  before: 'HTMLTag',
  parse(cx, next, pos) {
    if (next !== less) return -1;
    // Only the bare lowercase tag counts; `<u class="x">` goes on to the HTMLTag parser.
    if (cx.slice(pos, Math.min(pos + 3, cx.end)) === '<u>')
      return cx.addDelimiter(underlineDelimiter, pos, pos + 3, true, false);
    if (cx.slice(pos, Math.min(pos + 4, cx.end)) === '</u>')
      return cx.addDelimiter(underlineDelimiter, pos, pos + 4, false, true);
    return -1;
  },
};

/**
 * Group 1 is the part before the bar: "Note" in `[[Note|shown]]`.
 */
const wikiTarget = /\[\[([^[\]|\n]+)(?:\|[^[\]|\n]+)?\]\]/y;

const wikiLink: InlineParser = {
  name: 'WikiLink',
  before: 'Link',
  parse(cx, next, pos) {
    const found = next === bracket && matchAt(cx, pos, wikiTarget);
    return found ? cx.addElement(cx.elt('WikiLink', pos, pos + found[0].length)) : -1;
  },
};

/** `![[picture.png]]`; of anything else it is a link after an exclamation mark. */
const wikiImage: InlineParser = {
  name: 'WikiImage',
  before: 'Image',
  parse(cx, next, pos) {
    // The pattern starts at the brackets, one past the exclamation mark, so the node's length adds
    // that one back.
    const found = next === exclamation && matchAt(cx, pos + 1, wikiTarget);
    return found && isPictureName(found[1]!.trim())
      ? cx.addElement(cx.elt('WikiImage', pos, pos + 1 + found[0].length))
      : -1;
  },
};

/**
 * Emphasis names are absent because CommonMark already defines them.
 */
const ownMarks: MarkdownConfig = {
  defineNodes: ['Formula', 'Highlight', 'HighlightMark', 'Underline', 'UnderlineMark', 'WikiLink', 'WikiImage'],
  parseInline: [formulas, asianEmphasis, highlight, underline, wikiLink, wikiImage],
};

/** Markdown as the reading views understand it. */
export const markdownLanguage = (): Extension =>
  markdown({
    base: commonmarkLanguage,
    extensions: [GFM, ownMarks],
    codeLanguages: codeLanguage,
    completeHTMLTags: false,
    addKeymap: false,
    pasteURLAsLink: true,
  });
