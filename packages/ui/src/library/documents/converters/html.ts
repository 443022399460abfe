import { decodeText } from '@lumivane/core/text';
import { colourCodeBlocks } from '../sections/code-blocks.ts';
import { docFromHtml } from '../sections/from-html.ts';
import type { SourceDoc } from '../sections/source-doc.ts';

export async function convert(bytes: Uint8Array, name: string): Promise<SourceDoc> {
  const doc = docFromHtml(decodeText(bytes), 'html', name);
  await colourCodeBlocks(doc.sections[0]!.el);
  return doc;
}
