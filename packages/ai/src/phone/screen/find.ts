/*
 * Finds which element a step means, by its visible text or by a point. Labels are compared in
 * folded form, so width variants, blanks and case don't matter. The text search would rather
 * return null than choose between equals, whereas the point search settles overlaps by area.
 * typeTargetOf looks back through earlier steps for the field that Enter will act on.
 */
import type { PhoneEl, PhonePoint, PhoneStep } from '../native.ts';
import { areaOf, hasFlag, holdsPoint, isPressable, nameOf } from './elements.ts';

/** A label for comparing, without blanks and unseen characters. */
const foldLabel = (text = ''): string =>
  text
    .normalize('NFKC')
    .replace(/[\s\p{Z}\p{Cf}]+/gu, '')
    .toLowerCase();
/** Whether a text is all of one of its labels. */
export const isNamed = ({ text, desc, label }: PhoneEl, wanted: string): boolean =>
  [text, desc, label].some((one) => foldLabel(one) === foldLabel(wanted));

const only = <T>(list: readonly T[]): T | null => (list.length === 1 ? list[0]! : null);
const isField = (element: PhoneEl) => hasFlag(element, 'e') && !hasFlag(element, 'd');

/** The one element that a visible text means; null where it could be several. */
export function findElementByText(elements: readonly PhoneEl[], wanted: string, typing = false): PhoneEl | null {
  // A text of nothing but blanks folds to '', which every label would start with, so it has to
  // stop here.
  const text = foldLabel(wanted);
  if (!text) return null;
  const labelled = elements.map((element) => ({
    element,
    labels: [element.text, element.desc, element.label].map((label) => foldLabel(label)).filter(Boolean),
  }));
  const having = (matches: (label: string) => boolean) =>
    labelled.filter(({ labels }) => labels.some(matches)).map(({ element }) => element);
  // From strict to loose: equal, begins with, contains. The loosest tier takes only enabled
  // elements that can be pressed or typed in, since a word inside a longer text proves little.
  const tiers = [
    having((label) => label === text),
    having((label) => label.startsWith(text)),
    having((label) => label.includes(text)).filter(
      (element) => !hasFlag(element, 'd') && hasFlag(element, 'c', 'l', 'e'),
    ),
  ];
  // When typing, the first tier with an enabled field wins, even below a better match that is no
  // field: for "Name", the field "Name (required)" is taken over a heading "Name".
  const fields = typing ? tiers.map((tier) => tier.filter(isField)).find((tier) => tier.length > 0) : undefined;
  if (fields) return only(fields);
  const tier = tiers.find(({ length }) => length > 0) ?? [];
  // Within the best tier, a button beats a plain text of the same name. Two buttons give null; the
  // search doesn't go on to a looser tier.
  const pressable = tier.filter((element) => !hasFlag(element, 'd', 'e') && isPressable(element));
  if (pressable.length > 0) return only(pressable);
  const inputs = tier.filter(isField);
  return only(inputs.length > 0 ? inputs : tier);
}

/** The smallest element with a name there. */
export const elementAtPoint = (elements: readonly PhoneEl[], x: number, y: number): PhoneEl | null =>
  elements
    .filter((element) => nameOf(element) && holdsPoint(element, [x, y] as PhonePoint))
    .reduce<PhoneEl | null>((best, element) => (best && areaOf(best) <= areaOf(element) ? best : element), null);

/** The text by which a step names its element. */
export const textTarget = ({ ref, at, target }: PhoneStep): string =>
  ref === undefined && at === undefined && typeof target === 'string' ? target.trim() : '';

/** The field in which Enter will be pressed. */
export function typeTargetOf(
  steps: readonly PhoneStep[],
  resolved: readonly (PhoneEl | null | undefined)[],
  index: number,
  elements: readonly PhoneEl[],
): PhoneEl | null {
  // `resolved` must run parallel to `steps`. Without an earlier type step the index is -1, `step`
  // is undefined, and the focused field at the end decides.
  const typed = steps.slice(0, index).findLastIndex(({ action }) => action === 'type');
  const step = steps[typed];
  if (step && resolved[typed]) return resolved[typed];
  // The field was named but not found, so an element is made up to carry its name. Only its label
  // and input flag mean anything; the index and bounds do not.
  if (step && textTarget(step)) return { i: -1, label: textTarget(step), b: [0, 0, 0, 0], f: 'e' };
  return elements.find((element) => hasFlag(element, 'e') && hasFlag(element, 'f')) ?? null;
}
