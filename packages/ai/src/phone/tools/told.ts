// What somebody who can't see the phone has to know of its screen, before they allow what can't be undone.
import { tx } from '@lumivane/core/i18n';
import { surroundingsLines } from '../../guard/index.ts';
import type { PhoneEl, PhoneSnap, PhoneStepAction } from '../native.ts';
import {
  hasFlag,
  isPressable,
  LONGEST_STEP_TEXT,
  labelOf,
  nameOf,
  onOneLine,
  type ScreenSize,
} from '../screen/index.ts';
import { amountsOf, headingOf } from './same-words.ts';
import { isRisky, type JudgedStep } from './steps.ts';

/** They leave the screen as it is. */
const STAYING: readonly PhoneStepAction[] = ['type', 'wait'];

interface ShownScreen {
  snap: PhoneSnap;
  size: ScreenSize | undefined;
  /** The text that was last shared to the app in front. */
  shared: string | undefined;
}

const quoted = (texts: readonly string[]) =>
  texts.map((text) => tx('写着：「{text}」', { text: onOneLine(text) })).join('\n');

/** What would go out besides what the steps type: the texts that stand in fields, or were shared to the app. */
export function standingTexts({ snap, shared = '' }: ShownScreen, judged: readonly JudgedStep[]): string {
  const fields = snap.elements.filter((one) => hasFlag(one, 'e') && !hasFlag(one, 'p'));
  const typed = judged.map(({ step }) => step.text);
  const texts = [shared, ...fields.map(({ text = '' }) => text)];
  return quoted(texts.filter((text) => text.trim() && !typed.includes(text)));
}

/** What the steps type, where their lines cut it short. */
export const longTexts = (judged: readonly JudgedStep[]): string =>
  quoted(judged.flatMap(({ step: { text = '' } }) => (text.length > LONGEST_STEP_TEXT ? text : [])));

/** Of several "Delete" the name doesn't say which one it is. */
function whichOf(element: PhoneEl, { elements }: PhoneSnap): string[] {
  const alike = elements.filter((one) => isPressable(one) && !hasFlag(one, 'e') && nameOf(one) === nameOf(element));
  const at = alike.findIndex(({ i }) => i === element.i) + 1;
  return at > 0 ? surroundingsLines({ at: 0, words: [], fields: [], which: { at, of: alike.length } }) : [];
}

/** Whom it goes to and what it costs, as far as the screen tells: the words at its top, and for a payment the amounts. */
export function aboutScreen({ snap, size }: ShownScreen, judged: readonly JudgedStep[]): string {
  const before = judged.slice(0, judged.findIndex(isRisky));
  const stays = before.every(
    ({ step, element }) => STAYING.includes(step.action) || (element && hasFlag(element, 'e')),
  );
  if (!size || !stays) return '';
  const wordsOf = (found: PhoneEl[]) => [...new Set(found.map((one) => onOneLine(labelOf(one))))].join(' · ');
  const top = wordsOf(headingOf(snap, size));
  const pays = judged.some(({ risk }) => risk.pay);
  const amounts = pays ? wordsOf(amountsOf(snap).reverse()) : '';
  return [
    top && tx('屏幕最上面：{text}', { text: top }),
    amounts && tx('屏幕上的金额：{text}', { text: amounts }),
    ...judged.filter(isRisky).flatMap(({ element }) => (element ? whichOf(element, snap) : [])),
  ]
    .filter(Boolean)
    .join('\n');
}
