import { decodeText, encodingOf } from '@lumivane/core/text';
import { colourCodeBlocks } from '../sections/code-blocks.ts';
import { docFromHtml } from '../sections/from-html.ts';
import type { SourceDoc } from '../sections/source-doc.ts';

/** Where a page has to name its encoding, in bytes. */
const HEAD = 2048;
const CHARSET = /<meta[^>]+charset\s*=\s*["']?\s*([\w-]+)|<\?xml[^>]+encoding\s*=\s*["']([\w-]+)/i;

/** Pages that are not Unicode say what they are. */
function decodePage(bytes: Uint8Array): string {
  if (encodingOf(bytes).name !== 'gb18030') return decodeText(bytes);
  const [, meta, xml] = CHARSET.exec(new TextDecoder('latin1').decode(bytes.subarray(0, HEAD))) ?? [];
  try {
    return new TextDecoder(meta ?? xml ?? '').decode(bytes);
  } catch {
    return decodeText(bytes);
  }
}

export async function convert(bytes: Uint8Array, name: string): Promise<SourceDoc> {
  const doc = docFromHtml(decodePage(bytes), 'html', name);
  await colourCodeBlocks(doc.sections[0]!.el);
  return doc;
}
