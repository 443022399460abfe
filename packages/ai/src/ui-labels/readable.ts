import { either, normLabel } from './words.ts';

const LANGUAGES = /^(?:zh|en|ja|ko|es|fr|it|ru|de|pt)(?![a-z])/i;
/** A letter that none of them has. */
const FOREIGN =
  /[^a-zàâäáãçéèêëíìîïñóòôöõœúùûüÿßæªºа-яёー々〆\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\P{L}]/iu;

/** Whether the lists could know what this says. `language`: the one that its page declares. */
export const isReadable = (text: string, language?: string): boolean =>
  !/\p{L}/u.test(text) || (!FOREIGN.test(text.normalize('NFKC')) && (!language || LANGUAGES.test(language)));

const ANSWERS = new RegExp(
  either(`
    confirm(?:er|ar)?, bestätigen, valider, подтвердить, 确认, 确定, 確認, 確定, 확인, submit, ^(?:ok|okay|yes|ja|oui|sí|да|是|好|はい)$
    accept(?:er|e)?, accett[ao], rifiut[ao], conferma, agree, akzeptieren, annehmen, zustimmen, aceptar, aceitar, принять, согласен, 接受, 同意, 承諾, 동의, 수락
    reject, decline, deny, refuse[rz]?, ablehnen, rechazar, recusar, rejeitar, отклонить, 拒绝, 拒絕, 拒否, 거부, 거절`),
  'giu',
);

/** What a button says beyond a mere yes or no. */
export const withoutAnswer = (label?: string): string => normLabel(label).replace(ANSWERS, ' ').trim();
