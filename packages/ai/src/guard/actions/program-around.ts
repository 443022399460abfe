import {
  type DesktopElement,
  type DesktopStep,
  isChatApp,
  isFormField,
  onOneLine,
  type StepCheck,
} from '../../desktop/index.ts';
import { AMOUNT, isPayLabel } from '../../ui-labels/index.ts';
import { type Surroundings, surroundingsLines } from './surroundings.ts';

/** A program's window as it was read, with the texts between its elements. */
export interface ShownWindow {
  app: string;
  shown: readonly DesktopElement[];
  at: number;
}

const textOf = ({ name = '', value = '' }: DesktopElement) =>
  [...new Set([name, value])].filter((text) => text.trim()).join(' ');

/**
 * What says to whom, for how much and on what a press acts: the words beside the element, the window's fields, and the amounts
 * when it pays. Without an element, as for a key, nothing stands beside it.
 */
export function aroundPress(
  { app, shown, at }: ShownWindow,
  element: DesktopElement | undefined,
  pays: boolean,
): Surroundings {
  const place = element ? shown.indexOf(element) : -1;
  // In a chat messages come and go close by.
  const reach = isChatApp(app) ? 1 : 2;
  const isBeside = (index: number) => place >= 0 && index !== place && Math.abs(index - place) <= reach;
  const words = shown.filter(
    (one, index) => !isFormField(one) && index !== place && (isBeside(index) || (pays && AMOUNT.test(textOf(one)))),
  );
  const fields = shown
    .filter(isFormField)
    .map(({ name = '', value = '', secure }) => ({ name, value, ...(secure && { secret: true }) }));
  const alike = element ? shown.filter(({ role, name }) => role === element.role && name === element.name) : [];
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
