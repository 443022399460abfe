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

/** The numbers are drawn by the style sheet, so that they are no part of the text that is searched and excerpted. */
function numberLines(block: HTMLElement, code: string): void {
  const count = code.replace(/\n$/, '').split('\n').length;
  block.dataset.lines = Array.from({ length: count }, (_, index) => index + 1).join('\n');
}

export async function convert(bytes: Uint8Array, name: string): Promise<SourceDoc> {
  const code = textOfFile(bytes).replace(/\r\n?/g, '\n');
  if (!code.trim()) return docFromHtml(tx('（空文件）'), 'md', name);
  const language = LANGUAGES[extOf(name)] ?? extOf(name);
  const doc = docFromHtml(
    `<pre class="code-file" data-lang="${language}"><code>${escapeHtml(code)}</code></pre>`,
    'md',
    name,
  );
  const block = doc.sections[0]!.el.querySelector('pre')!;
  numberLines(block, code);
  await colourCode(block.querySelector('code')!, language, LONGEST_COLOURED).catch(() => {});
  const entries = codeOutline(code, language).map(({ title, depth, at }) => ({ level: depth, title, section: 0, at }));
  return { ...doc, toc: nestContents(entries) };
}
