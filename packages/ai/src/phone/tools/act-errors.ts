/*
 * Puts the failure of a single step into words the model can act on, each with a way to go on. The
 * error is matched by the code it contains, so extra text around the code does no harm, and what
 * matches none of them goes to the call's general error wording.
 */
import { mt } from '@lumivane/core/i18n';
import type { PhoneCall } from '../call.ts';
import type { PhoneStep, PhoneStepResult } from '../native.ts';
import { inBrackets, scaledPoint, textTarget } from '../screen/index.ts';
import { payTargetInexact } from '../waits.ts';

const MOST_CANDIDATES = 6;

/** Why a step was not carried out, for the model. */
export function actErrorText(
  call: PhoneCall,
  step: PhoneStep,
  { error = '', candidates = [] }: PhoneStepResult,
): string {
  const target = textTarget(step) && inBrackets(textTarget(step));
  const size = call.screen();
  if (error.includes('ambiguous_target')) {
    const places = candidates.slice(0, MOST_CANDIDATES).map(({ label, x, y }) => {
      // With a known size the places are rescaled, so that the model can hand one back as `at`.
      const at = size ? scaledPoint([x, y], size) : [x, y];
      return `${inBrackets(label)}@${at.join()}`;
    });
    const list = places.length > 0 ? mt(`：${places.join('、')}`, `: ${places.join(', ')}`) : '';
    return mt(
      `屏上对得上${target}的有好几个，不知道是哪一个${list}。把字写全一点，或者用 at 点其中一个的位置、用 ref 指定`,
      `several things on screen match${target && ` ${target}`}, so it is unclear which one${list}. Write more of the text, or tap one of them with at at its position, or give a ref`,
    );
  }
  if (error.includes('target_not_found'))
    return mt(
      `屏上没找到${target || '要找的字'}（控件和截图认字里都没有）：先 phone_observe 看看现在的界面，换个说法，或者先滚动、换页再找`,
      `${target || 'that text'} was not found on screen (neither in the controls nor in the recognized text): look with phone_observe first, then word it differently, or scroll / change page and try again`,
    );
  // Quotes the first candidate alone, and copes with there being none.
  if (error.includes('pay_target_inexact')) return payTargetInexact(candidates[0]?.label);
  return call.phoneError(new Error(error)).message;
}
