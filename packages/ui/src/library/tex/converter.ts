import './tex.css';
import { tx } from '@lumivane/core/i18n';
import { encodingOf } from '@lumivane/core/text';
import { loadTypesetter } from '../../kit/typeset/index.ts';
import { colourCodeBlocks, docFromHtml, nestContents, type SourceDoc, textOfFile } from '../documents/index.ts';
import { texToHtml } from './html/document.ts';

const WESTERN = /^[^%\n]*\\usepackage\s*\[(?:latin[19]|ansinew|cp1252)\]\s*\{inputenc\}/m;

/** Older sources in western languages say so in their preamble. */
function decode(bytes: Uint8Array): string {
  const text = textOfFile(bytes);
  return encodingOf(bytes).name === 'gb18030' && WESTERN.test(text) ? new TextDecoder('latin1').decode(bytes) : text;
}

export async function convert(bytes: Uint8Array, name: string): Promise<SourceDoc> {
  const text = decode(bytes);
  if (!text.trim()) return docFromHtml(tx('（空文件）'), 'md', name);
  await loadTypesetter();
  const { html, headings } = texToHtml(text);
  const doc = docFromHtml(html, 'md', name);
  await colourCodeBlocks(doc.sections[0]!.el);
  const entries = headings.map(({ level, title, id }) => ({
    level,
    title: title || tx('（无标题）'),
    section: 0,
    target: id,
  }));
  return { ...doc, toc: nestContents(entries) };
}
