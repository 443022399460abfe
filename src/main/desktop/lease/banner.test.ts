/*
 * Checks which corner the banner moves to, on one display or two side by side, and that a name
 * reaches the page escaped. The banner starts in the top right corner of the first display, since
 * 1440 - 330 - 12 = 1098.
 */
import { setLang } from '@lumivane/core/i18n';
import { expect, it } from 'vitest';
import { bannerPage, freeCorner } from './banner.ts';

const area = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const display = (bounds: ReturnType<typeof area>) => ({ id: '', isPrimary: true, scale: 1, bounds, workArea: bounds });
const main = display(area(0, 0, 1440, 900));
const second = display(area(1440, 0, 1440, 900));
const banner = area(1098, 12, 330, 64);

// In the second case the place ends at 1091, but grown by 8 it reaches 1099 and so overlaps the
// banner at 1098.
it.each([
  ['stays where it covers nothing', area(1000, 500, 1, 1), [], [main], undefined],
  ['gives way also to what is close', area(1090, 40, 1, 1), [], [main], { x: 12, y: 12 }],
  ['goes to another display', area(0, 0, 1440, 900), [], [main, second], { x: 2538, y: 12 }],
  ['never goes where nobody sees it', area(0, 0, 1440, 900), [second.bounds], [main, second], undefined],
])('%s', (_, place, hidden, all, expected) => {
  expect(freeCorner(banner, [place], hidden, all)).toEqual(expected);
});

it('shows who has the mouse as text, whatever the name', () => {
  setLang('en');
  const page = bannerPage({ who: '<b>', until: 5 });
  expect(page).toContain('&#60;b&#62; · <span id="time"></span> left');
});
