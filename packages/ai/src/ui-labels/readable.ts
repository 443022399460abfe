import { either, exactly, normLabel, withoutBrackets } from './words.ts';

/** Of the lists in `labels.ts`. */
const LANGUAGES = /^(?:zh|en|ja|ko|es|fr|ru|de|pt)(?![a-z])/i;
/** A letter that none of them has. */
const FOREIGN =
  /[^a-zàâäáãçéèêëíîïñóôöõœúùûüÿßæªºа-яёー々〆\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\P{L}]/iu;

/** Whether the lists could know what this says. `language`: the one that its page declares. */
export const isReadable = (text: string, language?: string): boolean =>
  !/\p{L}/u.test(text) || (!FOREIGN.test(text.normalize('NFKC')) && (!language || LANGUAGES.test(language)));

/** A sign or an arrow alone, as on many buttons that send. */
export const isWordless = (label = ''): boolean => !/\p{L}/u.test(label.replace(/arrow[\w-]*/gi, ''));

const DISMISS = exactly(
  either(`
    cancel, close, back, no, no thanks, not now, later, dismiss, keep, 取消, 关闭, 關閉, 返回, 否, 不用了, 稍后, キャンセル, 閉じる, 戻る
    いいえ, 취소, 닫기, 뒤로, 아니요, 아니오, cancelar, cerrar, volver, annuler, fermer, retour, non, отмена, закрыть, назад, нет
    abbrechen, schließen, zurück, nein, später, fechar, voltar, não, [x×✕✖]`),
);

/** It leaves a question without a yes. */
export const isDismissLabel = (label?: string): boolean => DISMISS.test(withoutBrackets(normLabel(label)));
