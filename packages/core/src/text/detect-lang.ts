/**
 * Tells which language a text is most likely in, first by the scripts of its letters and then, for
 * Latin script, by its words. `detectLang` counts letters for each script and settles Chinese,
 * Japanese, Korean and Russian from their shares alone. Only a text that is at least half Latin
 * goes on to `guessLatin`, which scores common words, endings and apostrophes. Nothing is kept
 * between calls.
 */
export type DetectedLang = 'zh' | 'ja' | 'ko' | 'ru' | 'en' | 'fr' | 'es';

export interface LangGuess {
  lang: DetectedLang;
  sure: boolean;
}

/** Forms of characters that only Japanese writes. */
const JAPANESE_FORMS =
  /[円気駅図売読発変対応実験検権経済広拡単戦沢択渋満帰県団滝黒歩毎帯関労営栄辺込働畑枠匂峠雑戻髪抜壊剣険払恵悪桜総聴齢歯覚楽薬弾続絵転軽郷鉄録]/g;

type Latin = 'en' | 'fr' | 'es';

const words = (list: string) => new Set(list.split(' '));

/**
 * Words that languages share stand in each of their lists and so score for each. They must be in
 * lower case, as the text is when it gets here.
 */
const COMMON: Record<Latin, Set<string>> = {
  en: words(
    'a about after all also an and any are as at be because been before being both but by can could did do does each every few for from had has have he her his how i if in into is it its just like many may more most much must my never no not now of often on one only or other our out over same she should since so some such than that the their them then there these they this those through to too under until up us very was we were what when where which while who whose why will with within without would you your',
  ),
  fr: words(
    'à alors après au aussi aux avait avant avec avoir bien ce cela ces cette chez comme contre dans de depuis des deux donc dont du elle elles en encore entre est et étaient était être eux faire fait il ils je la le les leur leurs lui ma mais même mes moins mon ne nos notre nous on ont ou où par pas pendant peut plus pour quand que quel quelle qui sa sans se ses si son sont sous sur ta tes ton tous tout toute toutes très tu un une vers vos votre vous y',
  ),
  es: words(
    'a al algo algunos ante antes así aún aunque cada como con contra cual cuando de del desde después donde dos él el ella ellas ellos en entre era eran es esa ese eso esta está están este esto estos fue ha había han hasta hay la las le les lo los más me mi mientras mis mucho muy ni no nos nosotros o otra otro para pero poco por porque que quien se ser si sí sin sobre su sus también tan te tiene todo todos tu tus un una uno unos y ya yo',
  ),
};

/** Endings that point to a language, with their weight. */
const ENDINGS: Record<Latin, [ending: RegExp, weight: number][]> = {
  en: [
    [/(?:ing|ness|ship|ful|less|ght)$/, 1],
    [/(?:ly|ed|th)$/, 0.5],
  ],
  fr: [
    [/(?:eux|euse|euses|eau|eaux|ique|iques|oire|aille|ère|ée|ées|ité|ités|ôt|ès|ç\p{L}+)$/u, 1],
    [/(?:aire|ette|elle|ment)s?$/, 0.5],
  ],
  es: [
    [/(?:ción|ciones|dad|dades|mente|ando|iendo|ía|ías|ñ\p{L}+|illo|illa)$/u, 1],
    [/(?:oso|osa|ado|ada|ero|era)s?$/, 0.5],
  ],
};

/**
 * The pattern needs the `g` flag: without it, `match` would return one hit with its groups.
 */
const count = (text: string, pattern: RegExp): number => text.match(pattern)?.length ?? 0;

function guessLatin(text: string): LangGuess {
  const list = text.match(/\p{L}+/gu) ?? [];
  const score = (lang: Latin): number => {
    const endings = (word: string) =>
      ENDINGS[lang].reduce((sum, [ending, weight]) => sum + (ending.test(word) ? weight : 0), 0);
    // An ending counts on top of a listed word: `elle` gives French 1 + 0.5.
    return list.reduce(
      (sum, word) => sum + (COMMON[lang].has(word) ? 1 : 0) + (word.length > 3 ? endings(word) : 0),
      0,
    );
  };
  const en = score('en') + 2 * count(text, /\p{L}['’]s(?!\p{L})/gu);
  // The word list splits at apostrophes, so `l'eau` scores only here, with 2.
  const fr = score('fr') + 2 * count(text, /(?<!\p{L})(?:[cdjlmnst]|qu)['’](?=\p{L})/gu);
  const es = score('es');
  const most = Math.max(en, fr, es);
  // No word or ending matched, so English is a mere fallback; `cleanTranslation` accepts it for
  // French and Spanish too.
  if (!most) return { lang: 'en', sure: false };
  // English wins any tie: a lone `a` is 1 to 1 with Spanish.
  if (en === most) return { lang: 'en', sure: true };
  if (fr !== es) return { lang: fr > es ? 'fr' : 'es', sure: true };
  // Breaks a tie such as `la couleur` (1 to 1, then French by `eur`). Short words stay out, or
  // `la` itself would count as Spanish.
  const long = list.filter((word) => word.length > 2);
  const french = long.filter((word) => /(?:er|ez|tions?|eurs?|ures?|ites?|ent|ait)$/.test(word)).length;
  const spanish = long.filter((word) => /[ao]s?$/.test(word)).length;
  return { lang: french > spanish ? 'fr' : 'es', sure: true };
}

/** The language a text is most likely written in; null when it can't be told at all. */
export function detectLang(text: string): LangGuess | null {
  const letters = count(text, /\p{L}/gu);
  if (!letters) return null;
  const han = count(text, /\p{Script=Han}/gu);
  const kana = count(text, /[\p{Script=Hiragana}\p{Script=Katakana}]/gu);
  const hangul = count(text, /\p{Script=Hangul}/gu);
  // A low share is enough, since foreign names take many letters: `用 React 写组件` has 4 Han of 9.
  if (han + kana + hangul >= 0.3 * letters) {
    if (hangul > kana) return { lang: 'ko', sure: true };
    // Without kana, one Japanese form will do for up to 20 Han characters; 40 need two.
    const japanese = kana > 0 || count(text, JAPANESE_FORMS) >= Math.max(1, 0.05 * han);
    return { lang: japanese ? 'ja' : 'zh', sure: true };
  }
  if (count(text, /\p{Script=Cyrillic}/gu) >= 0.5 * letters) return { lang: 'ru', sure: true };
  return count(text, /\p{Script=Latin}/gu) < 0.5 * letters ? null : guessLatin(text.toLowerCase());
}
