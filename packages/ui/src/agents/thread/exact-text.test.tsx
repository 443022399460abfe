import { setLang } from '@lumivane/core/i18n';
import { renderToStaticMarkup } from 'react-dom/server';
import { afterEach, expect, it } from 'vitest';
import { ExactText } from './ExactText.tsx';

afterEach(() => setLang('zh'));

const shown = (text: string, prose: boolean) =>
  renderToStaticMarkup(<ExactText text={text} prose={prose} />).replace(/<[^>]*>/g, '');

it('leaves no-break blanks alone only in French prose, where they belong', () => {
  const text = 'Payer 1\u202f200\u00a0€\u200b\u00a0?';
  const marked = 'Payer 1⟨U+202F⟩200⟨U+00A0⟩€⟨U+200B⟩⟨U+00A0⟩?';
  expect(shown(text, true)).toBe(marked);
  setLang('fr');
  expect(shown(text, false)).toBe(marked);
  expect(shown(text, true)).toBe('Payer 1\u202f200\u00a0€⟨U+200B⟩\u00a0?');
});
