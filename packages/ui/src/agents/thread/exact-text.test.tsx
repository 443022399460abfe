/*
 * Checks which special blanks and signs ExactText spells out as code points, and which phrases
 * ExactCode sets from right to left. Components are rendered to static markup, and the tags are
 * stripped to compare the bare text.
 */
import { setLang } from '@lumivane/core/i18n';
import { renderToStaticMarkup } from 'react-dom/server';
import { afterEach, expect, it } from 'vitest';
import { ExactCode, ExactText } from './ExactText.tsx';

// The language is shared by all tests, so the French set in one would otherwise carry over into
// the next.
afterEach(() => setLang('zh'));

const shown = (text: string, prose: boolean) =>
  renderToStaticMarkup(<ExactText text={text} prose={prose} />).replace(/<[^>]*>/g, '');

it('leaves no-break blanks alone only in French prose, where they belong', () => {
  // Holds two kinds of no-break blank and one zero-width space; the latter is spelled out even in
  // French prose.
  const text = 'Payer 1\u202f200\u00a0€\u200b\u00a0?';
  const marked = 'Payer 1⟨U+202F⟩200⟨U+00A0⟩€⟨U+200B⟩⟨U+00A0⟩?';
  expect(shown(text, true)).toBe(marked);
  setLang('fr');
  expect(shown(text, false)).toBe(marked);
  expect(shown(text, true)).toBe('Payer 1\u202f200\u00a0€⟨U+200B⟩\u00a0?');
});

it('shows the sign that parts the letters of Persian words only where it could hide something', () => {
  expect(shown('می\u200cروم pay\u200cpal', true)).toBe('می\u200cروم pay⟨U+200C⟩pal');
  expect(shown('می\u200cروم', false)).toBe('می⟨U+200C⟩روم');
});

it.each([
  ['echo "تم الحذف، 3 ملفات (الآن)."', ['تم الحذف، 3 ملفات (الآن']],
  ['rm -r מסמכים/קרא אותי.md רמב"ם', ['מסמכים', 'קרא אותי', 'רמב"ם']],
  ['{"שם":"ערך","b":2}', ['שם', 'ערך']],
  ['x = 1', []],
])('of %s only phrases run to the left', (text, phrases) => {
  // React escapes double quotes in text, so they are turned back before phrases are compared.
  const html = renderToStaticMarkup(<ExactCode text={text} />).replaceAll('&quot;', '"');
  expect([...html.matchAll(/<bdi dir="rtl">(.*?)<\/bdi>/g)].map(([, phrase]) => phrase)).toEqual(phrases);
  // Wrapping phrases must neither add nor lose a character.
  expect(html.replace(/<[^>]*>/g, '')).toBe(text);
});
