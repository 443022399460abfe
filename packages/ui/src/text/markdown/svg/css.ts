const forbidden: [RegExp, string][] = [
  [/\/\*[\s\S]*?(?:\*\/|$)/g, ''],
  [/@import[^;]*(?:;|$)/gi, ''],
  [/url\s*\((?!\s*["']?\s*#)(?:"[^"]*(?:"|$)|'[^']*(?:'|$)|[^)"'])*(?:\)|$)/gi, 'none'],
  [/image-set\s*\(/gi, 'none('],
  [/expression\s*\(/gi, '('],
  [/(?:java|vb)script\s*:/gi, ''],
];

/** CSS that can load nothing from outside; references into the same drawing stay. */
export function cleanCss(css: string): string {
  let clean = css
    .replace(/\\([0-9a-f]{1,6})[ \t\n\r\f]?/gi, (_, hex) => {
      const code = Number.parseInt(hex, 16);
      return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : '';
    })
    .replaceAll('\\', '')
    .replace(/[\0-\x08\x0b\x0e-\x1f\x7f]/g, '');
  // What is left after a removal can join into a new forbidden word.
  for (let before = ''; before !== clean; ) {
    before = clean;
    for (const [pattern, instead] of forbidden) clean = clean.replace(pattern, instead);
  }
  return clean;
}
