import { glyphShortcuts, tx } from '@lumivane/core/i18n';
import type { KeyboardEvent } from 'react';
import { isPhoneShell, isSendKey } from '../../frame/app/index.ts';
import { isComposing } from '../../kit/controls/index.ts';
import { keepTyping } from '../../kit/shortcuts/index.ts';

/** A steer reaches the model within the running turn, a follow-up after it. */
export type SendMode = 'steer' | 'followUp';

/** What an empty composer says while its chat works. */
export const goOnHint = (): string =>
  isPhoneShell() ? tx('接着说：发送后排队') : glyphShortcuts(tx('接着说：Enter 排队，⌥Enter 插话'));

export interface ComposerKeys {
  /** The open suggestion menu. */
  menu?: { count: number; selected: number; select(index: number): void; pick(index: number): void; close(): void };
  cyclePerm?: () => void;
  send(mode: SendMode): void;
  escape(): void;
  backspace?: () => void;
  /** Given while a card waits above the composer, from which Shift+Tab may not lead back. */
  toCard?: () => void;
}

/** Whether the caret stands in the first line that the user sees: the box wraps long ones. */
function isInFirstLine(box: HTMLTextAreaElement): boolean {
  const { value, selectionStart, clientWidth } = box;
  // A word that doesn't fit stands whole in the next line.
  const restOfWord = /^[!-~\u00c0-\u024f]*/.exec(value.slice(selectionStart))![0];
  const before = value.slice(0, selectionStart) + restOfWord;
  if (before.includes('\n')) return false;
  const pen = before === '' ? null : document.createElement('canvas').getContext('2d');
  if (!pen) return true;
  const { font, paddingLeft, paddingRight } = getComputedStyle(box);
  pen.font = font;
  const width = clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
  return pen.measureText(before).width <= width;
}

function actionOf(
  event: KeyboardEvent<HTMLTextAreaElement>,
  { menu, ...composer }: ComposerKeys,
): (() => void) | undefined {
  const { key, shiftKey, altKey } = event;
  if (isComposing(event)) return undefined;
  if (key === 'Tab' && shiftKey) return composer.cyclePerm;
  if (menu) {
    const selected = Math.min(menu.selected, menu.count - 1);
    if (key === 'ArrowDown') return () => menu.select((selected + 1) % menu.count);
    if (key === 'ArrowUp') return () => menu.select((selected + menu.count - 1) % menu.count);
    if (key === 'Tab' || (key === 'Enter' && !shiftKey)) return () => menu.pick(selected);
    if (key === 'Escape') return menu.close;
  }
  if (key === 'Escape') return composer.escape;
  if (key === 'ArrowUp' && !shiftKey && composer.toCard && isInFirstLine(event.currentTarget)) return composer.toCard;
  if (key === 'Backspace') return composer.backspace;
  // The keyboard of a phone has no other key for a new line, and the page a button to send.
  if (isSendKey(event)) return isPhoneShell() ? undefined : () => composer.send('followUp');
  if (key === 'Enter' && altKey && !shiftKey) return () => composer.send('steer');
  return undefined;
}

/** What the composer has no use for reaches the page only as a shortcut of the application. */
export function composerKeyDown(event: KeyboardEvent<HTMLTextAreaElement>, composer: ComposerKeys): void {
  const action = actionOf(event, composer);
  if (!action) return void keepTyping(event);
  event.stopPropagation();
  event.preventDefault();
  action();
}
