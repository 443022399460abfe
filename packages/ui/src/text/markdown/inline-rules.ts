import { Lexer, type MarkedOptions, type Rules, type Token } from 'marked';

type InlineRules = Rules['inline'];

const asianMarks = '\\u3001-\\u303f\\uff01-\\uff0f\\uff1a-\\uff20\\uff3b-\\uff40\\uff5b-\\uff65“”‘’—…·';
const asian = `[\\u1100-\\u11ff\\u3040-\\u9fff\\uac00-\\ud7af\\uf900-\\ufaff\\u{20000}-\\u{323af}${asianMarks}]`;
/** With the word joiner, which sets apart the marks that end a text still being written. */
const punctuation = `(?![~${asianMarks}])[\\p{P}\\p{S}\\u2060]`;
const letter = `(?:[^\\s\\p{P}\\p{S}\\u2060]|[${asianMarks}])`;

/**
 * By the standard, `**` begins and ends a bold run only where blanks or punctuation set the words apart. Chinese has
 * no blanks, so `**“字”**后` would keep its asterisks. Here Chinese punctuation counts as letters, and beside Western
 * punctuation Chinese text stands for a blank.
 *
 * The groups tell the tokenizer what a run of marks can do: 1 and 2 only end, 3 and 4 only begin, 5 and 6 both.
 */
const runs = (skip: string, run: string, own: string, through: string): RegExp =>
  new RegExp(
    [
      skip,
      `(?!${own})${punctuation}(${run})(?=${through}(?:\\s|$))`,
      `(?:${letter}${through && '|~'})(${run})(?!${own})(?=${through}(?:\\s|${punctuation}|$))`,
      `(?!${own})(?:\\s|${punctuation}(?!${run}${asian}))(${run})(?=${through}${letter})`,
      `\\s(${run})(?!${own})(?=${through}${punctuation})`,
      `(?!${own})${punctuation}(${run})(?!${own})(?=${through}(?:${punctuation}|${asian}))`,
      `(?:${letter}${through && '|~'})(${run})(?=${through}${letter})`,
    ].join('|'),
    'gu',
  );

const asianRules = {
  punctuation: new RegExp(`^(?:(?![*_])[\\s\\p{P}\\p{S}]|${asian})`, 'u'),
  emStrongLDelim: new RegExp(
    `^\\*+(?:((?!\\*)${punctuation})|([^\\s*]))?|^_+(?:((?!_)${punctuation})|([^\\s_]))?`,
    'u',
  ),
  emStrongRDelimAst: runs('^[^_*]*?__[^_*]*?\\*[^_*]*?(?=__)|[^*]+(?=[^*])', '\\*+', '\\*', '~*'),
  delLDelim: new RegExp(`^~~?(?:((?!~)${punctuation})|[^\\s~])`, 'u'),
  delRDelim: runs('^[^~]+(?=[^~])', '~~?', '~', ''),
} satisfies Partial<InlineRules>;

const urlBeforeAsianMark = new RegExp(`(?:://|www\\.)[^\\s<]*[${asianMarks}]`, 'u');

/** An address in running text ends before Chinese punctuation. */
const endingUrl = (rule: RegExp): RegExp => new RegExp(rule.source.replace('[^\\s<]*', `[^\\s<${asianMarks}]*`), 'u');

/** The rules for the words of a text, made from the usual ones. */
type RulesOfText = (usual: InlineRules) => InlineRules;

/** The rules that suit Chinese texts, where it is one. */
export function rulesFor(text: string): RulesOfText {
  if (!/[^\0-\u2000]/.test(text)) return (usual) => usual;
  const endsUrls = urlBeforeAsianMark.test(text);
  return (usual) => ({ ...usual, ...asianRules, ...(endsUrls && { url: endingUrl(usual.url) }) });
}

export type Links = Lexer['tokens']['links'];

/** What a part of a text has to know of the whole. */
export interface WholeText {
  rules: RulesOfText;
  /** The addresses of its reference links. */
  links: Links;
}

/** Splits a markdown text into tokens. */
export function lexMarkdown(text: string, options: MarkedOptions & { whole?: WholeText } = {}): Token[] {
  const { rules, links } = options.whole ?? { rules: rulesFor(text) };
  const lexer = new Lexer(options);
  const own = lexer.tokenizer.rules;
  own.inline = rules(own.inline);
  Object.assign(lexer.tokens.links, links);
  return lexer.lex(text);
}
