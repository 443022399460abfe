import { DOMParser } from '@xmldom/xmldom';
import { strToU8, zipSync } from 'fflate';
import { ommlParaToTex, ommlToTex, type Package } from '../../office-files/index.ts';
import { type Formula, placeholder } from './placeholders.ts';

const TEXT_PARTS = ['word/document.xml', 'word/footnotes.xml', 'word/endnotes.xml'];

const ROOT = /<(([\w.-]+:)?[\w.-]+)[^<>]*>/;
const LANDMARKS = /<(\/?)(?:[\w.-]+:)?(p|txbxContent|oMathPara|oMath)(?=[\s/>])[^<>]*>/g;

/** Parses only the formulas: the whole text would take as long again as its conversion. */
function liftFormulas(xml: string, formulas: Formula[]): string {
  const [rootTag, root, w = ''] = ROOT.exec(xml)!;
  /** The paragraphs and text boxes around the place that is read. */
  const around: string[] = [];
  let [lifted, copied, start, depth] = ['', 0, 0, 0];
  for (const { 0: tag, 1: closes, 2: name = '', index } of xml.matchAll(LANDMARKS)) {
    const step = closes ? -1 : tag.endsWith('/>') ? 0 : 1;
    if (!name.startsWith('oMath')) {
      if (step > 0) around.push(name);
      else if (step < 0) around.pop();
      continue;
    }
    if (depth === 0) start = index;
    depth += step;
    if (depth > 0) continue;
    // A formula is hidden as a whole.
    const look = xml.slice(start, index).includes('<w:vanish/>') ? '<w:rPr><w:vanish/></w:rPr>' : '';
    const run = `<${w}r>${look}<${w}t xml:space="preserve">${placeholder(formulas.length)}</${w}t></${w}r>`;
    lifted += xml.slice(copied, start) + (around.at(-1) === 'p' ? run : `<${w}p>${run}</${w}p>`);
    copied = index + tag.length;
    const piece = new DOMParser().parseFromString(`${rootTag}${xml.slice(start, copied)}</${root}>`, 'text/xml');
    const formula = piece.documentElement.firstChild as Element;
    const display = name === 'oMathPara';
    formulas.push({ tex: display ? ommlParaToTex(formula) : ommlToTex(formula), display });
  }
  return lifted + xml.slice(copied);
}

/**
 * Puts placeholders where a Word file has formulas, which the converter would drop, and has its texts marked.
 * Files without either pass unchanged.
 */
export function extractDocxMath(
  bytes: Uint8Array,
  archive: Package,
  mark = (xml: string, _isMainText: boolean) => xml,
): { bytes: Uint8Array; formulas: Formula[] } {
  const formulas: Formula[] = [];
  const changed = new Map<string, Uint8Array>();
  try {
    for (const name of TEXT_PARTS) {
      const xml = archive.text(name) ?? '';
      const lifted = xml.includes('oMath') ? liftFormulas(xml, formulas) : xml;
      const marked = mark(lifted, name === TEXT_PARTS[0]);
      if (marked !== xml) changed.set(name, strToU8(marked));
    }
  } catch {
    return { bytes, formulas: [] };
  }
  if (changed.size === 0) return { bytes, formulas };
  const entries = archive.names.map((name) => [name, changed.get(name) ?? archive.read(name)]);
  return { bytes: zipSync(Object.fromEntries(entries), { level: 0 }), formulas };
}
