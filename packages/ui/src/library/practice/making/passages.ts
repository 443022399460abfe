/*
 * Reads a set's sources as short passages that a prompt can carry. freshPassages puts the least
 * used sources first and asks sourceUnits for each until enough have given text. sourceUnits keeps
 * results by vault, source and version; on a miss unitsOf reads the source by its kind: PDFs by
 * page, plain text whole, other documents by section. Units come back raw, and sourceUnits tidies,
 * shortens and filters them.
 */
import { tx } from '@lumivane/core/i18n';
import { joinPath, type SourceEntry, type SourceKind, type Vault } from '@lumivane/core/library';
import type { Passage, PracticeItem } from '@lumivane/core/practice';
import { sourcePasswords } from '../../reading/index.ts';

const MOST_UNITS = 300;
const LONGEST = 1800;
const SHORTEST = 41;
const MOST_SOURCES = 3;
const WITHOUT_TEXT: SourceKind[] = ['web', 'inkbook', 'inkcanvas', 'audio', 'video'];
const PLAIN: SourceKind[] = ['text', 'code', 'subtitle'];
const BLOCKS = 'p, div, li, h1, h2, h3, h4, h5, h6, tr, pre, blockquote, section, article, br';

/**
 * KaTeX keeps the TeX it was given in this annotation. Without one the result is undefined, and
 * callers fall back to other text.
 */
const texOf = (formula: Element) =>
  formula.querySelector('annotation[encoding="application/x-tex"]')?.textContent.trim();
const written = (tex: string, display: boolean) => (display ? `\n$$${tex}$$\n` : `$${tex}$`);

/** A section's text, with its formulas as TeX. */
export function htmlToPracticeText(element: Element): string {
  // The changes below go into a copy, so the element passed in stays as it is.
  const copy = element.cloneNode(true) as Element;
  for (const formula of copy.querySelectorAll('.katex-display, .katex')) {
    // The list was made before the loop began. A .katex inside a .katex-display has already left
    // the copy with its parent, and is skipped.
    if (!copy.contains(formula)) continue;
    formula.replaceWith(written(texOf(formula) || formula.textContent, formula.matches('.katex-display')));
  }
  // The math elements within KaTeX output are gone by now, so this handles MathML that stands by
  // itself. Without TeX it becomes plain text with no dollar signs.
  for (const math of copy.querySelectorAll('math')) {
    const tex = math.getAttribute('alttext') || texOf(math);
    math.replaceWith(tex ? written(tex, math.getAttribute('display') === 'block') : math.textContent);
  }
  for (const unread of copy.querySelectorAll('script, style, button')) unread.remove();
  // textContent puts nothing between blocks, so each gets a line break at its end. That works for
  // br too, as textContent also reads a text node inside it.
  for (const block of copy.querySelectorAll(BLOCKS)) block.append('\n');
  // Without the space, neighbouring cells with 1 and 2 would read as 12.
  for (const cell of copy.querySelectorAll('td, th')) cell.append(' ');
  return copy.textContent;
}

type Unit = Omit<Passage, 'path'>;

async function pdfUnits({ set, path, name }: SourceEntry): Promise<Unit[]> {
  // Loaded on demand, so the PDF code is fetched only once a PDF has to be read.
  const { closePdf, openPdf, pageText, sourceBytes, wordsOf } = await import('../../pdf/index.ts');
  const pdf = await openPdf(sourceBytes(set, path), { password: sourcePasswords.answer(set, path) });
  try {
    const units: Unit[] = [];
    // Pages count from 1, while the sections in unitsOf count from 0. The unit is stored on items
    // and compared in freshPassages, so changing either start would miscount earlier uses.
    for (let p = 1; p <= Math.min(pdf.numPages, MOST_UNITS); p++) {
      const text = wordsOf((await pageText(pdf, p)).runs);
      units.push({ unit: p, label: tx('{name} 第 {p} 页', { name, p }), text });
    }
    return units;
  } finally {
    // Closes the document even when a page fails to give its text.
    await closePdf(pdf);
  }
}

async function unitsOf(vault: Vault, source: SourceEntry): Promise<Unit[]> {
  const { set, path, name, kind } = source;
  if (WITHOUT_TEXT.includes(kind)) return [];
  if (kind === 'pdf') return pdfUnits(source);
  // Text that can't be found becomes an empty string, which the length filter in sourceUnits then
  // drops.
  if (PLAIN.includes(kind)) return [{ unit: 0, label: name, text: (await vault.readSourceText(set, path)) ?? '' }];
  const { loadSourceDoc } = await import('../../documents/index.ts');
  return loadSourceDoc(set, path, ({ sections }) =>
    sections.slice(0, MOST_UNITS).map(({ title, el }, unit) => ({
      unit,
      label: sections.length > 1 ? `${name} · ${title || tx('第 {v0} 节', { v0: unit + 1 })}` : name,
      text: htmlToPracticeText(el),
    })),
  );
}

/**
 * Blanks shrink first, then each line break swallows the blanks and empty lines around it: 'a
 * \n\n  b' becomes 'a \n\n b' and then 'a\nb'.
 */
const normalised = (text: string): string =>
  text
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n\s*/g, '\n')
    .trim();

/**
 * Keyed weakly by vault, so the passages can be collected along with it.
 */
const caches = new WeakMap<Vault, Map<string, { version: number; passages: Passage[] }>>();

/** The passages of a source; none when it can't be read. */
export async function sourceUnits(vault: Vault, source: SourceEntry, version: number): Promise<Passage[]> {
  const cache = caches.get(vault) ?? new Map();
  caches.set(vault, cache);
  const key = joinPath(source.set, source.path);
  if (cache.get(key)?.version === version) return cache.get(key).passages;
  try {
    // The cut at 1800 may split a surrogate pair, which toWellFormed repairs. Length is checked on
    // the tidied text: 40 characters drop out, 41 stay.
    const passages = (await unitsOf(vault, source))
      .map((unit) => ({ ...unit, path: source.path, text: normalised(unit.text).slice(0, LONGEST).toWellFormed() }))
      .filter(({ text }) => text.length >= SHORTEST);
    cache.set(key, { version, passages });
    return passages;
  } catch {
    // A failure isn't cached, so the next call tries the source again. An empty list from a source
    // that could be read is cached.
    return [];
  }
}

/** Passages of the set's sources that the fewest of these items were made from, chosen by chance among equals. */
export async function freshPassages(
  vault: Vault,
  set: string,
  items: readonly PracticeItem[],
  count: number,
): Promise<Passage[]> {
  // Without a unit this counts the items from the whole source; with one, those from that page or
  // section.
  const uses = (path: string, unit?: number) =>
    items.filter(({ source }) => source?.path === path && (unit === undefined || source.unit === unit)).length;
  // The random part is below 1 and the counts are whole, so chance only decides ties: 2 uses rank
  // at most just under 3. Each rank is drawn once, before sorting, which keeps the comparisons
  // consistent.
  const leastUsed = <T>(list: readonly T[], used: (entry: T) => number): T[] =>
    list
      .map((entry) => ({ entry, rank: used(entry) + Math.random() }))
      .sort((a, b) => a.rank - b.rank)
      .map(({ entry }) => entry);

  const found: Passage[][] = [];
  for (const source of leastUsed(vault.sets.get(set)?.sources ?? [], ({ path }) => uses(path))) {
    const passages = await sourceUnits(vault, source, vault.sourceVersion(set, source.path));
    // push gives the new length. Sources without passages aren't counted, so the loop goes on past
    // them until three have given some.
    if (passages.length > 0 && found.push(passages) === MOST_SOURCES) break;
  }
  // Ranked again by single unit, so an unused page of a much used source can still come before a
  // used page of another.
  return leastUsed(found.flat(), ({ path, unit }) => uses(path, unit)).slice(0, count);
}
