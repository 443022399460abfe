import { tx } from '@lumivane/core/i18n';
import mammoth from 'mammoth';
import { checkPackage, openPackage, type Package } from '../../office-files/index.ts';
import { colorStyles, markColors } from './colors.ts';
import { HIDDEN_STYLE, markHidden } from './hidden.ts';
import { extractDocxMath } from './math.ts';
import { markParagraphs, styleMarkedParagraphs } from './paragraph-marks.ts';
import type { WordHtml } from './placeholders.ts';
import { liftReadings, setReadings } from './readings.ts';

const basicStyles = ["p[style-name='Title'] => h1:fresh", "p[style-name='Subtitle'] => h2:fresh", 'u => u'];
/** Some thousand pages. The converter needs thirty times as much memory. */
const MOST_XML = 64 * 2 ** 20;

/** Simple fields, such as the number of a caption, and directions: the converter would drop them with their words. */
const AROUND_WORDS = /<\/?w:(?:fldSimple|dir|bdo)(?=[\s/>])[^<>]*>/g;

/** It also drops these ends of lines and these tabs, so that the words beside them would run together. */
const withKnownBlanks = (xml: string): string =>
  xml.replace(/<w:cr\s*\/>/g, '<w:br/>').replace(/<w:ptab\s[^<>]*\/>/g, '<w:tab/>');

/** A damaged list of styles costs the look, not the text. */
function markLook(xml: string, isMainText: boolean, archive: Package, colors: Set<string>): string {
  try {
    const marked = markHidden(xml, archive.text('word/styles.xml'));
    return isMainText ? markColors(markParagraphs(marked, archive), colors) : marked;
  } catch {
    return xml;
  }
}

/** A .docx file as HTML, with its pictures as data addresses and placeholders for its formulas. */
export async function docxToHtml(file: Uint8Array): Promise<WordHtml> {
  const archive = openPackage(file, { keepsXml: true });
  if (!archive.names.some((name) => /^word\//i.test(name))) throw new Error(tx('不是 Word 文档'));
  checkPackage(archive, MOST_XML);
  const colors = new Set<string>();
  const { bytes, formulas } = extractDocxMath(file, archive, (xml, isMainText) =>
    markLook(liftReadings(withKnownBlanks(xml.replace(AROUND_WORDS, ''))), isMainText, archive, colors),
  );
  // The converter's build for pages reads the first, that for Node the second.
  const input = { arrayBuffer: bytes, buffer: bytes } as unknown as { arrayBuffer: ArrayBuffer };
  const styleMap = [...basicStyles, HIDDEN_STYLE, ...colorStyles(colors)];
  const { value } = await mammoth.convertToHtml(input, { styleMap, convertImage: mammoth.images.dataUri });
  return { html: setReadings(styleMarkedParagraphs(value)), formulas };
}
