// What an agent is about to do in another program, for people who have to allow it.
import { tx } from '@lumivane/core/i18n';
import { onOneLine } from './errors.ts';
import { isTextInput } from './risk/index.ts';
import { cut, stepLine } from './steps.ts';
import type { DesktopElement, DesktopPointerOpts, DesktopStep, Direction, PointerTarget } from './types.ts';

const SIDES: Record<Direction, () => string> = {
  up: () => tx('上面⟨滚动⟩'),
  down: () => tx('下面⟨滚动⟩'),
  left: () => tx('左边⟨滚动⟩'),
  right: () => tx('右边⟨滚动⟩'),
};
/** What a scroll shows more of. */
export const sideText = (direction: Direction = 'down'): string => SIDES[direction]();

const ROLES: Record<string, () => string> = {
  button: () => tx('按钮⟨控件⟩'),
  link: () => tx('链接⟨控件⟩'),
  menuitem: () => tx('菜单项'),
  checkbox: () => tx('复选框'),
};

/** Foreign words for our quotes, which they can neither leave nor hide in. */
const foreign = (text = ''): string =>
  cut(
    onOneLine(text)
      .replace(/[\p{Cf}\p{Default_Ignorable_Code_Point}]/gu, '')
      .replace(/[\s\u2800]+/g, ' ')
      .replace(/\p{Quotation_Mark}/gu, "'")
      .trim(),
  );

function objectOf(element: DesktopElement | undefined): string | undefined {
  const name = foreign(element?.name);
  const field = isTextInput(element) ? tx('输入框') : undefined;
  // What is typed says enough of a field, while a button without a name could do anything.
  if (!name) return field;
  const role = field ?? ROLES[element!.role.toLowerCase()]?.();
  return role ? tx('「{name}」（{role}）', { name, role }) : tx('「{text}」', { text: name });
}

/** Nothing for a step on something that can't be named. */
function stepWords(step: DesktopStep, element: DesktopElement | undefined): string | undefined {
  const { action, text, value, option, direction, keys, ms } = step;
  if (action === 'press') return tx('按 {keys}', { keys: keys! });
  if (action === 'wait') return tx('等 {ms} 毫秒', { ms: ms! });
  const object = objectOf(element);
  if (!object) return undefined;
  switch (action) {
    case 'click':
      return tx('点击 {object}', { object });
    case 'double_click':
      return tx('双击 {object}', { object });
    case 'right_click':
      return tx('右键点击 {object}', { object });
    case 'select':
      return tx('在 {object} 里选「{text}」', { object, text: foreign(option) });
    case 'toggle':
      return tx('切换 {object}', { object });
    case 'check':
      return tx('勾选 {object}', { object });
    case 'uncheck':
      return tx('取消勾选 {object}', { object });
    case 'focus':
      return tx('把光标放进 {object}', { object });
    case 'type':
      return tx('在 {object} 里填「{text}」', { object, text: foreign(text) });
    case 'set_value':
      return tx('把 {object} 的内容换成「{text}」', { object, text: foreign(value) });
    case 'clear':
      return tx('清空 {object}', { object });
    case 'scroll':
      return tx('滚动 {object}（看{side}的）', { object, side: sideText(direction) });
  }
}

/** The steps as people say them, with the title of their window. Empty when nothing they touch can be named. */
export function stepsInWords(
  steps: readonly DesktopStep[],
  elementOf: (ref: string) => DesktopElement | undefined,
  window?: string,
): string {
  const elements = steps.map(({ ref }) => (ref ? elementOf(ref) : undefined));
  const words = steps.map((step, index) => stepWords(step, elements[index]));
  if (!words.some(Boolean)) return '';
  const lines = words.map((text, index) => text ?? stepLine(steps[index]!, elements[index]));
  const title = foreign(window);
  return [
    ...(lines.length > 1 ? lines.map((line, index) => `${index + 1}. ${line}`) : lines),
    ...(title ? [tx('窗口「{title}」', { title })] : []),
  ].join('\n');
}

/** The same for the real mouse. */
export function pointerInWords(
  { action, dx, dy }: Pick<DesktopPointerOpts, 'action' | 'dx' | 'dy'>,
  targets: readonly Pick<PointerTarget, 'element'>[],
): string {
  const [object, to] = targets.map(({ element }) => objectOf(element));
  if (!object) return '';
  if (action === 'drag') return to ? tx('把 {from} 拖到 {to}', { from: object, to }) : '';
  if (action === 'move') return tx('把鼠标移到 {object}', { object });
  const sideways = dx && !dy && (dx > 0 ? 'right' : 'left');
  const direction = sideways || (dy && dy > 0 ? 'up' : 'down');
  return stepWords({ action, direction }, targets[0]!.element) ?? '';
}
