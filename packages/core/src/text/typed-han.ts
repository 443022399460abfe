/** What Unicode holds the radicals from U+2E80 on to be the same as, in their order; a blank stands for none. */
const RADICALS =
  ' 厂乛乚乙亻冂 刀刂卜㔾小小兀尣尢 巳幺彑彐忄心扌攵 旡日月歺母民氵氺灬爫爫丬牛犭王 目示礻 糹纟罓罒㓁冗 羊  耂肀聿肉 艹艹艹虎衤覀西见角 讠贝 车辶辶辶邑钅長镸长门 阝雨青韦页风飞食 飠饣 马骨鬼鱼鸟卤麦黄黾斉齐歯齿竜龙龜亀龟';

/**
 * Signs that only look like Chinese characters, put right: many programs write radicals and compatibility forms into
 * PDFs in place of the characters that people type.
 */
export const asTypedHan = (text: string): string =>
  text.replace(/[\u2e80-\u2fdf\uf900-\ufaff]/g, (sign) => {
    const radical = RADICALS[sign.charCodeAt(0) - 0x2e80]?.trim();
    return radical || sign.normalize('NFKC');
  });
