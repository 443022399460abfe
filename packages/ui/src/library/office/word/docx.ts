import { tx } from '@lumivane/core/i18n';
import mammoth from 'mammoth';
import { checkPackage, openPackage } from '../../office-files/index.ts';
import { extractDocxMath } from './math.ts';
import type { WordHtml } from './placeholders.ts';

const styleMap = ["p[style-name='Title'] => h1:fresh", "p[style-name='Subtitle'] => h2:fresh", 'u => u'];
/** Some thousand pages. The converter needs thirty times as much memory. */
const MOST_XML = 64 * 2 ** 20;

/** A .docx file as HTML, with its pictures as data addresses and placeholders for its formulas. */
export async function docxToHtml(file: Uint8Array): Promise<WordHtml> {
  const archive = openPackage(file, { keepsXml: true });
  if (!archive.names.some((name) => /^word\//i.test(name))) throw new Error(tx('不是 Word 文档'));
  checkPackage(archive, MOST_XML);
  const { bytes, formulas } = extractDocxMath(file, archive);
  // The converter's build for pages reads the first, that for Node the second.
  const input = { arrayBuffer: bytes, buffer: bytes } as unknown as { arrayBuffer: ArrayBuffer };
  const { value } = await mammoth.convertToHtml(input, { styleMap, convertImage: mammoth.images.dataUri });
  return { html: value, formulas };
}
