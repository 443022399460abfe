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

const PLAIN = exactly(
  either(`
    menu, filter, filters, zoeken, filteren, volgende, vorige, meer, meer laden, meer tonen, toon meer, sorteren, sluiten, terug
    annuleren, nee, weigeren, in winkelwagen, in winkelmandje, cerca, filtra, filtri, avanti, successivo, precedente, mostra altro
    carica altri, ordina per, chiudi, annulla, indietro, rifiuta, aggiungi al carrello, szukaj, znajdź, filtruj, filtry, dalej
    następna, następny, poprzednia, poprzedni, więcej, pokaż więcej, sortuj, zamknij, anuluj, wstecz, nie, odrzuć, do koszyka
    dodaj do koszyka, filtrele, sonraki, önceki, daha fazla, daha fazla göster, kapat, geri, hayır, sepete ekle, sök, søg, søk
    nästa, næste, neste, föregående, forrige, visa fler, vis mere, vis mer, stäng, luk, lukk, avbryt, tillbaka, tilbage, tilbake
    hledat, filtrovat, další, předchozí, zobrazit více, zavřít, zpět, haku, suodata, seuraava, edellinen, näytä lisää, sulje
    пошук, знайти, далі, показати ще, закрити, tìm kiếm, lọc, tiếp theo, xem thêm, đóng, cari, berikutnya, tutup
    αναζήτηση, επόμενο, προηγούμενο, περισσότερα, κλείσιμο, بحث, التالي, السابق, المزيد, إغلاق`),
);

/** In languages without lists: it searches, turns pages or closes something. */
export const isPlainLabel = (label?: string): boolean => PLAIN.test(withoutBrackets(normLabel(label)));

const ANSWERS = new RegExp(
  either(`
    confirm(?:er|ar)?, bestätigen, valider, подтвердить, 确认, 确定, 確認, 確定, 확인, submit, ^(?:ok|okay|yes|ja|oui|sí|да|是|好|はい)$
    accept(?:er|e)?, agree, akzeptieren, annehmen, zustimmen, aceptar, aceitar, принять, согласен, 接受, 同意, 承諾, 동의, 수락
    reject, decline, deny, refuse[rz]?, ablehnen, rechazar, recusar, rejeitar, отклонить, 拒绝, 拒絕, 拒否, 거부, 거절`),
  'giu',
);

/** What a button says beyond a mere yes or no. */
export const withoutAnswer = (label?: string): string => normLabel(label).replace(ANSWERS, ' ').trim();
