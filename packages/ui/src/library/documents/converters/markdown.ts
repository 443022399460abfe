import { decodeText } from '@lumivane/core/text';
import { loadTypesetter } from '../../../kit/typeset/index.ts';
import { findFormulas, mdToHtml } from '../../../text/markdown/index.ts';
import { colourCodeBlocks } from '../sections/code-blocks.ts';
import { docFromHtml } from '../sections/from-html.ts';
import type { SourceDoc } from '../sections/source-doc.ts';
import { AS_LINES } from './registry.ts';

export async function convert(bytes: Uint8Array, name: string, view?: string): Promise<SourceDoc> {
  const text = decodeText(bytes);
  // Places are counted in the finished text, so nothing may fill itself in later.
  if (findFormulas(text).length > 0) await loadTypesetter();
  // The line ends stay in the text, where cards count their places.
  const html = view === AS_LINES ? mdToHtml(text, { breaks: true }).replaceAll('<br>', '<br>\n') : mdToHtml(text);
  const doc = docFromHtml(html, 'md', name);
  await colourCodeBlocks(doc.sections[0]!.el);
  return doc;
}
