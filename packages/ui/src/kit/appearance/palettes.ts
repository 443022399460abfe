/*
 * Builds the table of card palettes in which applyPalette looks up an id. One helper makes the
 * entries and keeps their texts as functions, so that they are translated when read. applyPalette
 * writes an entry's colours and highlight strength to the page as style properties and removes
 * those that the entry leaves out, so nothing of the palette before it stays behind.
 */
import { tx } from '@lumivane/core/i18n';
import type { ColorName } from './card-colors.ts';

export interface Palette {
  /**
   * Remembered as the user's choice, so a renamed id falls back to the first palette.
   */
  id: string;
  readonly name: string;
  readonly desc: string;
  /** Without them, the standard colours hold, which also follow light and dark. */
  colors?: Record<ColorName, string>;
  /** How strongly highlights are coloured, in percent. */
  hlMix?: number;
}

const palette = (
  id: string,
  name: () => string,
  desc: () => string,
  more: Pick<Palette, 'colors' | 'hlMix'> = {},
): Palette => ({
  id,
  ...more,
  // Calls `tx` on each read. A copy made with a spread would keep the text of that moment.
  get name() {
    return name();
  },
  get desc() {
    return desc();
  },
});

/** What the named colours of cards look like. The first palette is the default. */
export const PALETTES: readonly Palette[] = [
  palette(
    'classic',
    () => tx('经典'),
    () => tx('荧光笔的颜色'),
  ),
  palette(
    'mist',
    () => tx('雾'),
    () => tx('低饱和，久看不累'),
    {
      colors: {
        yellow: '#c9b06c',
        orange: '#c4936b',
        red: '#b97b76',
        pink: '#bd8ba0',
        purple: '#9488ad',
        blue: '#7f97b5',
        teal: '#78a3a2',
        green: '#8aa583',
        gray: '#96948d',
      },
      hlMix: 38,
    },
  ),
  palette(
    'mineral',
    () => tx('石色'),
    () => tx('藤黄、朱砂、石青、石绿'),
    {
      colors: {
        yellow: '#d9a423',
        orange: '#c8742c',
        red: '#bf4a3a',
        pink: '#c9707f',
        purple: '#7c5f93',
        blue: '#3f6ea3',
        teal: '#2f8a86',
        green: '#5d8f4e',
        gray: '#7f7a70',
      },
      hlMix: 32,
    },
  ),
  palette(
    'bright',
    () => tx('明快'),
    () => tx('远看也分得清'),
    {
      colors: {
        yellow: '#f2c200',
        orange: '#f58a1f',
        red: '#e5484d',
        pink: '#e0559c',
        purple: '#8e5ce0',
        blue: '#2f7df0',
        teal: '#0fa8a0',
        green: '#38a852',
        gray: '#858990',
      },
      hlMix: 30,
    },
  ),
];
