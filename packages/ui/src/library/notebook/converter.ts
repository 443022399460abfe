import './notebook.css';
import { tx } from '@lumivane/core/i18n';
import { decodeText } from '@lumivane/core/text';
import { loadTypesetter } from '../../kit/typeset/index.ts';
import { colourCodeBlocks, docFromHtml, type SourceDoc } from '../documents/index.ts';
import { notebookToHtml } from './notebook-html.ts';

export async function convert(bytes: Uint8Array, name: string): Promise<SourceDoc> {
  const text = decodeText(bytes);
  if (!text.trim()) return docFromHtml(tx('（空文件）'), 'md', name);
  // Places are counted in the finished text, so nothing may fill itself in later.
  if (/\$|\\\\(?:[([]|begin)/.test(text)) await loadTypesetter();
  const doc = docFromHtml(notebookToHtml(text), 'md', name);
  await colourCodeBlocks(doc.sections[0]!.el);
  return doc;
}
