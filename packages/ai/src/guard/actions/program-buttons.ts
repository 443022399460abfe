import {
  type DesktopElement,
  type DesktopStep,
  isBrowserApp,
  isButton,
  parseCombo,
  type RiskCtx,
  type StepCheck,
} from '../../desktop/index.ts';
import {
  isDismissLabel,
  isHarmlessLabel,
  isPayLabel,
  isWordless,
  meaningsOf,
  showsSum,
} from '../../ui-labels/index.ts';
import type { ShownWindow } from './program-around.ts';
import { type Reason, reasonOfLabels } from './surface.ts';

const namesOf = ({ name, value }: DesktopElement) => [name, value].filter((text) => text?.trim());

/** Something is sold there. A sheet full of totals sells nothing. */
const sells = ({ app, shown }: ShownWindow, { bundle }: RiskCtx) =>
  isBrowserApp(app, bundle) || shown.some((element) => namesOf(element).some(isPayLabel));

/** At most so many buttons answer a dialog's question. */
const MOST_ANSWERS = 4;
/** A browser's page, or a dialog with "Cancel": what its other buttons do can't be taken back. A program's many tools can. */
const asksForKnown = ({ app, shown }: ShownWindow, { bundle }: RiskCtx) => {
  const buttons = shown.filter((element) => isButton(element) && !namesOf(element).every(isWordless));
  return (
    isBrowserApp(app, bundle) ||
    (buttons.length <= MOST_ANSWERS && buttons.some((element) => namesOf(element).some(isDismissLabel)))
  );
};

/** The steps as they were judged, and each press on a button that isn't known as harmless where it may be grave. */
export function checksOfButtons(
  window: ShownWindow | null,
  steps: readonly DesktopStep[],
  checks: readonly StepCheck[],
  elementOf: (ref: string) => DesktopElement | undefined,
  ctx: RiskCtx,
): StepCheck[] {
  if (!window) return [...checks];
  const { shown } = window;
  const texts = shown.filter((element) => !isButton(element)).map((element) => namesOf(element).join(' '));
  const isSum = sells(window, ctx) && showsSum(texts);
  if (!isSum && !asksForKnown(window, ctx)) return [...checks];
  // A program's own buttons stand before all that it shows.
  const content = shown.findIndex(({ role }) => /text$|heading|label/i.test(role));
  let focused = ctx.focused ?? undefined;
  return steps.map(({ action, ref, keys }, index) => {
    const check = checks[index]!;
    const element = ref ? elementOf(ref) : focused;
    if (ref) focused = element;
    const presses =
      action === 'click' || (action === 'press' && /^(?:return|space)$/.test(parseCombo(keys)?.key ?? ''));
    if (
      !presses ||
      check.risk !== 'normal' ||
      !element ||
      !isButton(element) ||
      /popup|menu|toggle|radio/i.test(element.role)
    )
      return check;
    const names = namesOf(element);
    if (shown.indexOf(element) < content || names.every(isWordless) || names.some(isHarmlessLabel)) return check;
    const isUnknown = names.every((name) => meaningsOf(name).size === 0);
    return isSum || isUnknown
      ? { risk: 'risky', words: names.join(' '), ...(isSum ? { pay: true } : { unknown: true }) }
      : check;
  });
}

/** Why somebody is asked before such steps. */
export function reasonOfSteps(
  checks: readonly Pick<StepCheck, 'risk' | 'words' | 'pay' | 'unknown'>[],
): Reason | undefined {
  const words = checks.filter(({ risk }) => risk === 'risky').flatMap((check) => check.words.split(' / '));
  const reason = reasonOfLabels(words);
  if (checks.some(({ pay }) => pay) && reason !== 'pays' && reason !== 'orders') return 'beside-sum';
  return reason ?? (checks.some(({ unknown }) => unknown) ? 'unclear' : undefined);
}
