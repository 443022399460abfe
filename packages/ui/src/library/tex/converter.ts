import './tex.css';
import { tx } from '@lumivane/core/i18n';
import { loadTypesetter } from '../../kit/typeset/index.ts';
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

/** How much HTML is made at a stretch, in characters. */
const SLICE = 150_000;

/** A book's formulas take seconds to set and clean, so the window gets its turn in between. */
async function fill(section: HTMLElement, blocks: Iterable<string>): Promise<void> {
  const made = section.ownerDocument.createDocumentFragment();
  let html = '';
  for (const block of blocks) {
    html += `${block}\n`;
    if (html.length < SLICE) continue;
    made.append(...cleanedText(html).childNodes);
    html = '';
    await new Promise((resume) => setTimeout(resume));
  }
  made.append(...cleanedText(html).childNodes);
  if (made.textContent?.trim()) section.replaceChildren(made);
}

export async function convert(bytes: Uint8Array, name: string, _view?: string, place?: TexPlace): Promise<SourceDoc> {
  const text = textOfFile(bytes);
  if (!text.trim()) return docFromHtml(tx('（空文件）'), 'md', name);
  await loadTypesetter();
  const { blocks, headings } = texToHtml(text);
  const doc = docFromHtml('', 'md', name);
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
