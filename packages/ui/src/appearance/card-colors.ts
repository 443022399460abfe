import { tx } from '@lumivane/core/i18n';

export interface CardColor {
  /** The name that a card's `color` holds. */
  name: string;
  label: () => string;
  swatch: string;
  /** The ground of a highlight in this colour. */
  tint: string;
}

const color = (name: string, label: () => string): CardColor => ({
  name,
  label,
  swatch: `var(--c-${name})`,
  tint: `color-mix(in srgb, var(--c-${name}) var(--hl-mix), transparent)`,
});

/** The colours that a card can have, in the order of the colour picker. */
export const CARD_COLORS: readonly CardColor[] = [
  color('yellow', () => tx('黄')),
  color('orange', () => tx('橙')),
  color('red', () => tx('红')),
  color('pink', () => tx('粉')),
  color('purple', () => tx('紫')),
  color('blue', () => tx('蓝')),
  color('teal', () => tx('青')),
  color('green', () => tx('绿')),
  color('gray', () => tx('灰')),
];
