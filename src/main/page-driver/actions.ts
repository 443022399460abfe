// The runs that change a page, and so may need a person's word first.
import { setTimeout as sleep } from 'node:timers/promises';
import { clickReason, dialogReason, keyReason, pressLines, type Reason } from '@lumivane/ai/guard';
import {
  type ElementInfo,
  FOCUS,
  KEYS,
  keyName,
  parseKey,
  refusedKey,
  SECRET_FIELD,
  SELECT,
} from '@lumivane/ai/page-scripts';
import { mt, tx } from '@lumivane/core/i18n';
import type { GuestDialog } from '@lumivane/runtime/guests';
import { DialogOpen, dialogText, wholeText } from './dialogs.ts';
import { type DrivenPage, missingRef } from './page.ts';
import { checkCover, checkElement, checkFocus, checkRead, displayName, focusInfo, PageChanged } from './recheck.ts';
import type { PageArgs, PageExpect, PageHooks } from './types.ts';

export type Action = (page: DrivenPage, args: PageArgs, expect: PageExpect) => Promise<string>;

/**
 * Outside a dialog, `press` asks a person only for these keys; Tab, the arrows and the paging keys
 * go to the page unasked.
 */
const CHANGING_KEYS = ['Enter', 'Backspace', 'Delete', 'Space'];
/**
 * Input types that `type` sets as a whole through `choose` instead of typing into them. The form
 * is quoted when the script does not accept the value, so a `date` field then fails with
 * YYYY-MM-DD in the message.
 */
const VALUE_FORMS = new Map(
  Object.entries({
    ...{ date: 'YYYY-MM-DD', time: 'HH:MM', month: 'YYYY-MM', week: 'YYYY-Www' },
    'datetime-local': 'YYYY-MM-DDTHH:MM',
    color: '#RRGGBB',
  }),
);

/**
 * Null and undefined become an empty text, while 0 becomes "0".
 */
export const asText = (value: unknown): string => String(value ?? '');

const LONGEST_TITLE = 60;
/**
 * A text of 61 units shows its first 60 and an ellipsis, and `wholeOf` hands the full text to the
 * card's details. `toWellFormed` mends a surrogate pair that the cut has split.
 */
const clipped = (text: string) =>
  text.length > LONGEST_TITLE ? `${text.slice(0, LONGEST_TITLE).toWellFormed()}…` : text;
/** What a card's title has cut short. */
const wholeOf = (text: string) => (text.length > LONGEST_TITLE ? [text] : []);

const lostRef = (ref: number) =>
  new Error(mt(`页面上找不到 [${ref}]：先 browser_read`, `Cannot find [${ref}] on the page: run browser_read first`));

const pressed = (key: string) => mt('已按 ', 'Pressed ') + key;

/** The element's facts and the page's address, as a card will show them. */
async function target(page: DrivenPage, ref: number, { element }: PageExpect) {
  // An element the caller expects is compared first, so a changed one is turned down before
  // `locate` scrolls the page.
  if (element !== undefined) {
    const now = await page.inspect(ref);
    if (!now) throw missingRef(ref);
    checkElement(ref, element, now, page.where().url);
  }
  const { url } = page.where();
  // The address joins the facts because the reason for asking is judged with it, and
  // `checkElement` later gets it within `approved` beside the address of that moment.
  const found = { ...(await page.locate(ref, true)), url };
  checkRead(ref, found);
  return found;
}

/** Looks again, since a card may have waited long; the click follows at once, so it hits what was measured. */
async function clickChecked(page: DrivenPage, ref: number, approved: ElementInfo): Promise<void> {
  const now = await page.locate(ref, false);
  checkElement(ref, approved, now, page.where().url);
  checkCover(ref, now);
  await page.click(now.x, now.y);
}

async function choose(page: DrivenPage, ref: number, text: string, approved: ElementInfo): Promise<string> {
  checkElement(ref, approved, await page.locate(ref, false), page.where().url);
  // A dialog that opens while the script runs is the page's reaction to the choice, so the asked
  // text counts as chosen. One that was open before has already made `locate` throw.
  const answer = await page.run(SELECT(ref, text, page.opts)).catch((error) => {
    if (error instanceof DialogOpen) return `ok:${text}`;
    throw error;
  });
  // The script answers in prefixed text: "ok:Blue" returns "Blue", "nooption:" is followed by the
  // options to quote, and anything else means that the element is gone.
  if (answer.startsWith('ok:')) return answer.slice('ok:'.length);
  if (!answer.startsWith('nooption:')) throw lostRef(ref);
  const form = VALUE_FORMS.get(approved.type ?? '');
  if (form) throw new Error(mt(`[${ref}] 要写成 ${form}`, `[${ref}] takes the form ${form}`));
  const options = answer.slice('nooption:'.length);
  throw new Error(
    mt(
      `下拉框里没有「${text}」。有这些：${options}`,
      `The dropdown has no option "${text}". Available options: ${options}`,
    ),
  );
}

async function fill(page: DrivenPage, ref: number, text: string, append: boolean, approved: ElementInfo) {
  // Some fields only become active when clicked.
  await clickChecked(page, ref, approved);
  await sleep(80);
  // With an empty `text`, Backspace takes the place of typing, unless `append` is set: then
  // nothing more is sent.
  if ((await page.run(FOCUS(ref, !append, page.opts))) !== 'ok') throw lostRef(ref);
  // In a field of one line, a line break would submit the form.
  if (text) await page.text(approved.tag === 'INPUT' ? text.replace(/[\r\n]+/g, ' ') : text);
  else if (!append) await page.key('Backspace');
}

/** What the field holds instead of what was typed, which may have been cut, refused or taken away. */
async function holdsInstead(page: DrivenPage, ref: number, text: string): Promise<string | undefined> {
  await sleep(80);
  // A failed look does not prove that the typing failed. An error, a missing element or no own
  // field leaves `value` undefined, and `type` goes on without a complaint.
  const now = await page.inspect(ref).catch(() => null);
  const value = now?.around?.fields.find(({ own }) => own)?.value;
  // Amounts and numbers are written in many ways.
  const plain = (words: string) => words.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
  // Only letters and digits count, in lower case: typed "1234.5" becomes "12345", which is found
  // in "$1,234.50" as "123450". Containing the text is enough, because appended words stand behind
  // older ones. A text of punctuation alone becomes empty and so matches whatever the field holds.
  return value === undefined || plain(value).includes(plain(text.slice(0, 5000))) ? undefined : value;
}

/**
 * A `false` from `permit` does not stop a run: it stands for nobody having been asked, and
 * elements are then compared without `around`. An error thrown by `permit` ends the run before its
 * input is sent.
 */
export function createActions({ permit, bot }: PageHooks): Record<'click' | 'type' | 'press', Action> {
  /** Whether somebody was asked: until the answer, the page may have changed around the element. */
  const ask = async ({ wc, signal }: DrivenPage, what: string, why: Reason | undefined, details: readonly string[]) =>
    permit !== undefined && (await permit(wc, what, why, signal, details)) !== false;

  const secretRefused = () =>
    new Error(
      bot
        ? mt(
            '这是密码、卡号、验证码一类的输入框：不能由你来填。要登录、过验证就用 browser_request_owner 请主人接管',
            'This is a password / card number / verification code field: you must not fill it. To log in or pass a verification, use browser_request_owner to ask the owner to take over',
          )
        : mt(
            '这是密码、卡号、验证码一类的输入框：不能替用户填，请用户自己在浏览器里填好',
            'This is a password / card number / verification code field: you must not fill it for the user; ask the user to fill it in the browser themselves',
          ),
    );

  async function answerDialog(page: DrivenPage, dialog: GuestDialog, accepted: boolean, text = dialog.preset) {
    if (dialog.kind === 'login') throw new DialogOpen(dialog);
    const message = dialogText(dialog);
    // Dismissing a dialog and closing an alert ask nobody. A prompt accepted without a text of its
    // own is answered with its preset, which the card then shows.
    if (accepted && dialog.kind !== 'alert') {
      const what =
        dialog.kind === 'prompt'
          ? tx('在对话框「{message}」里填「{text}」', { message, text: clipped(text) })
          : tx('在对话框「{message}」里点确定', { message: message || tx('离开这个网页？') });
      // The title quotes at most 300 characters of the message. The reason is judged by the whole
      // of it, and the whole joins the details when something was cut.
      const whole = wholeText(dialog);
      const details = [...(whole === message ? [] : [whole]), ...wholeOf(text)];
      await ask(page, what, dialog.kind === 'beforeunload' ? 'deletes' : dialogReason(whole), details);
    }
    // The card may have waited long, and the dialog may have closed or given way to another.
    // Comparing the object itself keeps an answer meant for one dialog from reaching the next.
    if (page.dialog() !== dialog)
      throw new PageChanged(
        mt('对话框已经关了：先 browser_read', 'The dialog has been closed: run browser_read first'),
      );
    dialog.answer(accepted, text);
    return page.answer(
      accepted ? mt('已在对话框里点了确定', 'Accepted the dialog') : mt('已取消对话框', 'Dismissed the dialog'),
    );
  }

  async function pressChord(page: DrivenPage, given: string, { focus }: PageExpect): Promise<string> {
    const refusal = refusedKey(given);
    if (refusal) throw new Error(refusal);
    const { key, mods } = parseKey(given)!;
    // Chords are not put to `permit`; the caller's expected focus is the check here. Without one,
    // the chord goes to whatever holds the focus.
    if (focus !== undefined) checkFocus(focus, focusInfo(await page.focus()), page.where().url);
    await page.key(key, mods);
    return page.answer(pressed(keyName(key, mods)));
  }

  return {
    async click(page, args, expect) {
      const ref = Number(args.ref);
      const element = await target(page, ref, expect);
      const name = displayName(element);
      const why = clickReason('click', element, element.url);
      const asked = await ask(page, tx('点击 [{ref}]「{name}」', { ref, name }), why, pressLines(element));
      // The surroundings are compared only if a person was asked about them. Otherwise changes
      // around the element do not hold up the click, while its other facts are still checked.
      await clickChecked(page, ref, asked ? element : { ...element, around: undefined });
      return page.answer(mt(`已点击 [${ref}]「${name}」`, `Clicked [${ref}] "${name}"`));
    },

    async type(page, args, expect) {
      const ref = Number(args.ref);
      const text = asText(args.text);
      const dialog = page.dialog();
      // Ref 0 stands for the text of an open prompt. With another ref, or another kind of dialog,
      // `target` below throws `DialogOpen`, which tells how to answer.
      if (dialog?.kind === 'prompt' && ref === 0) {
        if (SECRET_FIELD.test(dialog.message)) throw secretRefused();
        return answerDialog(page, dialog, true, text);
      }
      const field = await target(page, ref, expect);
      const tag = field.tag.toLowerCase();
      // Refused before `ask`, so the text for a secret field never reaches a card.
      if (field.secret) throw secretRefused();
      if (!field.editable)
        throw new Error(
          mt(
            `[${ref}] 不是输入框（是 ${tag}）：要点它用 browser_click`,
            `[${ref}] is not an input field (it is ${tag}): use browser_click to click it`,
          ),
        );
      const submit = Boolean(args.submit);
      const words = { ref, name: field.name || tx('输入框'), text: clipped(text) };
      const what = submit
        ? tx('在 [{ref}]「{name}」里填「{text}」，然后按回车', words)
        : tx('在 [{ref}]「{name}」里填「{text}」', words);
      // Choosing an option or pressing Enter can set something off; plain typing is shown without
      // the lines on what a press does, and its surroundings are not held to the approval.
      const acts = submit || tag === 'select';
      const details = [...wholeOf(text), ...(acts ? pressLines(field, true) : [])];
      const asked = await ask(page, what, clickReason('type', field, field.url, { text, submit }), details);
      const approved = asked && acts ? field : { ...field, around: undefined };

      if (tag === 'select') {
        const option = await choose(page, ref, text, approved);
        return page.answer(mt(`已在下拉框 [${ref}] 里选了「${option}」`, `Selected "${option}" in dropdown [${ref}]`));
      }
      const hasForm = VALUE_FORMS.has(field.type ?? '');
      if (hasForm) await choose(page, ref, text, approved);
      else await fill(page, ref, text, Boolean(args.append), approved);
      // A mismatch is returned as an answer and not thrown, because the field has been changed by
      // then. It also returns before Enter, so a wrong value is not submitted.
      const instead = hasForm ? undefined : await holdsInstead(page, ref, text);
      if (instead !== undefined)
        return page.answer(
          mt(
            `[${ref}]「${field.name || '输入框'}」里现在是「${instead}」，不是要填的字${submit ? '；没有按回车' : ''}`,
            `[${ref}] "${field.name || 'input'}" now holds "${instead}", not what was typed${submit ? '; Enter was not pressed' : ''}`,
          ),
        );
      // The page may have moved the focus on, to a button that nobody has approved.
      const entered = submit && !page.dialog() && (await page.focus()).identity === field.identity;
      // `entered` looks for a dialog before it reads the focus: `page.focus()` throws while one is
      // open, and a field already filled would be reported as a failure.
      if (entered) await page.key('Enter');
      return page.answer(
        mt(
          `已在 [${ref}]「${field.name || '输入框'}」里填好${entered ? '并按了回车' : ''}`,
          `Filled [${ref}] "${field.name || 'input'}"${entered ? ' and pressed Enter' : ''}`,
        ) +
          (submit && !entered
            ? mt('；焦点不在那里了，没有按回车', '; the focus is not there, so Enter was not pressed')
            : ''),
      );
    },

    async press(page, args, expect) {
      const given = asText(args.key);
      if (bot) return pressChord(page, given, expect);
      // Case and blanks do not matter: "Page Down" is looked up as "pagedown".
      const key = KEYS.get(given.toLowerCase().replace(/\s/g, ''));
      if (!key)
        throw new Error(
          mt(
            `不支持这个键：${given}。能按：Enter、Escape、Tab、方向键、PageDown、PageUp、Home、End、Backspace、Space`,
            `Unsupported key: ${given}. Available keys: Enter, Escape, Tab, arrow keys, PageDown, PageUp, Home, End, Backspace, Space`,
          ),
        );
      const dialog = page.dialog();
      // Other keys go on and end in `DialogOpen`, since the page takes no input while its dialog
      // is open.
      if (dialog && (key === 'Enter' || key === 'Escape')) return answerDialog(page, dialog, key === 'Enter');
      // Holds up to two states, the one the caller expected and the one put to a person. The focus
      // must match both just before the key is sent.
      const approved = expect.focus === undefined ? [] : [expect.focus];
      if (permit && CHANGING_KEYS.includes(key)) {
        const { url } = page.where();
        const focus = await page.focus();
        // Enter is let through on a secret field, while the other changing keys would edit a value
        // that only a person may fill in.
        if (focus.secret && key !== 'Enter') throw secretRefused();
        const { name, around } = focus;
        const info = focusInfo(focus);
        // Space presses a focused button but only types a blank in an editable field, so there it
        // needs no lines on what a press does.
        const presses = key === 'Enter' || (key === 'Space' && !focus.editable);
        const asked = await ask(
          page,
          name ? tx('按 {key}（焦点在「{name}」）', { key, name }) : tx('按 {key}', { key }),
          keyReason(key, info, url),
          presses ? pressLines(focus) : [],
        );
        approved.push({ ...info, url, around: asked && presses ? around : undefined });
      }
      // The focus is read anew for each state, because it may have moved while the card waited and
      // the key would then land elsewhere.
      for (const want of approved) checkFocus(want, focusInfo(await page.focus()), page.where().url);
      await page.key(key);
      return page.answer(pressed(key));
    },
  };
}
