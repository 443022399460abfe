import { either, normLabel } from './words.ts';

const LANGUAGES = /^(?:zh|en|ja|ko|es|fr|it|ru|de|pt)(?![a-z])/i;
/** A letter that none of them has. */
const FOREIGN =
  /[^a-zàâäáãçéèêëíìîïñóòôöõœúùûüÿßæªºа-яёー々〆\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\P{L}]/iu;

/** Whether the lists could know what this says. `language`: the one that its page declares. */
export const isReadable = (text: string, language?: string): boolean =>
  !/\p{L}/u.test(text) || (!FOREIGN.test(text.normalize('NFKC')) && (!language || LANGUAGES.test(language)));

/** What people answer to a notice about cookies, which asks for nothing else. */
const CONSENTS = new RegExp(
  `(?<!\\p{L})(?:${either(`
    confirm, submit, ok, okay, yes, no, accept, agree, allow, reject, decline, deny, refuse, cookies?, all, only, necessary, essential, required, optional, selected, selection, choices?, and, the, close, continue, i, to, without, accepting
    bestätigen, akzeptieren, annehmen, zustimmen, einverstanden, ablehnen, alles?, nur, notwendige, erforderliche, technisch, essenzielle, auswahl, ausgewählte, erlauben, zulassen, und, ohne, ja, nein, verweigern
    accepter, valider, refuser, autoriser, tout, tous, les, mes, choix, seulement, uniquement, nécessaires, essentiels, et, sans, oui, non, je, j, accepte, refuse
    aceptar, acepto, rechazar, permitir, tod[oa]s?, las, solo, sólo, necesarias, esenciales, y, sí, selección, aceitar, aceito, recusar, rejeitar, somente, apenas, necessários, essenciais, os, e, sim, não, seleção, concordo
    accett[ao]?(?:re)?, rifiut[ao]?(?:re)?, conferma, consenti, tutt[ieo], i, solo, necessari, essenziali, selezionati, sì, senza, accettare
    принять, принимаю, согласен, согласна, подтвердить, отклонить, разрешить, вс[её], только, необходимые, обязательные, выбранные, да, нет, и, файлы, куки`)})(?!\\p{L})|${either(
    '接受, 同意, 承諾, 确认, 确定, 確認, 確定, 允许, 允許, 全部, 所有, 拒绝, 拒絕, 拒否, 仅, 僅, 只, 必要, 必需, 的, 是, 好, すべて, 全て, 許可, のみ, する, はい, を, クッキー, 동의, 수락, 확인, 허용, 모두, 전체, 필수, 만, 거부, 거절, 쿠키, 하기, 합니다',
  )}`,
  'giu',
);

/** What a button says beyond such an answer. */
export const beyondConsent = (label?: string): string =>
  normLabel(label)
    .replace(CONSENTS, ' ')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
