import {
  type DesktopElement,
  type DesktopStep,
  isBrowserApp,
  isButton,
  parseCombo,
  type RiskCtx,
  type StepCheck,
} from '../../desktop/index.ts';
import { isHarmlessLabel, isPayLabel, isWordless, showsSum } from '../../ui-labels/index.ts';
import type { ShownWindow } from './program-around.ts';
import { type Reason, reasonOfLabels } from './surface.ts';

const namesOf = ({ name, value }: DesktopElement) => [name, value].filter((text) => text?.trim());

/** Something is sold there. A sheet full of totals sells nothing. */
const sells = ({ app, shown }: ShownWindow, { bundle }: RiskCtx) =>
  isBrowserApp(app, bundle) || shown.some((element) => namesOf(element).some(isPayLabel));

/** The steps as they were judged, and beside a sum also each button that isn't known as harmless. */
export function checksBesideSum(
  window: ShownWindow | null,
  steps: readonly DesktopStep[],
  checks: readonly StepCheck[],
  elementOf: (ref: string) => DesktopElement | undefined,
  ctx: RiskCtx,
): StepCheck[] {
  const texts = window?.shown.filter((element) => !isButton(element)).map((element) => namesOf(element).join(' '));
  if (!window || !sells(window, ctx) || !showsSum(texts ?? [])) return [...checks];
  const { shown } = window;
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
    const isOwn = shown.indexOf(element) < content || names.every(isWordless) || names.some(isHarmlessLabel);
    return isOwn ? check : { risk: 'risky', words: names.join(' '), pay: true };
  });
}

/** Why somebody is asked before such steps. */
export function reasonOfSteps(checks: readonly Pick<StepCheck, 'risk' | 'words' | 'pay'>[]): Reason | undefined {
  const words = checks.filter(({ risk }) => risk === 'risky').flatMap((check) => check.words.split(' / '));
  const reason = reasonOfLabels(words);
  return checks.some(({ pay }) => pay) && reason !== 'pays' && reason !== 'orders' ? 'beside-sum' : reason;
}
