import {
  type DesktopElement,
  type DesktopStep,
  isChatApp,
  isFormField,
  isTextInput,
  onOneLine,
  type StepCheck,
} from '../../desktop/index.ts';
import { AMOUNT, isPayLabel } from '../../ui-labels/index.ts';
import { type Surroundings, surroundingsLines } from './surroundings.ts';

/** A program's window as it was read, with the texts between its elements. */
export interface ShownWindow {
  app: string;
  /** What its title bar says. */
  title?: string;
  shown: readonly DesktopElement[];
  at: number;
}

/** Up to so many characters a window, or a part of it, counts as one thing. */
const SMALL = 1500;
const CHOICE = /^(?:checkbox|radiobutton|switch|togglebutton|combobox|popupbutton|menubutton)$/i;
const CONTROL = /button|menu|^tab$|^link$/i;
/** They change by themselves. */
const REPORT = /progress|status|timer|scroll|slider/i;

const textOf = ({ name = '', value = '' }: DesktopElement) =>
  [...new Set([name, value])].filter((text) => text.trim()).join(' ');

/** Buttons say something of the press only by a number or an address. */
function isSaid(element: DesktopElement): boolean {
  const text = textOf(element);
  return !REPORT.test(element.role) && !isTextInput(element) && (!CONTROL.test(element.role) || /[@\d]/.test(text));
}

function fieldOf({ name = '', value = '', role, states = [], secure }: DesktopElement) {
  const isBox = CHOICE.test(role) && !/combo|popup|menu/i.test(role);
  const isOn = states.some((state) => /^(?:checked|selected|on)$/.test(state)) || /^(?:1|true|on)$/i.test(value);
  return { name, value: isBox ? (isOn && '✓') || '' : value, ...(secure && { secret: true }) };
}

/**
 * What says to whom, for how much and on what a press acts: the window's fields and choices, and its words. Of a large window
 * only those beside the element count, and when it pays a larger part around it and all amounts.
 */
function aroundPress(
  { app, shown, at }: ShownWindow,
  element: DesktopElement | undefined,
  pays: boolean,
): Surroundings {
  const place = element ? shown.indexOf(element) : -1;
  const isField = (one: DesktopElement) => one !== element && (isFormField(one) || CHOICE.test(one.role));
  const before = [0];
  for (const one of shown) before.push(before.at(-1)! + (isSaid(one) && !isField(one) ? textOf(one).length : 0));
  const isSmall = before.at(-1)! <= SMALL;
  // In a chat messages come and go close by.
  const isChat = isChatApp(app) && !pays;
  const isBeside = (index: number) => place >= 0 && Math.abs(index - place) <= (isChat ? 1 : 2);
  // What stands beyond a button of the same name goes with that one.
  const alike = element ? shown.filter(({ role, name }) => role === element.role && name === element.name) : [];
  const [from = -1, to = shown.length] = [-1, 1].map((side) => {
    const twin = alike[alike.indexOf(element!) + side];
    return twin && shown.indexOf(twin);
  });
  const isNear = (index: number) =>
    index > from &&
    index < to &&
    (isSmall || (pays && place >= 0 && Math.abs(before[index]! - before[place]!) <= SMALL));
  const words = shown.filter(
    (one, index) =>
      index !== place &&
      !isField(one) &&
      (isBeside(index) || (!isChat && isSaid(one) && isNear(index)) || (pays && AMOUNT.test(textOf(one)))),
  );
  const fields = shown.filter((one) => isFormField(one) || isField(one)).map(fieldOf);
  return {
    at,
    words: words.map(textOf).filter(Boolean),
    fields,
    ...(alike.length > 1 && { which: { at: alike.indexOf(element!) + 1, of: alike.length } }),
  };
}

/** Of a step that needs a word of its own each time. */
export function aroundStep(
  window: ShownWindow,
  { risk, pay, terminal }: StepCheck,
  element: DesktopElement | undefined,
): Surroundings | undefined {
  if (risk !== 'risky' || (terminal && !element)) return undefined;
  return aroundPress(window, element, pay === true || isPayLabel(element?.name));
}

/** What a card shows of each step besides the step itself. Fields stand there once. */
export function linesAround(
  window: ShownWindow | null,
  steps: readonly DesktopStep[],
  checks: readonly StepCheck[],
  elementOf: (ref: string) => DesktopElement | undefined,
): string[][] {
  let toldFields = false;
  return steps.map(({ ref }, index) => {
    const around = window && aroundStep(window, checks[index]!, elementOf(ref ?? ''));
    if (!around) return [];
    const lines = surroundingsLines(toldFields ? { ...around, fields: [] } : around);
    toldFields = true;
    return lines.map(onOneLine);
  });
}
