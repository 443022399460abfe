import { mt } from '@lumivane/core/i18n';
import { quoted } from './errors.ts';
import { isTextInput } from './risk/index.ts';
import type { DesktopElement } from './types.ts';

const MOST_NAMED = 6;
const LONGEST = 40;

const short = (text: string) => (text.length > LONGEST ? `${text.slice(0, LONGEST)}…` : text);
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

/** Says what is different in a window after steps that were only delivered, or that nothing is. */
export function changesText(before: readonly DesktopElement[], after: readonly DesktopElement[]): string {
  const gone = missing(before, after);
  const come = missing(after, before);
  const [old, focused] = [before, after].map((all) => all.find(({ states }) => states?.includes('focused')));
  // A button has the focus after any press of it; a field is pressed for nothing else.
  const isEntered = isTextInput(focused) && (!old || faceOf(old) !== faceOf(focused!));
  if (gone.length + come.length === 0 && isEntered)
    return mt(`现在可以往里打字：${named(focused!)}`, `Typing goes there now: ${named(focused!)}`);
  if (gone.length + come.length === 0)
    return mt(
      '界面上什么都没变：这些步骤可能没起作用。',
      'Nothing in the UI has changed: these steps may have had no effect.',
    );
  const list = (elements: DesktopElement[]) => {
    const more = elements.length - MOST_NAMED;
    return [...elements.slice(0, MOST_NAMED).map(named), ...(more > 0 ? [`… +${more}`] : [])].join(mt('、', ', '));
  };
  return [
    come.length > 0 && mt(`现在有：${list(come)}`, `There now: ${list(come)}`),
    gone.length > 0 && mt(`不在了：${list(gone)}`, `Gone: ${list(gone)}`),
  ]
    .filter(Boolean)
    .join('\n');
}
