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
