/*
 * Gathers paragraphs into blocks and writes blocks as Markdown. Each paragraph is compared only
 * with the last one of the latest block, so they must come in reading order. Formulas stay
 * placeholders in the text, numbered by their place in `tex`, until the Markdown is written.
 */
import { escapeMarkdown } from '../../../text/markdown/index.ts';
import { countOf } from './lines.ts';
import { PLACEHOLDER } from './markup.ts';
import type { Paragraph } from './paragraphs.ts';

export interface Block {
  kind: 'one' | 'list' | 'formula';
  paras: Paragraph[];
}

const PROSE_START = /^\p{Lu}\p{Ll}+\s/u;
const isFormulaLike = ({ display, formulas, prose }: Paragraph): boolean =>
  display || (formulas > 0 && countOf(prose, /\p{L}/gu) <= 12);
/**
 * A leading formula is judged by its TeX. The replacement is a function because `$` in a
 * replacement string has a meaning of its own.
 */
const continuesEquation = ({ text, tex }: Paragraph): boolean =>
  /^(?:[=<>+-]|\\(?:[ln]eq|geq|approx|equiv|Rightarrow)\b)/.test(text.replace(/^<x0\/>/, () => tex[0]!));

/** Joins the lines of a derivation, and the items of a list. Indents count `scale` times, sizes `sizeFactor` times. */
export function groupBlocks(paragraphs: Paragraph[], scale = 1, sizeFactor = 1): Block[] {
  const blocks: Block[] = [];
  const joinsAs = (paragraph: Paragraph, { kind, paras }: Block): Block['kind'] | null => {
    const pair = [paras.at(-1)!, paragraph];
    // In ems: starts at 100 and 130 with size 10 are 3 apart, near enough for a derivation but not
    // for a list.
    const indent = (Math.abs(paragraph.x0 - pair[0]!.x0) * scale) / (paragraph.fs * sizeFactor);
    const startsProse = PROSE_START.test(paragraph.text) && !continuesEquation(paragraph);
    // Two short paragraphs with formulas in them are not yet a derivation; one must be displayed,
    // or both must go on with an equation.
    const isTied = paras.length > 1 || pair.some(({ display }) => display) || pair.every(continuesEquation);
    if (kind !== 'list' && indent < 6 && pair.every(isFormulaLike) && !startsProse && isTied) return 'formula';
    return kind !== 'formula' && indent < 0.5 && pair.every(({ item }) => item) ? 'list' : null;
  };
  for (const paragraph of paragraphs) {
    const last = blocks.at(-1);
    const kind = last && joinsAs(paragraph, last);
    if (last && kind) {
      last.kind = kind;
      last.paras.push(paragraph);
    } else blocks.push({ kind: 'one', paras: [paragraph] });
  }
  return blocks;
}

function paragraphMarkdown({ tex, display, heading, item }: Paragraph, text: string): string {
  if (display) return `$$${tex[0]}$$`;
  // The split relies on one capture group in `PLACEHOLDER`, which puts formula numbers at the odd
  // places.
  const written = text
    .replace(/<\/?g\d+>/g, '')
    .split(PLACEHOLDER)
    .map((piece, at) => (at % 2 ? `$${tex[Number(piece)] ?? '{}'}$` : escapeMarkdown(piece.replaceAll('\\$', '$'))));
  return (heading ? '## ' : item === 'bullet' ? '- ' : '') + written.join('');
}

/** A block as Markdown. `textOf` may give other words for a paragraph, with the same placeholders. */
export const blockMarkdown = ({ paras }: Block, textOf = ({ text }: Paragraph) => text): string =>
  paras
    .map((paragraph) => paragraphMarkdown(paragraph, textOf(paragraph)))
    .join(paras[0]?.item === 'bullet' ? '\n' : '\n\n');
