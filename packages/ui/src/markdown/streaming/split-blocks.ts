import { codeRanges } from '../code-ranges.ts';
import { cutFormulas, fillPlaceholders, findFormulas } from '../formulas.ts';
import { indentListMath } from '../list-formulas.ts';
import { lexBlocks } from '../parser.ts';

export interface StreamState {
  /** The whole text so far, its lines ended by line feeds. */
  text: string;
  /** The source of each top-level block. */
  blocks: string[];
  /** How many blocks at the start will not change any more. */
  frozen: number;
  /** How much of the text those blocks cover. */
  stableLen: number;
}

export interface SplitBlocks {
  blocks: string[];
  /** Length of the part that can be fixed, or -1. */
  lastStart: number;
  /** How many blocks at the end stay open. */
  tail: number;
}

/** The blocks of the parser; a text that it gives up on is one block. */
function tokensOf(text: string): { type: string; raw: string }[] {
  try {
    return lexBlocks(text);
  } catch {
    return [{ type: 'text', raw: text }];
  }
}

/** Splits a text into its top-level blocks and finds the part of it that later text can't change. */
export function splitBlocks(text: string): SplitBlocks {
  const formulas = findFormulas(text);
  const source = (part: string): string => fillPlaceholders(part, (index) => formulas[index]?.source);
  const cut = cutFormulas(text, formulas);
  const lexed = indentListMath(cut);
  const starts: number[] = [];
  const raws: string[] = [];
  let length = 0;
  for (const { type, raw } of tokensOf(lexed)) {
    if (type !== 'space') {
      starts.push(length);
      raws.push(raw);
    }
    length += raw.length;
  }
  const blocks = raws.map(source);
  const tail = raws.at(-1)?.includes('\n') ? 1 : 2;
  const start = starts.at(-tail) ?? 0;
  const open = { blocks, lastStart: -1, tail: 0 };
  if (blocks.length <= tail || start === 0 || length !== lexed.length || lexed[start - 1] !== '\n') return open;
  const lines = lexed.slice(0, start).split('\n').length - 1;
  const stable = source(`${cut.split('\n').slice(0, lines).join('\n')}\n`);
  return text.startsWith(stable) ? { blocks, lastStart: stable.length, tail } : open;
}

const tags = /<(\/?)([a-z][a-z0-9]*)(?:"[^"]*"|'[^']*'|[^"'>])*>/gi;
const empty = /^(?:br|hr|img|input|wbr|col)$/i;

/**
 * Texts whose blocks depend on one another: with the address of a link in another place, or with markup that goes on
 * over an empty line.
 */
function hangsTogether(text: string): boolean {
  if (!/^ {0,3}\[[^\]\n]+\]:/m.test(text) && !/<[a-z/]/i.test(text)) return false;
  let plain = '';
  let from = 0;
  for (const code of codeRanges(text)) {
    plain += `${text.slice(from, code.from)}x`;
    from = code.to;
  }
  plain += text.slice(from);
  if (/^ {0,3}\[[^\]\n]+\]:/m.test(plain)) return true;
  return plain
    .split(/\n[ \t]*\n/)
    .slice(0, -1)
    .some((paragraph) => {
      let depth = 0;
      for (const [, closing, name = ''] of paragraph.matchAll(tags)) if (!empty.test(name)) depth += closing ? -1 : 1;
      return depth !== 0;
    });
}

/** How much of the text the frozen blocks still cover: all or nothing. */
export const stablePart = (text: string, { text: former, stableLen }: StreamState): number =>
  text.slice(0, stableLen) === former.slice(0, stableLen) ? stableLen : 0;

/** The blocks of a growing text. Those that were fixed before are kept, and only the rest is read again. */
export function splitStreamBlocks(written: string, previous?: StreamState): StreamState {
  const text = written.includes('\r') ? written.replace(/\r\n?/g, '\n') : written;
  const stableLen = previous ? stablePart(text, previous) : 0;
  const kept = stableLen > 0 && previous ? previous.blocks.slice(0, previous.frozen) : [];
  const rest = text.slice(stableLen);
  if (hangsTogether(rest)) return { text, blocks: text.trim() ? [text] : [], frozen: 0, stableLen: 0 };
  const { blocks, lastStart, tail } = splitBlocks(rest);
  const all = kept.concat(blocks);
  return lastStart < 0
    ? { text, blocks: all, frozen: kept.length, stableLen }
    : { text, blocks: all, frozen: all.length - tail, stableLen: stableLen + lastStart };
}
