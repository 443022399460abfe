import { closeCode } from './code.ts';
import { codeRanges } from './code-ranges.ts';
import { findFormulas } from './formulas.ts';
import type { Links } from './inline-rules.ts';
import { linksOf } from './parser.ts';

const DEFINITION =
  /^[ \t>]*\[((?:\\.|[^\\[\]])+)\]:[ \t]*(?:\n[ \t>]*)?(?:<[^<>\n]*>|(?!>)\S+)(?:(?=\s)[ \t]*(?:\n[ \t>]*)?(?:"(?:\\.|[^\\"])*"|'(?:\\.|[^\\'])*'|\([^()]*\)))?[ \t]*(?:\n|$)/gm;
/** `[words][label]`, `[label][]` or `[label]`. */
const REFERENCE = /\\.|\[((?:\\.|[^\\[\]]|\[(?:\\.|[^\\[\]])*\])+)\](?:\[([^[\]]*)\]|(?![([]))/gs;

const linkOf = (links: Links, label: string) => links[label.trim().replace(/\s+/g, ' ').toLowerCase()];

function addressOf({ href, title }: Links[string]): string {
  const address = /[\s()<>]/.test(href) ? `<${href.replace(/[<>]/g, '\\$&')}>` : href;
  return title ? `(${address} "${title.replaceAll('"', '\\"')}")` : `(${address})`;
}

function withAddresses(text: string, links: Links): string {
  const kept = [...codeRanges(text), ...findFormulas(text)];
  const isKept = (at: number) => kept.some(({ from, to }) => from <= at && at < to);
  return text.replace(REFERENCE, (whole: string, words: string, label: string | undefined, at: number) => {
    if (whole.startsWith('\\') || isKept(at)) return whole;
    const link = linkOf(links, label || words);
    const inside = withAddresses(words, links);
    return link ? `[${inside}]${addressOf(link)}` : `[${inside}]${whole.slice(words.length + 2)}`;
  });
}

/**
 * A text as it can stand among others in one document: none of them takes the addresses of another one's reference links,
 * nor stands in a code block or comment that another one leaves open.
 */
export function selfContained(text: string): string {
  const links = text.includes(']:') ? linksOf(text) : {};
  if (Object.keys(links).length === 0) return closeCode(text);
  const code = codeRanges(text);
  const used = text.replace(DEFINITION, (whole: string, label: string, at: number) =>
    linkOf(links, label) && !code.some(({ from, to }) => from <= at && at < to) ? '' : whole,
  );
  return closeCode(withAddresses(used, links).trim());
}
