// A button is pressed for what stands around it: the same word pays another price, or sends to somebody else.
import { AMOUNT, isSameText } from '../../ui-labels/index.ts';
import type { PhoneEl, PhoneSnap } from '../native.ts';
import type { ScreenSize } from '../screen/index.ts';
import { centreOf, hasFlag, holdsElement, labelOf, onOneLine, pixelPoint } from '../screen/index.ts';
import type { JudgedStep } from './steps.ts';

/** The part of the screen in which an app names the chat or page that is open. */
const TOP = 0.12;
const EDGE = 0.03;
/** How far from a button its own words may stand. */
const BESIDE = 0.15;
/** What a chat tells of the other side, which changes all the time. */
const PRESENCE =
  /^(?:online|active now|(?:.* is )?(?:typing|recording)\b.*|last seen .*|active .* ago|在线|.*正在(?:输入|说话|讲话).*)$/i;

const isWorded = (element: PhoneEl) => labelOf(element).trim() !== '';

/** What names the open chat or page. What scrolls below a heading is none. */
export function headingOf({ elements }: PhoneSnap, { height }: ScreenSize): PhoneEl[] {
  const lists = elements.filter((one) => hasFlag(one, 's') && one.b[1] > height * EDGE);
  const end = Math.min(height * TOP, ...lists.map(({ b }) => b[1]));
  return elements.filter((one) => !hasFlag(one, 'e') && isWorded(one) && one.b[3] <= end);
}

export const amountsOf = ({ elements }: PhoneSnap): PhoneEl[] =>
  elements.filter((one) => !hasFlag(one, 'e') && AMOUNT.test(labelOf(one)));

/** The words by which the steps mean what they do. For money and access that is the whole screen. */
function meaningOf(judged: readonly JudgedStep[], snap: PhoneSnap, size: ScreenSize): string[] {
  const { elements } = snap;
  const worded = elements.filter((one) => isWorded(one) && !hasFlag(one, 'p'));
  const wordsOf = (found: readonly PhoneEl[]) => found.map((one) => onOneLine(labelOf(one)));
  if (judged.some(({ risk }) => risk.pay || risk.security)) return wordsOf(worded);

  const pressed = judged.flatMap(({ step, element }) => {
    if (element) return { element, y: centreOf(element)[1] };
    return step.at ? { element, y: pixelPoint(step.at, size)[1] } : [];
  });
  const heading = new Set(headingOf(snap, size).filter((one) => !PRESENCE.test(labelOf(one).trim())));
  const isBeside = (one: PhoneEl) =>
    pressed.some(({ element, y }) => {
      const isNear = one.b[1] <= y + size.height * BESIDE && one.b[3] >= y - size.height * BESIDE;
      // Messages come and go above the button that sends one.
      const list = elements.find((other) => hasFlag(other, 's') && other !== one && holdsElement(other, one));
      return isNear && (!list || (element !== null && holdsElement(list, element)));
    });
  return wordsOf(worded.filter((one) => hasFlag(one, 'e') || heading.has(one) || isBeside(one)));
}

/** Whether the steps still mean what they did on the reading by which they were allowed. */
export function meanTheSame(
  before: { judged: readonly JudgedStep[]; snap: PhoneSnap },
  now: { judged: readonly JudgedStep[]; snap: PhoneSnap },
  size?: ScreenSize,
): boolean {
  if (!size) return true;
  const [was, is] = [before, now].map(({ judged, snap }) => meaningOf(judged, snap, size)) as [string[], string[]];
  const seconds = ((now.snap.at ?? 0) - (before.snap.at ?? 0)) / 1000;
  return was.length === is.length && was.every((text, index) => isSameText(text, is[index]!, seconds));
}
