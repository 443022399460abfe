import '../office.css';
import { tx } from '@lumivane/core/i18n';
import { escapeHtml, loadTypesetter, renderTex } from '../../../kit/typeset/index.ts';
import { contentsOf, linkInside, makeDocSection, type SourceDoc, sanitizeSection } from '../../documents/index.ts';
import { isCompoundFile } from '../../office-files/index.ts';
import { askLegacyWorker } from '../legacy/ask.ts';
import { askWorker } from '../worker-calls.ts';
import { fillPlaceholders, hasPlaceholder, type WordHtml } from './placeholders.ts';

/** How many blocks are cleaned together, and for how many milliseconds before the window gets its turn. */
const BATCH = 40;
const SLICE = 30;
const SHOWN_PICTURE = /^data:image\/(?:png|jpe?g|gif|bmp|webp|avif|svg\+xml)[;,]/i;

/** The bytes tell which format it is: old files are often given the new extension, and the other way round. */
async function readWord(bytes: Uint8Array): Promise<WordHtml> {
  if (isCompoundFile(bytes)) return { html: await askLegacyWorker('word', bytes), formulas: [] };
  return askWorker(new Worker(new URL('./docx.worker.ts', import.meta.url), { type: 'module' }), bytes);
}

/** Says so where a picture has a format that browsers don't show, such as those of Windows' own drawings. */
function markUnshownPictures(body: HTMLElement): void {
  for (const image of body.querySelectorAll('img')) {
    if (SHOWN_PICTURE.test(image.getAttribute('src') ?? '')) continue;
    const mark = body.ownerDocument.createElement('span');
    mark.className = 'word-unshown';
    mark.title = tx('这里有一张无法显示的图片');
    image.replaceWith(mark);
  }
}

/** The typesetter escapes what it is given, and cleaning its many elements would take longer than setting them. */
function setFormulas(root: HTMLElement, formulas: WordHtml['formulas']): void {
  const walker = root.ownerDocument.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  for (const text of texts.filter(({ data }) => hasPlaceholder(data))) {
    const filled = root.ownerDocument.createElement('span');
    filled.innerHTML = fillPlaceholders({ html: escapeHtml(text.data), formulas }, renderTex);
    text.replaceWith(...filled.childNodes);
  }
}

/** Cleans the text and sets its formulas, a slice at a time. */
async function finishText(body: HTMLElement, formulas: WordHtml['formulas']): Promise<HTMLElement> {
  const [text, batch] = [body.ownerDocument.createElement('div'), body.ownerDocument.createElement('div')];
  text.className = 'word-text';
  let sliceEnd = 0;
  while (body.firstChild) {
    if (performance.now() > sliceEnd) {
      await new Promise((resolve) => setTimeout(resolve));
      sliceEnd = performance.now() + SLICE;
    }
    for (let count = 0; count < BATCH && body.firstChild; count++) batch.append(body.firstChild);
    sanitizeSection(batch, 0, (address) => address, linkInside(0), true);
    if (formulas.length > 0 && hasPlaceholder(batch.textContent)) setFormulas(batch, formulas);
    text.append(...batch.childNodes);
  }
  return text;
}

/** The texts that old files keep beside the main one. What they are called is no part of the text. */
const ASIDES: Record<string, () => string> = {
  '.word-notes.word-aside': () => tx('脚注和尾注'),
  '.word-boxes': () => tx('文本框'),
  '.word-headers': () => tx('页眉和页脚'),
};

export async function convert(bytes: Uint8Array, name: string): Promise<SourceDoc> {
  const { html, formulas } = await readWord(bytes);
  if (formulas.length > 0) await loadTypesetter();
  const shown = html || tx('<p>（这份 Word 文档没有可显示的文字）</p>');
  const { body } = new DOMParser().parseFromString(`<body>${shown}</body>`, 'text/html');
  markUnshownPictures(body);
  for (const words of body.querySelectorAll<HTMLElement>('.doc-hidden-text')) words.title = tx('隐藏的文字');
  for (const [selector, name] of Object.entries(ASIDES))
    for (const aside of body.querySelectorAll<HTMLElement>(selector)) aside.title = name();
  body.querySelector(':scope > ol:last-child > li[id*="note-"]')?.parentElement?.classList.add('word-notes');
  body.append(await finishText(body, formulas));
  const toc = contentsOf(body, 0);
  return { sections: [{ title: name.replace(/\.[^.]*$/, ''), el: makeDocSection(0, body) }], toc, dispose() {} };
}
