/*
 * Converts in two stages: a pass over the characters gathers each run of superscripts or
 * subscripts into one group and replaces single signs, then a chain of replacements tidies the
 * result and handles function names and roots.
 */
import { functionNames, greek, operators, subscripts, superscripts } from './unicode-signs.ts';

const signToTex = (char: string): string => {
  const name = greek.get(char);
  return name ? `\\${name} ` : (operators.get(char) ?? char);
};

function scriptToTex(mark: '^' | '_', plain: string): string {
  // An x between two single characters is a multiplication sign: `²ˣ³` is read as `2x3` and
  // becomes `2\times 3`.
  const product = /^([a-z0-9])x([a-z0-9])$/.exec(plain);
  const text = product ? `${product[1]}\\times ${product[2]}` : [...plain].map(signToTex).join('').trimEnd();
  return `${mark}{${text}}`;
}

/** Mathematics written with Unicode characters ("x² + √(α)") as TeX. */
export function unicodeMathToLatex(text: string): string {
  const chars = [...text];
  let tex = '';
  for (let at = 0; at < chars.length; ) {
    const alphabet = [superscripts, subscripts].find((each) => each.has(chars[at]!));
    if (!alphabet) {
      tex += signToTex(chars[at++]!);
      continue;
    }
    let plain = '';
    while (at < chars.length && alphabet.has(chars[at]!)) plain += alphabet.get(chars[at++]!);
    tex += scriptToTex(alphabet === superscripts ? '^' : '_', plain);
  }
  // Blanks go last because the earlier steps add some: `∑ᵢ` is `\sum _{i}` until the blank before
  // `_` is dropped.
  return tex
    .replace(/([_^])([A-Za-z0-9]{2,})/g, '$1{$2}')
    .replace(/(?<![\\A-Za-z])[a-z]{2,6}(?=[ (]|$)/g, (word) => {
      const name = functionNames.get(word);
      return name ? `${name}${name.endsWith('}') ? '' : ' '}` : word;
    })
    .replace(/√\s*\(([^()]*)\)/g, '\\sqrt{$1}')
    .replace(/√\s*([A-Za-z0-9\\]+)/g, '\\sqrt{$1}')
    .replace(/ {2,}/g, ' ')
    .replace(/ (?=[_^}),])/g, '')
    .trim();
}
