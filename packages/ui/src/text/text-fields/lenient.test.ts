// biome-ignore-all lint/suspicious/noTemplateCurlyInString: snippets mark their places like this
import { defaultSnippets, matchSnippet, parseTabstops } from '@lumivane/core/math';
import { beforeAll, expect, test } from 'vitest';
import { loadedTypesetter, loadTypesetter } from '../../kit/typeset/index.ts';
import { mathErrorHint, renderMathLenient } from './index.ts';

// Until the typesetter is loaded, `renderMathLenient` returns no error, and the hints could not be
// checked.
beforeAll(loadTypesetter);

test.each([
  ['\\frac{1}{x', '少了 }（括号没配对）'],
  ['\\sqrt[3', '少了 ]（括号没配对）'],
  ['\\frac{1}', '少了 }（括号没配对）'],
  ['a \\alhpa b', '不认识的命令 \\alhpa（拼错了？）'],
  ['a } b', '多了一个 }（括号没配对？）'],
  ['x^', '^ 后面缺内容'],
  ['x^1^2', '连着两个上标（用 {} 括起来）'],
  ['x_1_2', '连着两个下标（用 {} 括起来）'],
  ['x $ y', '这里不能用在公式里'],
])('%s still shows, with a hint', (tex, hint) => {
  const { html, error } = renderMathLenient(tex, false);
  expect(html).toContain('katex');
  expect(mathErrorHint(error!)).toBe(hint);
});

test.each(['\\left( \\frac{a', '\\begin{cases} a & \\begin{matrix} b'])('%s shows before it is finished', (tex) => {
  expect(renderMathLenient(tex, true).html).toContain('katex');
});

test('what every snippet writes can be typeset', () => {
  const fill = (text: string) => text.replaceAll('[[0]]', 'x').replaceAll('[[1]]', 'y').replaceAll('${VISUAL}', 'z');
  // Each unfit snippet adds a line with its trigger, so one failure lists them all. Replacements
  // that are not strings or that the pattern rules out are skipped.
  const unfit = defaultSnippets.flatMap(({ options, replacement, trigger }) => {
    if (
      options.includes('t') ||
      typeof replacement !== 'string' ||
      /\[\[\d\]\](?:rix|exists)?|\\begin\{\$0/.test(replacement)
    )
      return [];
    const { text, stops } = parseTabstops(fill(replacement));
    const places = stops.flat().filter(({ from, to }) => from === to);
    // Filling from the last place to the first keeps the offsets of the earlier ones valid.
    const filled = places
      .sort((a, b) => b.from - a.from)
      .reduce((tex, { from }) => `${tex.slice(0, from)} x ${tex.slice(from)}`, text);
    // A snippet that begins with a script gets a base, so `^{2}` is tested as `x^{2}`.
    const tex = /^[_^]/.test(filled) ? `x${filled}` : filled;
    try {
      // Calls the typesetter directly, since the lenient renderer would repair a faulty snippet
      // and hide the fault.
      loadedTypesetter()!.renderToString(tex, { displayMode: !options.includes('n'), strict: false });
      return [];
    } catch (error) {
      return [`${trigger}: ${error}`];
    }
  });
  expect(unfit).toEqual([]);
  for (const name of ['vmat', 'cases', 'align', 'iden3', ' det', 'xvec'])
    for (const block of [false, true]) {
      const { text } = matchSnippet(defaultSnippets, name, { math: true, block }, true)!;
      // `error` is set even when a repair succeeded, so its absence means that the first attempt
      // went through.
      expect(renderMathLenient(text, block).error, text).toBeUndefined();
    }
});
