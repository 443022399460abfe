import { tx } from '@lumivane/core/i18n';

/** The names that a card's `color` takes, in the order of the colour picker. */
export const COLOR_NAMES = ['yellow', 'orange', 'red', 'pink', 'purple', 'blue', 'teal', 'green', 'gray'] as const;
export type ColorName = (typeof COLOR_NAMES)[number];

export interface CardColor {
  name: ColorName;
  label: () => string;
  swatch: string;
  /** The ground of a highlight in this colour. */
  tint: string;
}

const LABELS: Record<ColorName, () => string> = {
  yellow: () => tx('黄'),
  orange: () => tx('橙'),
  red: () => tx('红'),
  pink: () => tx('粉'),
  purple: () => tx('紫'),
  blue: () => tx('蓝'),
  teal: () => tx('青'),
  green: () => tx('绿'),
  gray: () => tx('灰'),
};

/** The colours that a card can have. */
export const CARD_COLORS: readonly CardColor[] = COLOR_NAMES.map((name) => ({
  name,
  label: LABELS[name],
  swatch: `var(--c-${name})`,
  tint: `color-mix(in srgb, var(--c-${name}) var(--hl-mix), transparent)`,
}));
