/** What Unicode holds the radicals from U+2E80 on to be the same as, in their order; a blank stands for none. */
const RADICALS =
  ' 厂乛乚乙亻冂 刀刂卜㔾小小兀尣尢 巳幺彑彐忄心扌攵 旡日月歺母民氵氺灬爫爫丬牛犭王 目示礻 糹纟罓罒㓁冗 羊  耂肀聿肉 艹艹艹虎衤覀西见角 讠贝 车辶辶辶邑钅長镸长门 阝雨青韦页风飞食 飠饣 马骨鬼鱼鸟卤麦黄黾斉齐歯齿竜龙龜亀龟';

/** What people type for the signs of vertical lines from U+FE10 on, and for those from U+FE30 on. */
const UPRIGHT_MARKS = '，、。：；！？〖〗…';
const UPRIGHT_BRACKETS = '‥—–＿﹏（）｛｝〔〕【】《》〈〉「」『』﹅﹆［］';

/**
 * Signs that only look like Chinese characters, put right: many programs write radicals, compatibility forms and
 * the punctuation of vertical lines into PDFs in place of the characters that people type.
 */
export const asTypedHan = (text: string): string =>
  text.replace(/[\u2e80-\u2fdf\uf900-\ufaff\ufe10-\ufe19\ufe30-\ufe48]/g, (sign) => {
    const code = sign.charCodeAt(0);
    if (code >= 0xfe30) return UPRIGHT_BRACKETS[code - 0xfe30]!;
    if (code >= 0xfe10) return UPRIGHT_MARKS[code - 0xfe10]!;
    return RADICALS[code - 0x2e80]?.trim() || sign.normalize('NFKC');
  });
