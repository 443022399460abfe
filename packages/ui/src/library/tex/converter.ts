/*
 * Turns the bytes of a TeX source into a document to read. The blocks from `texToHtml` are cleaned
 * and their formulas set slice by slice, and after that code is coloured and pictures are placed.
 * Everything goes into one section, so entries of the contents name section 0 and find their place
 * by the heading's id.
 */
import './tex.css';
import { tx } from '@lumivane/core/i18n';
import { createPauses } from '../../kit/platform/index.ts';
import { fillFormulas } from '../../kit/typeset/index.ts';
import {
  cleanedText,
  colourCodeBlocks,
  docFromHtml,
  nestContents,
  type SourceDoc,
  textOfFile,
} from '../documents/index.ts';
import { texToHtml } from './html/document.ts';
import { placePictures, type TexPlace } from './pictures.ts';

/** How much HTML is cleaned at a stretch, in characters. */
const SLICE = 10_000;

/** Cleaning a book and setting its formulas takes seconds, so the window gets its turn in between. */
async function fill(section: HTMLElement, blocks: Iterable<string>): Promise<void> {
  // Filled apart from the section, which changes once at the end and stays as it is when no text
  // came out.
  const made = section.ownerDocument.createDocumentFragment();
  const pause = createPauses();
  const add = async (html: string) => {
    const text = cleanedText(html);
    await fillFormulas(text);
    made.append(...text.childNodes);
    await pause();
  };
  let html = '';
  for (const block of blocks) {
    html += `${block}\n`;
    // Blocks are not split: three of 4,000 characters go out together, as 12,003 with their line
    // breaks.
    if (html.length < SLICE) continue;
    await add(html);
    html = '';
  }
  await add(html);
  if (made.textContent?.trim()) section.replaceChildren(made);
}

export async function convert(bytes: Uint8Array, name: string, _view?: string, place?: TexPlace): Promise<SourceDoc> {
  const text = textOfFile(bytes);
  if (!text.trim()) return docFromHtml(tx('（空文件）'), name);
  const { blocks, headings } = texToHtml(text);
  const doc = docFromHtml('', name);
  const { el } = doc.sections[0]!;
  await fill(el, blocks);
  await colourCodeBlocks(el);
  if (place) await placePictures(el, text, place);
  const entries = headings.map(({ level, title, id }) => ({
    level,
    title: title || tx('（无标题）'),
    section: 0,
    target: id,
  }));
  return { ...doc, toc: nestContents(entries) };
}
