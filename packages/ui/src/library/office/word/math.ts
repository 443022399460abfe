import { DOMParser, XMLSerializer } from '@xmldom/xmldom';
import { strToU8, zipSync } from 'fflate';
import { ommlParaToTex, ommlToTex, openPackage, type Package } from '../../office-files/index.ts';
import { type Formula, placeholder } from './placeholders.ts';

const TEXT_PARTS = ['word/document.xml', 'word/footnotes.xml', 'word/endnotes.xml'];

function liftFormulas(xml: string, formulas: Formula[]): string {
  const document = new DOMParser().parseFromString(xml, 'text/xml');
  const { namespaceURI, prefix } = document.documentElement;
  const make = (name: string, content: Node) => {
    const element = document.createElementNS(namespaceURI, prefix ? `${prefix}:${name}` : name);
    element.appendChild(content);
    return element;
  };
  for (const display of [true, false]) {
    for (const formula of Array.from(document.getElementsByTagNameNS('*', display ? 'oMathPara' : 'oMath'))) {
      const text = make('t', document.createTextNode(placeholder(formulas.length)));
      text.setAttribute('xml:space', 'preserve');
      formulas.push({ tex: display ? ommlParaToTex(formula) : ommlToTex(formula), display });
      const parent = formula.parentNode as Element;
      const run = make('r', text);
      parent.replaceChild(isInParagraph(parent) ? run : make('p', run), formula);
    }
  }
  return new XMLSerializer().serializeToString(document);
}

function isInParagraph(parent: Element | null): boolean {
  if (!parent || parent.localName === 'txbxContent') return false;
  return parent.localName === 'p' || isInParagraph(parent.parentNode as Element | null);
}

/** Puts placeholders where a Word file has formulas, which the converter would drop. Other files pass unchanged. */
export function extractDocxMath(bytes: Uint8Array): { bytes: Uint8Array; formulas: Formula[] } {
  const formulas: Formula[] = [];
  const changed = new Map<string, Uint8Array>();
  let archive: Package;
  try {
    archive = openPackage(bytes);
    for (const name of TEXT_PARTS) {
      const xml = archive.text(name);
      if (xml?.includes('oMath')) changed.set(name, strToU8(liftFormulas(xml, formulas)));
    }
  } catch {
    return { bytes, formulas: [] };
  }
  if (formulas.length === 0) return { bytes, formulas };
  const entries = archive.names.map((name) => [name, changed.get(name) ?? archive.read(name)]);
  return { bytes: zipSync(Object.fromEntries(entries), { level: 0 }), formulas };
}
