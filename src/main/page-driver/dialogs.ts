/*
 * Turns a page's dialog into words for the model: the message on one line, cut to 300 characters,
 * and how to answer it. `DialogOpen` carries them as its error message, so whoever catches it can
 * pass that on as the page's reading.
 */
import { mt } from '@lumivane/core/i18n';
import type { GuestDialog } from '@lumivane/runtime/guests';

export const wholeText = ({ message }: GuestDialog): string => message.replace(/\s+/g, ' ').trim();

/**
 * `toWellFormed` mends a surrogate pair split by the cut.
 */
export const dialogText = (dialog: GuestDialog): string => wholeText(dialog).slice(0, 300).toWellFormed();

function howToAnswer({ kind }: GuestDialog): string {
  if (kind === 'login')
    return mt('它要用户名和密码：请用户自己填。', 'It asks for a name and password: leave it to the user.');
  const keys = mt(
    '用 browser_press 回答：Enter 是确定，Escape 是取消。',
    'Answer with browser_press: Enter for OK, Escape for Cancel.',
  );
  if (kind === 'beforeunload') return mt('它问是否离开这个页面。', 'It asks whether to leave the page. ') + keys;
  return kind === 'prompt'
    ? keys + mt('要填字用 browser_type（ref 填 0）。', ' To enter text use browser_type with ref 0.')
    : keys;
}

/** The page stands still until its dialog is answered. The message tells the model how. */
export class DialogOpen extends Error {
  constructor(dialog: GuestDialog) {
    const text = dialogText(dialog);
    super(mt(`页面弹着一个对话框：「${text}」。`, `The page shows a dialog: "${text}". `) + howToAnswer(dialog));
  }
}
