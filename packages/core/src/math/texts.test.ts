/*
 * Checks the conversions that work on whole texts: blanks between scripts, backslashes in JSON,
 * Unicode mathematics to TeX, and finding formulas in prose. Each table pairs an input with its
 * exact result, and several rows expect the input back unchanged, which guards against changing
 * too much.
 */
import { expect, test } from 'vitest';
import { repairJsonEscapes, spaceCjk, unicodeMathToLatex, wrapMathRuns } from './index.ts';

test.each([
  ['中文abc', '中文 abc'],
  ['abc   中文', 'abc 中文'],
  ['中文 。 好', '中文。好'],
  ['中文， abc', '中文，abc'],
  ['第1章(上)', '第 1 章 (上)'],
  ['中<g0>abc</g0>文', '中 <g0>abc</g0> 文'],
  ['面积$x^2$见<x0/>图', '面积$x^2$见<x0/>图'],
  ['two  blanks', 'two  blanks'],
  ['一。 \n\n  - 二abc\n三', '一。 \n\n  - 二 abc\n三'],
])('%s is spaced as %s', (text, spaced) => {
  expect(spaceCjk(text)).toBe(spaced);
});

// Same input as in the table above, where neither the formula nor the placeholder gains a blank
// without these options.
test('formulas and placeholders count as Latin script where the caller says so', () => {
  expect(spaceCjk('面积$x^2$见<x0/>图', { math: true, atom: (index) => index === 0 })).toBe('面积 $x^2$ 见 <x0/> 图');
});

test('TeX with single backslashes survives a JSON reader, and real escapes keep their meaning', () => {
  // `\f`, `\t`, `\b` and `\n` are valid JSON escapes too, so `\frac`, `\theta`, `\beta` and `\nu`
  // would parse without an error and lose their first letter.
  const json = String.raw`{"f\n": "\frac{1}{2} \theta \beta \nu \alpha \{\}", "t": "a\nb\tc \"q\" \u00e9 \\rho \/ \new"}`;
  expect(JSON.parse(repairJsonEscapes(json))).toEqual({
    'f\n': String.raw`\frac{1}{2} \theta \beta \nu \alpha \{\}`,
    t: 'a\nb\tc "q" é \\rho / \new',
  });
});

test.each([
  ['x² + a₁₂', 'x^{2} + a_{12}'],
  ['α + β', '\\alpha + \\beta'],
  ['√(a+b) ÷ √2', '\\sqrt{a+b} \\div \\sqrt{2}'],
  ['10²ˣ³', '10^{2\\times 3}'],
  ['sin θ + rank(A)', '\\sin \\theta + \\operatorname{rank}(A)'],
  ['∑ᵢ₌₁ⁿ xᵢ ≤ ∞', '\\sum_{i=1}^{n} x_{i} \\leq \\infty'],
])('%s is %s in TeX', (text, tex) => {
  expect(unicodeMathToLatex(text)).toBe(tex);
});

// In the row with `∗`, that sign alone counts as mathematics, but its group holds no letter or
// digit, so it gets no dollar signs.
test.each([
  ['设 x² + α = 3，则 y 成立。', '设 $x^{2} + \\alpha = 3$，则 y 成立。'],
  ['能量 E = mc², 其中 c 是光速', '能量 $E = mc^{2}$, 其中 c 是光速'],
  ['The sum α + β is a constant.', 'The sum $\\alpha + \\beta$ is a constant.'],
  ['1. x² = 1', '1. $x^{2} = 1$'],
  ['Table 3 α, sin θ and i ∈ S; ¹See • ∗', 'Table 3 $\\alpha, \\sin \\theta$ and $i \\in S$; ¹See • ∗'],
  ['已有 $\\alpha$ 和 `x²`', '已有 $\\alpha$ 和 `x²`'],
  ['打开 C:\\Users 或点 文件 → 打开', '打开 C:\\Users 或点 文件 → 打开'],
])('of %s only the formula is marked', (text, marked) => {
  expect(wrapMathRuns(text)).toBe(marked);
});
