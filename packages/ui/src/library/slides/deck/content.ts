import { renderTex } from '../../../kit/typeset/index.ts';
import { ommlParaToTex, ommlToTex } from '../../office-files/index.ts';
import type { Relationships } from '../xml/parts.ts';
import { attribute, child, children, descendant, type Maybe, relationshipId } from '../xml/xml.ts';

export const isRun = ({ localName }: Element): boolean => localName === 'r' || localName === 'fld';

export const runText = (run: Element): string =>
  children(run, 't')
    .map(({ textContent }) => textContent)
    .join('');

/** The words of a text body or a paragraph on one line. */
export function plainText(body: Maybe): string {
  const pieces = (element: Element): string =>
    isRun(element)
      ? runText(element)
      : `${children(element).map(pieces).join('')}${/^(?:p|br)$/.test(element.localName) ? ' ' : ''}`;
  return body ? pieces(body).replace(/\s+/g, ' ').trim() : '';
}

export const holdsMath = (element: Maybe): boolean => descendant(element, 'oMath') !== undefined;

/** The formulas of a math element, typeset. */
export function mathHtml(math: Element): string {
  const paragraph = descendant(math, 'oMathPara');
  const formulas = paragraph ? [ommlParaToTex(paragraph)] : children(math, 'oMath').map((one) => ommlToTex(one));
  return formulas.map((tex) => tex && renderTex(tex, paragraph !== undefined)).join('');
}

/** The web address that run properties link to. */
export function webLink(rPr: Maybe, rels: Relationships): string | undefined {
  const target = rels.get(relationshipId(child(rPr, 'hlinkClick'), 'id'))?.target;
  return target && /^https?:/i.test(target) ? target : undefined;
}

const UNDERSTOOD = /^(?:$|(?:a14|p14|p15|a15|a16|v)(?: |$))/;

/** The branch of alternate content that is shown. */
export function chosenBranch(alternate: Element): Element | undefined {
  const choice = child(alternate, 'Choice');
  if (choice && (holdsMath(choice) || UNDERSTOOD.test(attribute(choice, 'Requires') ?? ''))) return choice;
  return child(alternate, 'Fallback') ?? choice;
}

/** The children of an element, with the chosen branch in the place of alternate content. */
export const chosenChildren = (parent: Maybe): Element[] =>
  children(parent).flatMap((one) => (one.localName === 'AlternateContent' ? chosenChildren(chosenBranch(one)) : [one]));
