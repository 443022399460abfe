/*
 * Checks escaping by a round trip: a text is escaped, rendered as a card and read back, and must
 * come out the same. Ordinary prose must not even gain a backslash.
 */
import { expect, it } from 'vitest';
import { cardMdToHtml } from './cards/card-html.ts';
import { escapeMarkdown } from './escape.ts';

function shown(text: string): string {
  const card = document.createElement('div');
  card.innerHTML = cardMdToHtml(escapeMarkdown(text));
  for (const end of card.querySelectorAll('br')) end.replaceWith('\n');
  // Any element besides paragraphs and links means that markup got through; the HTML is returned
  // then, so that the comparison fails and shows it.
  return card.querySelector(':not(p, a[href])') ? card.innerHTML : card.textContent;
}

it.each(['2*A*B', '“$PS1”和“$PS2”', '# 1', '1986. A year', 'a[i](x) \\[b\\] [[c]]', 'a|b\n-|-', 'https://a.org/_b_'])(
  'shows %j as it is',
  (text) => expect(shown(text)).toBe(text),
);

it('leaves ordinary prose as it is', () => {
  const prose = 'See [1], snake_case, a * b < c == d, C# & 3~5 (C:\\Users) at https://a.org/b_c?d=1&e=2.\n-5 °C';
  expect(escapeMarkdown(prose)).toBe(prose);
});

it('shows any mixture of signs as it is', () => {
  const pieces = [
    ...'*_`$\\[]()<>&;#~=|:-+!.@/"  \n\nab1字“',
    '**',
    '==',
    '](',
    '&lt;',
    '<b>',
    'www.',
    'http://',
    '---',
  ];
  // A fixed seed yields the same texts in every run, so a failure can be repeated.
  let seed = 1;
  const piece = () => {
    seed = (seed * 48271) % 2147483647;
    return pieces[seed % pieces.length];
  };
  // Texts have 2 to 15 pieces. Blanks around line breaks are removed because `escapeMarkdown`
  // requires lines without indentation.
  const texts = Array.from({ length: 2000 }, (_, n) =>
    Array.from({ length: 2 + (n % 14) }, piece)
      .join('')
      .replace(/\s*\n\s*/g, '\n')
      .trim(),
  );
  expect(texts.filter((text) => shown(text) !== text).slice(0, 12)).toEqual([]);
});
