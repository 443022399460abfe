// What fields are called, in the languages of the programs and sites that agents operate.
import { anywhere, either, normLabel, withoutBrackets } from './words.ts';

const SEARCH = either(`
  search, searches, searching, filter, find, buscar, busca, búsqueda, filtrar, rechercher, recherche, chercher, filtrer, поиск
  искать, найти, фильтр, suchen, suche, filtern, pesquisar, pesquisa, procurar`);
const SEARCH_CJK = either(
  '搜索, 搜尋, 搜寻, 検索, 검색, 찾기, 查找, 查询, 查詢, 筛选, 篩選, 过滤, 過濾, フィルタ, フィルター, 필터',
);
const SEARCHES = new RegExp(
  `^(?:(?:${SEARCH})(?![\\p{L}\\p{N}])|${SEARCH_CJK})|(?<![\\p{L}\\p{N}])(?:${SEARCH})$|(?:${SEARCH_CJK})$`,
  'iu',
);
const MESSAGE = either(`
  message, reply, write, compose, mensaje, responder, répondre, сообщение, ответить, nachricht, antworten, mensagem
  (?:type|send|enter) (?:(?:a|an|your) )?(?:(?:new|encrypted) )?(?:message|reply), chat with
  (?:schreib|sende|gib)\\p{L}* (?:eine |deine |ihre )?(?:nachricht|antwort), (?:escrib|env[ií])\\p{L}* (?:(?:un|tu|su) )?mensaje
  (?:écri|envoy|saisi)\\p{L}* (?:(?:un|votre|ton) )?message, (?:напи|введи|отправ)\\p{L}* сообщение
  (?:escrev|envi|digit)\\p{L}* (?:(?:uma|sua) )?mensagem`);
const MESSAGE_CJK = either(
  '发送, 发消息, 消息, 回复, (?:输入|编辑|写)(?:消息|回复), (?:傳送|輸入|發送)?訊息, 回覆, メッセージ, 返信, 메시지, 답장',
);
const MESSAGES = new RegExp(`^(?:(?:${MESSAGE})(?![\\p{L}\\p{N}])|${MESSAGE_CJK})`, 'iu');
const MESSAGE_SEARCHES = new RegExp(`(?:${MESSAGE}|${MESSAGE_CJK})(?: |を|の)?(?:${SEARCH}|${SEARCH_CJK})$`, 'iu');

const fieldName = (label: string) => withoutBrackets(normLabel(label).replace(/[#@].*$/, '')).replace(/[\s.…:]+$/, '');

/** More than what people look for: an address, a long number, a text. */
export const TELLS = /@|:\/\/|\bwww\.|\d{6}|\n|.{80}/;

export const isSearchLabel = (label?: string): boolean => Boolean(label) && SEARCHES.test(fieldName(label!));
/** A field for words to somebody, and not one in which they are looked for. */
export function isMessageLabel(label?: string): boolean {
  const name = label ? fieldName(label) : '';
  return MESSAGES.test(name) && !MESSAGE_SEARCHES.test(name);
}

const ADDRESS = anywhere(either('address, adress, адрес, dirección, endereço, 地址, 網址, 网址, アドレス, 주소'));
const ADDRESS_SEARCH = anywhere(either('search, such, recherche, поиск, búsqueda, pesquisa, 搜索, 搜尋, 検索, 검색'));
const SMART_SEARCH = anywhere(
  either(`
    smart ?search, 智能搜索, 智慧型搜尋, スマート検索, 스마트 검색, intelligente[ns]? such, recherche intelligente
    búsqueda inteligente, pesquisa inteligente, умн\\p{L}* поиск`),
);

export function isAddressLabel(label?: string): boolean {
  const name = normLabel(label);
  return (ADDRESS.test(name) && ADDRESS_SEARCH.test(name)) || SMART_SEARCH.test(name);
}

/** Cards that pay for nothing. */
export const OTHER_CARDS = '(?<!(?:loyalty|members?(?:hip)?|library)[^a-z]?)';

/** What fields for passwords, one-time codes and cards are called. */
export const SECRET_WORDS = [
  '(?<![a-z])(?:pin|otp|cvv|cvc|cvn|csc|totp|2fa|mfa)(?![a-z])',
  '(?<!\\p{L}|palabras? )clave(?!\\p{L})',
  '(?<!\\p{L})senha(?!\\p{L})',
  either(`
    密码, 密碼, 口令, 验证码, 驗證碼, 校验码, 校驗碼, 动态码, 動態碼, 安全码, 安全碼, 卡号, 卡號
    password, passcode, passphrase, passwd, security code, verification code, one-?\\s?time (?:code|password), auth code
    authentication code, ${OTHER_CARDS}card (?:number|no(?![a-z]))
    パスワード, 暗証番号, 認証コード, 確認コード, セキュリティコード, ワンタイム, カード番号
    비밀번호, 암호, 인증\\s*번호, 인증\\s*코드, 보안\\s*코드, 카드\\s*번호
    passwort, kennwort, bestätigungscode, sicherheitscode, verifizierungscode, einmalcode, kartennummer, geheimzahl
    (?:sms|push|foto|photo|chip)-?tan(?!\\p{L})
    contraseña, código de (?:verificación|seguridad|confirmación|verificação|segurança|confirmação), número de (?:la )?tarjeta
    número do cartão, palavra-passe
    mot de passe, code de (?:vérification|sécurité|confirmation), numéro de carte
    парол, код подтверждения, одноразовый код, номер карты, пин-код`),
].join('|');

const SECRET = anywhere(
  [
    SECRET_WORDS,
    '(?<![a-z])(?:ssn|iban)(?![a-z])',
    either(`
      银行卡, 銀行卡, 信用卡, 身份证, 身份證, 身分證, 证件号, 證件號, 护照号, 護照號, 社保号, 주민등록번호
      credit card, debit card, routing number, account number`),
  ].join('|'),
);

/** Names a field whose content is the user's alone. */
export const isSecretLabel = (label?: string): boolean => Boolean(label) && SECRET.test(normLabel(label));

/** India's postal code, too. In an address that asks for no secret besides, it is one. */
export const PIN_CODE = /pin[ _-]?code/gi;
/** Names a field that only addresses have. */
export const PLACE_FIELD = /(?<!\p{L})(?:city|town|district|state|address-level\d)(?!\p{L})/iu;
