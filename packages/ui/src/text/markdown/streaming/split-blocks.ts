import type { Token, Tokens } from 'marked';
import { cutFormulas, fillPlaceholders, findFormulas } from '../formulas.ts';
import { withPlainLineEnds } from '../line-ends.ts';
import { indentListMath } from '../list-formulas.ts';
import { joinOpenMarkup } from '../open-markup.ts';
import { lexBlocks } from '../parser.ts';

export interface StreamState {
  /** The whole text so far, its lines ended by line feeds. */
  text: string;
  /** The source of each top-level block; a long list or table takes several. */
  blocks: string[];
  /**
   * For each block that goes on with the list or table of the block before, what must stand before it so that it can be
   * read alone: nothing, or the head of the table.
   */
  heads: (string | undefined)[];
  /** How many blocks at the start will not change any more. */
  frozen: number;
  /** How much of the text those blocks cover. */
  stableLen: number;
}

export interface SplitBlocks extends Pick<StreamState, 'blocks' | 'heads'> {
  /** Length of the part that can be fixed, or -1. */
  lastStart: number;
  /** How many blocks at the end stay open. */
  tail: number;
}

interface Piece {
  raw: string;
  head?: string;
}

/** The blocks of the parser; a text that it gives up on is one block. */
function tokensOf(text: string): Token[] {
  try {
    return lexBlocks(text);
  } catch {
    return [{ type: 'text', raw: text, text }];
  }
}

/** A list or table above this length can be fixed up to its last items, so that it needn't be read anew with each. */
const longBlock = 700;

/** Where the last two items of a list or rows of a table begin. */
function lastItems(token: Token): number {
  if (token.type === 'list') {
    const items = (token as Tokens.List).items.slice(-2);
    return token.raw.length - items.reduce((length, { raw }) => length + raw.length, 0);
  }
  if (token.type !== 'table') return 0;
  const lastRow = token.raw.trimEnd().lastIndexOf('\n');
  return token.raw.lastIndexOf('\n', lastRow - 1) + 1;
}

function cutLongBlock(token: Token): Piece[] {
  const { raw } = token;
  const at = raw.length > longBlock ? lastItems(token) : 0;
  const head = token.type === 'table' ? raw.split('\n', 2).join('\n').concat('\n') : '';
  return at > head.length && raw[at - 1] === '\n'
    ? [{ raw: raw.slice(0, at) }, { raw: raw.slice(at), head }]
    : [{ raw }];
}

/** Splits a text into its top-level blocks and finds the part of it that later text can't change. */
export function splitBlocks(text: string, cutLong = false): SplitBlocks {
  const formulas = findFormulas(text);
  const source = (part: string): string => fillPlaceholders(part, (index) => formulas[index]?.source);
  const cut = cutFormulas(text, formulas);
  const lexed = indentListMath(cut);
  const starts: number[] = [];
  const pieces: Piece[] = [];
  let length = 0;
  for (const token of joinOpenMarkup(tokensOf(lexed))) {
    for (const piece of cutLong ? cutLongBlock(token) : [token]) {
      if (token.type !== 'space') {
        starts.push(length);
        pieces.push(piece);
      }
      length += piece.raw.length;
    }
  }
  const blocks = pieces.map(({ raw }) => source(raw));
  const heads = pieces.map(({ head }) => head && source(head));
  const tail = pieces.at(-1)?.raw.includes('\n') ? 1 : 2;
  const start = starts.at(-tail) ?? 0;
  const open = { blocks, heads, lastStart: -1, tail: 0 };
  if (blocks.length <= tail || start === 0 || length !== lexed.length || lexed[start - 1] !== '\n') return open;
  const lines = lexed.slice(0, start).split('\n').length - 1;
  const stable = source(`${cut.split('\n').slice(0, lines).join('\n')}\n`);
  return text.startsWith(stable) ? { blocks, heads, lastStart: stable.length, tail } : open;
}

/** How much of the text the frozen blocks still cover: all or nothing. */
export const stablePart = (text: string, { text: former, stableLen }: StreamState): number =>
  text.slice(0, stableLen) === former.slice(0, stableLen) ? stableLen : 0;

/**
 * The blocks of a growing text. Those that were fixed before are kept, and only the rest is read again. Who has already
 * looked for the stable part hands it over.
 */
export function splitStreamBlocks(written: string, previous?: StreamState, stable?: number): StreamState {
  const text = withPlainLineEnds(written);
  const stableLen = stable ?? (previous ? stablePart(text, previous) : 0);
  const kept = stableLen > 0 && previous ? previous.frozen : 0;
  const head = kept > 0 ? previous?.heads[kept] : undefined;
  const before = head?.length ?? 0;
  const { blocks, heads, lastStart, tail } = splitBlocks((head ?? '') + text.slice(stableLen), true);
  if (head !== undefined && blocks.length > 0) {
    blocks[0] = (blocks[0] as string).slice(before);
    heads[0] = head;
  }
  const all = (previous?.blocks.slice(0, kept) ?? []).concat(blocks);
  return {
    text,
    blocks: all,
    heads: (previous?.heads.slice(0, kept) ?? []).concat(heads),
    frozen: lastStart < 0 ? kept : all.length - tail,
    stableLen: lastStart < 0 ? stableLen : stableLen + lastStart - before,
  };
}
