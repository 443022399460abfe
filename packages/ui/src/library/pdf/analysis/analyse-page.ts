import type { PdfDocument } from '../document/open.ts';
import { pageText } from '../document/page-text.ts';
import { type Block, groupBlocks } from './blocks.ts';
import { findColumnGutter, gutterAfterColumn, readingOrder, splitColumns } from './columns.ts';
import { classifyPageFonts } from './fonts.ts';
import { buildFormulas } from './formulas.ts';
import { dominantSize, readItems, readRules } from './items.ts';
import { buildLine, groupRows, splitAtGaps } from './lines.ts';
import { cutParagraphs } from './paragraphs.ts';
import { findRunningLines } from './running-lines.ts';

export interface AnalysedPage {
  /** In reading order, without running titles and page numbers. */
  blocks: Block[];
  width: number;
  height: number;
}

/** Drawings have thousands of thin lines, and no fractions. */
const MOST_RULES = 1000;
/** The baselines of two columns may lie half a line apart; in ems. */
const ACROSS_COLUMNS = 0.7;

/** What a page says, as far as its text tells. */
export async function analysePage(opened: PdfDocument, number: number): Promise<AnalysedPage> {
  const [page, text] = await Promise.all([opened.getPage(number), pageText(opened, number)]);
  const { width, height } = text;
  const runs = readItems(text, await classifyPageFonts(page, text.runs));
  const size = dominantSize(runs);
  const rules = runs.some(({ math }) => math) ? await readRules(page, text).catch(() => []) : [];
  const items = buildFormulas(runs, rules.length > MOST_RULES ? [] : rules, size);

  // A running title repeats as a whole row, and its page number shows only as a piece of that row.
  const lines = groupRows(items).flatMap((row, at) =>
    [row, ...splitAtGaps(row, 1.5 * size)].map((part) => buildLine(part, at, size)),
  );
  const running = new Set([...(await findRunningLines(opened, number, lines, height))].flatMap((line) => line.items));
  const body = items.filter((item) => !running.has(item));

  const rows = groupRows(body, ACROSS_COLUMNS);
  const gutter = findColumnGutter(rows, width, size) ?? gutterAfterColumn(rows, width, size);
  const columns = splitColumns(body, gutter, size).map(readingOrder);
  return { blocks: groupBlocks(cutParagraphs(columns, size)), width, height };
}
