/*
 * Turns markdown into a flat list of blocks whose words are runs with bold and italic flags. The
 * text goes through marked's lexer, a top-level token becomes a list of blocks, and the inline
 * tokens nested in it are flattened into runs. A kind of token without a case of its own stops the
 * conversion with an error. A text can be cut at its main headings beforehand, and the words of
 * runs or blocks can be read back as plain strings.
 */
import { marked, type Token, type Tokens } from 'marked';

export interface Run {
  text: string;
  bold?: true;
  italic?: true;
}

/**
 * `rows` holds rows, then cells, then the runs of a cell. `number` is set just for items of
 * ordered lists.
 */
export type Block =
  | { kind: 'heading'; depth: number; runs: Run[] }
  | { kind: 'paragraph' | 'quote'; runs: Run[] }
  | { kind: 'item'; runs: Run[]; number?: number }
  | { kind: 'drawing'; name: string; label: string }
  | { kind: 'table'; rows: Run[][][] };

const ENTITIES: Record<string, string> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&#39;': "'" };
/**
 * One pass over the text, so `&amp;lt;` becomes `&lt;` and isn't decoded a second time. The
 * pattern names the same five entities as the map, which is why the `!` holds.
 */
const plain = (text: string): string => text.replace(/&(?:amp|lt|gt|quot|#39);/g, (entity) => ENTITIES[entity]!);

function runsOf(tokens: Token[] = [], style: Omit<Run, 'text'> = {}): Run[] {
  return tokens.flatMap((token): Run[] => {
    if (token.type === 'strong') return runsOf(token.tokens, { ...style, bold: true });
    if (token.type === 'em') return runsOf(token.tokens, { ...style, italic: true });
    // Children go before a token's own text, so a link gives the styled runs of its label and its
    // address is dropped.
    if ('tokens' in token && token.tokens) return runsOf(token.tokens, style);
    // A token with no `text`, such as a hard line break, falls back to `raw`, whose newline
    // becomes a blank.
    return [{ ...style, text: plain('text' in token ? String(token.text) : token.raw).replaceAll('\n', ' ') }];
  });
}

function blockOf(token: Token): Block[] {
  switch (token.type) {
    case 'heading':
      return [{ kind: 'heading', depth: (token as Tokens.Heading).depth, runs: runsOf(token.tokens) }];
    case 'paragraph': {
      const [only, ...others] = token.tokens ?? [];
      // An image counts as a drawing when it stands alone in its paragraph; beside words it adds
      // no drawing.
      if (only?.type === 'image' && others.length === 0)
        return [{ kind: 'drawing', name: (only as Tokens.Image).href, label: (only as Tokens.Image).text }];
      return [{ kind: 'paragraph', runs: runsOf(token.tokens) }];
    }
    case 'blockquote':
      return [
        { kind: 'quote', runs: (token.tokens ?? []).flatMap((part) => ('tokens' in part ? runsOf(part.tokens) : [])) },
      ];
    case 'list':
      // Numbers go by position from 1. For an unordered list the spread of `false` adds no field.
      return (token as Tokens.List).items.map((item, at) => ({
        kind: 'item',
        runs: item.tokens.flatMap((part) => ('tokens' in part ? runsOf(part.tokens) : [])),
        ...((token as Tokens.List).ordered && { number: at + 1 }),
      }));
    case 'table': {
      const { header, rows } = token as Tokens.Table;
      // The header becomes the first row, so `rows[0]` always exists.
      return [{ kind: 'table', rows: [header, ...rows].map((row) => row.map((cell) => runsOf(cell.tokens))) }];
    }
    case 'space':
      return [];
    default:
      throw new Error(`This format can't take “${token.raw.trim().slice(0, 40)}”`);
  }
}

/** A markdown text in the few forms that office formats and PDF are given here. */
export const blocksOf = (markdown: string): Block[] => marked.lexer(markdown).flatMap(blockOf);

export const wordsOf = (runs: readonly Run[]): string => runs.map(({ text }) => text).join('');

export function blockWords(block: Block): string {
  if (block.kind === 'drawing') return '';
  return block.kind === 'table' ? block.rows.flat().map(wordsOf).join('\n') : wordsOf(block.runs);
}

/** The parts of a text that begin with its main headings. */
export const chaptersOf = (markdown: string): string[] =>
  markdown
    .split(/^(?=# )/m)
    .map((part) => part.trim())
    .filter(Boolean);
