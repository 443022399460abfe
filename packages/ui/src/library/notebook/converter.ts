import './notebook.css';
import { tx } from '@lumivane/core/i18n';
import { decodeText } from '@lumivane/core/text';
import { fillFormulas } from '../../kit/typeset/index.ts';
import { colourCodeBlocks, docFromHtml, docFromHtmlParts, type SourceDoc } from '../documents/index.ts';
import { notebookToHtml } from './notebook-html.ts';

export async function convert(bytes: Uint8Array, name: string): Promise<SourceDoc> {
  const text = decodeText(bytes);
  if (!text.trim()) return docFromHtml(tx('（空文件）'), name);
  return docFromHtmlParts(notebookToHtml(text), name, async (cell) => {
    // Places are counted in the finished text, so nothing may fill itself in later.
    await fillFormulas(cell);
    await colourCodeBlocks(cell);
  });
}
