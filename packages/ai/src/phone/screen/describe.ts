import { mt } from '@lumivane/core/i18n';
import type { PhoneDirection, PhoneEl, PhoneStep } from '../native.ts';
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

const SIDES: Record<PhoneDirection, string> = { up: '上面', down: '下面', left: '左边', right: '右边' };
export const sideText = (direction: PhoneDirection = 'down'): string => mt(SIDES[direction], direction);

function objectOf(step: PhoneStep, element: PhoneEl | null | undefined): string {
  const target = textTarget(step);
  if (target) {
    // "Delete" may have found "Delete all".
    const found = element && !isNamed(element, target) ? `: ${inBrackets(nameOf(element))}` : '';
    return inBrackets(target) + mt('（按字找）', ' (by text)') + found;
  }
  if (element) return inBrackets(nameOf(element) || `e${element.i}`);
  if (step.at) return `@${step.at.slice(0, 2).map(Math.round).join()}`;
  return step.ref ?? '';
}

function conditionsOf({ expect, expect_gone, expect_app, wait_stable }: PhoneStep): string[] {
  const given = (text?: string) => (typeof text === 'string' ? text.trim() : '');
  const [shows, gone, app] = [given(expect), given(expect_gone), given(expect_app)];
  return [
    shows && mt(`「${shows}」出现`, `"${shows}" appears`),
    gone && mt(`「${gone}」消失`, `"${gone}" is gone`),
    app && mt(`换到「${app}」`, `"${app}" is in front`),
    wait_stable === true ? mt('界面稳住', 'the UI settles') : '',
  ].filter(Boolean);
}

/** A step in one line, for cards and results. */
export function describePhoneStep(step: PhoneStep, element?: PhoneEl | null): string {
  const object = objectOf(step, element);
  const text = (step.text ?? '').slice(0, LONGEST_STEP_TEXT);
  switch (step.action) {
    case 'tap':
      return mt(`点 ${object}`, `Tap ${object}`);
    case 'long_press':
      return mt(`长按 ${object}`, `Long-press ${object}`);
    case 'type':
      return mt(`在 ${object} 里填「${text}」`, `Type "${text}" into ${object}`);
    case 'scroll': {
      const side = sideText(step.direction);
      return mt(
        `滚动${object ? ` ${object}` : '整屏'}（看${side}的）`,
        `Scroll ${object || 'the screen'} (to see what is ${side})`,
      );
    }
    case 'swipe': {
      const [from, to] = [step.from?.join() ?? '', step.to?.join() ?? ''];
      return mt(`从 ${from} 滑到 ${to}`, `Swipe from ${from} to ${to}`);
    }
    case 'back':
      return mt('返回', 'Back');
    case 'enter':
      return mt('按回车', 'Press Enter');
    case 'wait': {
      const conditions = conditionsOf(step);
      if (step.ms !== undefined || conditions.length === 0)
        return mt(`等 ${step.ms ?? 1000} 毫秒`, `Wait ${step.ms ?? 1000} ms`);
      return mt('等到', 'Wait until ') + conditions.join(mt('、', ', '));
    }
  }
}
