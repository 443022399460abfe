/*
 * Writes a snapshot of a page as lines of text for the model, in the language that mt picks. The
 * tab and the position come first, then a line for each item, then the page's text if it is wanted
 * and there is any.
 */
import { mt } from '@lumivane/core/i18n';
import type { Snap, SnapItem } from './types.ts';

function itemLine({ ref, role, name, checked, filled, value }: SnapItem): string {
  return [
    `[${ref}] ${role}`,
    mt(`「${name || '无名字'}」`, ` "${name || 'unnamed'}"`),
    checked === true && mt(' 已勾选', ' (checked)'),
    checked === false && mt(' 未勾选', ' (unchecked)'),
    filled && mt(' 已填', ' (filled)'),
    value && mt(' 值：', ' value: ') + value,
  ]
    .filter(Boolean)
    .join('');
}

/** A snapshot as the model reads it. `mine`: the agent opened the tab. */
export function formatSnap(id: string, mine: boolean, snap: Snap, withText = true): string {
  const { title, url, items, more, text } = snap;
  const height = Math.max(1, snap.vh);
  const screens = Math.max(1, Math.ceil(snap.h / height));
  // The middle of the viewport decides. With y 900, vh 800 and h 2000 there are 3 screens, and
  // 1300 / 800 rounds down to 1, which makes it screen 2.
  const screen = Math.min(screens, Math.floor((snap.y + snap.vh / 2) / height) + 1);
  const listed = items.map(itemLine);
  const firstOff = items.findIndex(({ on }) => !on);
  const offScreen = mt(
    '—— 以下不在屏幕上（点击时会自动滚过去） ——',
    '—— The following are off screen (they will be scrolled into view when clicked) ——',
  );
  // This relies on the items on screen coming first, and has to happen while `listed` still
  // matches `items` index by index.
  if (firstOff >= 0) listed.splice(firstOff, 0, offScreen);
  if (items.length === 0) listed.push(mt('（没有找到可交互元素）', '(No interactive elements found)'));
  if (more > 0)
    listed.push(
      mt(
        `…还有 ${more} 个没列出（用 full 读更多，或滚动到那附近再读）`,
        `…${more} more not listed (use full to read more, or scroll near them and read again)`,
      ),
    );
  return [
    mt(
      `标签页 ${id}${mine ? '（你开的）' : ''}：${title || '（无标题）'} — ${url}`,
      `Tab ${id}${mine ? ' (opened by you)' : ''}: ${title || '(untitled)'} — ${url}`,
    ),
    mt(`位置：第 ${screen} / ${screens} 屏`, `Position: screen ${screen} of ${screens}`),
    '',
    mt(
      '可交互元素（[编号]，屏幕上看得到的在前）：',
      'Interactive elements ([ref]; those visible on screen come first):',
    ),
    ...listed,
    ...(withText && text ? ['', mt('正文：', 'Page text:'), text] : []),
  ].join('\n');
}
