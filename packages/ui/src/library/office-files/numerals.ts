/**
 * Writes list numbers as Roman numerals, repeated letters or spoken Chinese. The Roman values must
 * stay in descending order, because `romanNumber` takes as many of each as fit before it goes on:
 * 14 gives x, then iv.
 */
const ROMAN = Object.entries({
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
});

export function romanNumber(number: number): string {
  let rest = number;
  let written = '';
  for (const [numeral, value] of ROMAN) {
    written += numeral.repeat(Math.floor(rest / value));
    rest %= value;
  }
  return written;
}

/** After z comes aa, then bb. */
export const letterNumber = (number: number): string =>
  number > 0 ? String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26)) : '';

/** A number below 10,000 as it is spoken: 十二, 一百零五. */
export function chineseNumber(number: number, digits = '零一二三四五六七八九', units = '十百千'): string {
  const places = [...String(number)].map(Number);
  const spoken = places.map((digit, at) => {
    const unit = units[places.length - at - 2] ?? '';
    return digit > 0 ? digits[digit]! + unit : digits[0]!;
  });
  // A row of zeros is spoken once and a final one not at all: 105 gives 一百零五, 100 gives 一百. A lone
  // 零 stays.
  const written = spoken
    .join('')
    .replace(new RegExp(`${digits[0]}+`, 'g'), digits[0]!)
    .replace(new RegExp(`(?<=.)${digits[0]}$`), '');
  // From 10 to 19 the leading 一 is dropped: 一十二 becomes 十二.
  return number >= 10 && number < 20 && digits[1] === '一' ? written.slice(1) : written;
}
