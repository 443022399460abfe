/*
 * Turns a saved page into a document: decodes its bytes, builds the document in slices and colours
 * the code blocks of its first section.
 */
import { decodeText } from '@lumivane/core/text';
import { inSlices } from '../../../kit/platform/index.ts';
import { colourCodeBlocks } from '../sections/code-blocks.ts';
import { docFromSavedPage } from '../sections/from-html.ts';
import type { SourceDoc } from '../sections/source-doc.ts';

export async function convert(bytes: Uint8Array, name: string): Promise<SourceDoc> {
  const doc = await inSlices(docFromSavedPage(decodeText(bytes), name));
  await colourCodeBlocks(doc.sections[0]!.el);
  return doc;
}
