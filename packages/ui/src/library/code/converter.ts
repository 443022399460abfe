import './code.css';
import { tx } from '@lumivane/core/i18n';
import { extOf } from '@lumivane/core/library';
import { colourCode, escapeHtml } from '../../kit/typeset/index.ts';
import { docFromHtml, nestContents, type SourceDoc, textOfFile } from '../documents/index.ts';
import { codeOutline } from './outline.ts';

/** Longer files stay plain: colouring them would hold up the page. */
const LONGEST_COLOURED = 250_000;

/** By extension, where that is not the language's name. */
// biome-ignore format: one entry a line would hide the table
const LANGUAGES: Record<string, string> = {
  py: 'python', h: 'cpp', cc: 'cpp', cxx: 'cpp', hh: 'cpp', hpp: 'cpp', hxx: 'cpp', js: 'javascript', mjs: 'javascript',
  cjs: 'javascript', ts: 'typescript', mts: 'typescript', cts: 'typescript', vue: 'xml', svelte: 'xml', m: 'objectivec',
};

/** So many lines of a file that stays plain are laid out together. */
const PIECE = 200;
/** A tab, or a letter twice as wide as those of code. */
const WIDE = /[\t\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60]/g;
const widthOf = (line: string): number =>
  line.length + (line.match(WIDE) ?? []).reduce((more, sign) => more + (sign === '\t' ? 3 : 1), 0);

/** The numbers are drawn by the style sheet, so that they are no part of the text that is searched and excerpted. */
function numberLines(block: HTMLElement, count: number, first = 1): void {
  block.dataset.lines = Array.from({ length: count }, (_, index) => first + index).join('\n');
}

/** Cuts long code between its lines, into pieces that the browser lays out only when they come near the view. */
function divideCode(code: HTMLElement, lines: readonly string[]): void {
  const pieces: HTMLElement[] = [];
  for (let first = 0; first < lines.length; first += PIECE) {
    const piece = code.ownerDocument.createElement('div');
    const own = lines.slice(first, first + PIECE);
    piece.className = 'doc-chunk';
    piece.appendChild(code.ownerDocument.createElement('span')).textContent = own.join('');
    piece.style.containIntrinsicBlockSize = `auto ${own.length}lh`;
    numberLines(piece, own.length, first + 1);
    pieces.push(piece);
  }
  // What is not laid out yet can't tell how much room it needs.
  code.style.setProperty('--widest', `${lines.reduce((widest, line) => Math.max(widest, widthOf(line)), 0)}ch`);
  code.style.setProperty('--digits', `${String(lines.length).length}ch`);
  code.replaceChildren(...pieces);
}

export async function convert(bytes: Uint8Array, name: string): Promise<SourceDoc> {
  const code = textOfFile(bytes).replace(/\r\n?/g, '\n');
  if (!code.trim()) return docFromHtml(tx('（空文件）'), name);
  const language = LANGUAGES[extOf(name)] ?? extOf(name);
  const doc = docFromHtml(
    `<pre class="code-file" data-lang="${language}"><code>${escapeHtml(code)}</code></pre>`,
    name,
  );
  const block = doc.sections[0]!.el.querySelector('pre')!;
  const text = block.querySelector('code')!;
  const lines = code.split(/(?<=\n)/);
  if (code.length > LONGEST_COLOURED) divideCode(text, lines);
  else {
    numberLines(block, lines.length);
    await colourCode(text, language, LONGEST_COLOURED).catch(() => {});
  }
  const entries = codeOutline(code, language).map(({ title, depth, at }) => ({ level: depth, title, section: 0, at }));
  return { ...doc, toc: nestContents(entries) };
}
