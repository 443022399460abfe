import { mt } from '@lumivane/core/i18n';
import { quoted } from './errors.ts';
import { isTextInput } from './risk/index.ts';
import type { DesktopElement } from './types.ts';

const MOST_NAMED = 6;
const LONGEST = 40;

const short = (text: string) => {
  const line = text.replace(/\s+/g, ' ');
  return line.length > LONGEST ? `${line.slice(0, LONGEST)}…` : line;
};
const named = ({ role, name, value, secure }: DesktopElement) =>
  [role, name && quoted(short(name)), !secure && value && value !== name && `= ${quoted(short(value))}`]
    .filter(Boolean)
    .join(' ');

/** What an element shows, without its number, which is new in each snapshot. */
const faceOf = ({ role, name = '', value = '', states = [] }: DesktopElement) =>
  JSON.stringify([role, name, value, states.filter((state) => state !== 'focused')]);

/** Those of the first list that the second lacks, each counted as often as it is there. */
function missing(from: readonly DesktopElement[], among: readonly DesktopElement[]): DesktopElement[] {
  const counts = new Map<string, number>();
  for (const element of among) counts.set(faceOf(element), (counts.get(faceOf(element)) ?? 0) + 1);
  return from.filter((element) => {
    const left = counts.get(faceOf(element)) ?? 0;
    counts.set(faceOf(element), left - 1);
    return left <= 0;
  });
}

/**
 * Says what is different in a window after steps that were only delivered, or that nothing is. What has opened beside it
 * is told elsewhere, and then nothing need be different in the window itself.
 */
export function changesText(
  before: readonly DesktopElement[],
  after: readonly DesktopElement[],
  hasOpened = false,
): string {
  const gone = missing(before, after);
  const come = missing(after, before);
  const [old, focused] = [before, after].map((all) => all.find(({ states }) => states?.includes('focused')));
  // A button has the focus after any press of it; a field is pressed for nothing else.
  const isEntered = isTextInput(focused) && (!old || faceOf(old) !== faceOf(focused!));
  if (gone.length + come.length === 0) {
    if (isEntered) return mt(`现在的焦点在：${named(focused!)}`, `The focus is now on ${named(focused!)}`);
    if (hasOpened) return '';
    return mt(
      '界面上什么都没变：这些步骤可能没起作用。',
      'Nothing in the UI has changed: these steps may have had no effect.',
    );
  }
  const list = (elements: DesktopElement[], others: DesktopElement[]) => {
    const names = new Set(others.map(named));
    const shown = elements.slice(0, MOST_NAMED).map((element) => {
      const name = named(element);
      const states = element.states?.filter((state) => state !== 'focused') ?? [];
      return names.has(name) && states.length > 0 ? `${name} [${states.join(', ')}]` : name;
    });
    const more = elements.length - MOST_NAMED;
    return [...shown, ...(more > 0 ? [`… +${more}`] : [])].join(mt('、', ', '));
  };
  return [
    come.length > 0 && mt(`现在有：${list(come, gone)}`, `There now: ${list(come, gone)}`),
    gone.length > 0 && mt(`不在了：${list(gone, come)}`, `Gone: ${list(gone, come)}`),
  ]
    .filter(Boolean)
    .join('\n');
}
