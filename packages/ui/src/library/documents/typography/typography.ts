import { decimalText, percentText, tx } from '@lumivane/core/i18n';
import { preference } from '../../../kit/preferences/index.ts';

/** How texts are set for reading. */
export interface Typography {
  /** Of the letters, in pixels. */
  size: number;
  /** The height of a line, in letters. */
  lines: number;
  /** On each side, in percent of the page. */
  margins: number;
}

export interface TypographyRange {
  label: () => string;
  min: number;
  max: number;
  step: number;
  format: (value: number) => string;
}

export const defaultTypography: Typography = { size: 17, lines: 1.8, margins: 7 };

export const typographyRanges: Record<keyof Typography, TypographyRange> = {
  size: { label: () => tx('字号'), min: 13, max: 27, step: 1, format: (value) => `${value}` },
  lines: {
    label: () => tx('行距'),
    min: 1.3,
    max: 2.5,
    step: 0.1,
    format: (value) => decimalText(value, 1, { exact: true }),
  },
  margins: { label: () => tx('页边距'), min: 2, max: 25, step: 1, format: percentText },
};

export const typographyKeys = Object.keys(typographyRanges) as (keyof Typography)[];

export const typography = preference<Typography>('reading-typography', defaultTypography, (stored) => {
  const values = (stored ?? {}) as Partial<Record<keyof Typography, unknown>>;
  const valid = { ...defaultTypography };
  for (const key of typographyKeys) {
    const { min, max } = typographyRanges[key];
    const value = values[key];
    if (typeof value === 'number' && value >= min && value <= max) valid[key] = value;
  }
  return valid;
});
