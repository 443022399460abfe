import { either } from '../words.ts';
import type { Language } from './words.ts';

/** They say the same in every language. */
export const SIGNS: Language = {
  joined: true,
  pays: '💳',
  deletes: '🗑, 🚮',
  sends: '📤, 📨',
  basket: '🛒, 🛍',
  finds: '🔍, 🔎',
  shows: '^[☰≡⋮⋯…ⓘℹ?★☆♡♥❤👁✎✏🖨⬇⤓⟳↻↺⚙❮❯‹›«»▲▼▴▾▶◀⌄⌃↕⇅😀🙂☺📎📷🖼]$',
  closes: '^[×✕✖✗✘❌╳←↩⟵]$',
};

const COLOURS = either(`
  black, white, red, blue, green, brown, gr[ae]y, pink, yellow, beige, navy, purple, orange, schwarz, wei(?:ß|ss), rot, blau, grün, braun, grau, rosa, gelb, lila
  noir, blanc, rouge, bleu, vert, marron, gris, rose, jaune, violet, negro, blanco, rojo, azul, verde, amarillo, morado, nero, bianco, rosso, blu, marrone, grigio, giallo, viola
  preto, branco, vermelho, amarelo, cinza, castanho, roxo, чёрный, белый, красный, синий, зелёный, коричневый, серый, розовый, жёлтый
  [黑白红紅蓝藍绿綠灰粉黄黃紫棕]色, 黒, 白, 赤, 青, 緑, 茶, ブラック, ホワイト, ブルー, レッド, 검정, 흰색, 빨강, 파랑, 초록, 회색, 블랙, 화이트`);

/** Whoever presses "I'm done" or "Ich mache mit" says it in their own name. */
export const OWN_WORDS: Language = {
  acts: /^(?:(?:ci )?(?:saro|verro|vengo|partecipero)$|\p{L}{2,}[aei]rei(?!\p{L})|(?:asistire|estare|voy|participare)(?!\p{L})|(?:i|i['’](?:m|ll|ve|d)|ich|je|я)(?!\p{L}|['’.])|j['’](?=\p{L}))(?! ?(?:have|already|forgot|don['’]t|need|habe|brauche|ai|n['’]ai|уже|забыл))/iu,
};

const WALLETS =
  'klarna, twint, bizum, venmo, swish, ideal, blik, cash app, 支付宝, 支付寶, 微信支付, yoomoney, мир pay, сбп';

/** Words that hardly change from one language to the next. */
export const EVERYWHERE: Language = {
  deletes: `
    ^(?:cancel|cancelar|annuler|annulla|отменить) (?!(?:search|edit|editing|selection|upload|reply|búsqueda|edición|selección|recherche|modif|sélection|ricerca|modific|busca|edição|seleção|поиск|выбор|and|y|et|e|и)(?!\\p{L}))\\S+
    step down, resign, relinquish, give up (?:my|your) \\S+, zurücktreten, austreten, abgeben$, démissionner, désister, renoncer, renunciar, liberar (?:mi|minha|el|a) \\S+, rinuncia, rinunciare, dimettersi
    отказаться, 辞退, 辞任, 放弃, 退出$, 포기, 사퇴, ^block$, ^blockieren$, ^bloquer$, ^bloquear$, ^blocca$, ^заблокировать$, ^拉黑$, ^ブロック$, ^차단$`,
  pays: `^(?:\\S+ )?\\S*pay$, ^(?:${either(WALLETS)})$`,
  finishes: `
    done, all done, finish, finished, complete, fertig, abschließen, terminé, terminer, listo, hecho, terminar, finalizar, pronto, concluir
    concluído, finalizado, fatto, fine, termina, concludi, готово, завершить, закончить, 完成, 完了, 完了する, 終了する, 완료, 완료하기, klaar, gotowe, bitti, tamam`,
};

/** What people choose of a thing: a size, a weight, a seat, a time, a colour. */
export const CHOICES: Language = {
  shows: new RegExp(
    [
      '^[\\d.,/:½+−–-]+$',
      '^(?:\\d?x{0,3}[sl]|m|one size)$',
      '^(?:eu|us|uk) ?\\d[\\d.,/]*$',
      '^\\d[\\d.,/]* ?(?:[cm]?m|k?g|[cm]?l|[gtm]b|oz|lbs?|in|["”″]|pcs|[ap]\\.?m\\.?|uhr|h)$',
      '^\\d{1,3}[a-k]$',
      `^(?:(?:light|dark|hell|dunkel) ?)?(?:${COLOURS})$`,
    ].join('|'),
    'iu',
  ),
};
