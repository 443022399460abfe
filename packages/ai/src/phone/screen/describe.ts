/*
 * Puts one planned step on the phone into a short localized line. describePhoneStep chooses the
 * wording by action, objectOf supplies the thing acted on, and conditionsOf supplies the states
 * that a wait looks for. Nothing is searched for here: the caller passes in the element that was
 * found, and it only improves the naming.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { sideText } from '../../desktop/index.ts';
import type { PhoneEl, PhoneStep } from '../native.ts';
import { inBrackets, nameOf } from './elements.ts';
import { isNamed, textTarget } from './find.ts';

/** What a step types is cut to this in its line. */
export const LONGEST_STEP_TEXT = 80;

/** What the model is told about scroll directions. */
export const SCROLL_DIRECTION_TEXT = (): string =>
  mt(
    '要看的内容在哪边：down 看下面的（列表后面；聊天里是更新的消息），up 看上面的（列表前面；聊天里是更早的记录）。说的是内容，不是手指（手指方向相反）',
    'Where the content you want is: down shows what is below (further down a list; newer messages in a chat), up shows what is above (earlier in a list; older chat history). It names the content, not the finger (the finger moves the other way)',
  );

/**
 * A text target wins over the element, the element over a point, and a point over the bare ref.
 * With none of them the result is empty, which the scroll case reads as the whole screen.
 */
function objectOf(step: PhoneStep, element: PhoneEl | null | undefined): string {
  const target = textTarget(step);
  if (target) {
    // "Delete" may have found "Delete all".
    const found = element && !isNamed(element, target) ? `: ${inBrackets(nameOf(element))}` : '';
    return inBrackets(target) + tx('（按字找）') + found;
  }
  if (element) return inBrackets(nameOf(element) || `e${element.i}`);
  if (step.at) return `@${step.at.slice(0, 2).map(Math.round).join()}`;
  return step.ref ?? '';
}

/**
 * Blank or non-string conditions count as not given, so they leave no empty quotes in the line.
 */
function conditionsOf({ expect, expect_gone, expect_app, wait_stable }: PhoneStep): string[] {
  const given = (text?: string) => (typeof text === 'string' ? text.trim() : '');
  const [shows, gone, app] = [given(expect), given(expect_gone), given(expect_app)];
  return [
    shows && tx('「{text}」出现', { text: shows }),
    gone && tx('「{text}」消失', { text: gone }),
    app && tx('换到「{app}」', { app }),
    wait_stable === true ? tx('界面稳住') : '',
  ].filter(Boolean);
}

/** A step in one line, for cards and results. */
export function describePhoneStep(step: PhoneStep, element?: PhoneEl | null): string {
  const object = objectOf(step, element);
  const text = (step.text ?? '').slice(0, LONGEST_STEP_TEXT);
  switch (step.action) {
    case 'tap':
      return tx('点 {object}', { object });
    case 'long_press':
      return tx('长按 {object}', { object });
    case 'type':
      return tx('在 {object} 里填「{text}」', { object, text });
    case 'scroll': {
      const side = sideText(step.direction);
      return object ? tx('滚动 {object}（看{side}的）', { object, side }) : tx('滚动整屏（看{side}的）', { side });
    }
    case 'swipe': {
      const [from, to] = [step.from?.join() ?? '', step.to?.join() ?? ''];
      return tx('从 {from} 滑到 {to}', { from, to });
    }
    case 'back':
      return tx('返回');
    case 'enter':
      return tx('按回车');
    case 'wait': {
      const conditions = conditionsOf(step);
      // A given time hides the conditions, and 0 counts as given. With neither, the line says 1000
      // milliseconds.
      if (step.ms !== undefined || conditions.length === 0) return tx('等 {ms} 毫秒', { ms: step.ms ?? 1000 });
      return tx('等到{conditions}', { conditions: conditions.join(tx('、')) });
    }
  }
}
