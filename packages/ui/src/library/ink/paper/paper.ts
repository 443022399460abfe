import { tx } from '@lumivane/core/i18n';
import { gapFactor, type PaperSize } from '@lumivane/core/ink';
import type { CSSProperties } from 'react';
import { isPlainColor } from '../tools/palette.ts';

export const PATTERNS = [
  { value: 'lines', label: () => tx('横线') },
  { value: 'grid', label: () => tx('方格') },
  { value: 'dots', label: () => tx('点阵') },
  { value: 'blank', label: () => tx('空白纸') },
];

/** A document without a paper colour is white, and on the screen follows the window into the dark. */
export const PAPERS: { color?: string; label: () => string; line?: string; dot?: string }[] = [
  { label: () => tx('跟随主题的纸色') },
  { color: '#ffffff', label: () => tx('白纸') },
  { color: '#fbf5e4', label: () => tx('米黄纸'), line: '#e6dbbd', dot: '#cfc29c' },
  { color: '#eaf4ea', label: () => tx('浅绿纸'), line: '#c9dfca', dot: '#a9c6ab' },
  { color: '#24262b', label: () => tx('深色纸') },
];

export const PAPER_SIZES: PaperSize[] = [
  { id: 'A4', w: 210, h: 297 },
  { id: 'A5', w: 148, h: 210 },
  { id: 'B5', w: 176, h: 250 },
  { id: 'Letter', w: 216, h: 279 },
];

/** The distances of lines and of squares, in units. */
const LINE_STEP = 0.034;
export const SQUARE_STEP = 0.03;
const DARK = { paper: '#24262b', line: '#ffffff1c', dot: '#ffffff42' };

export const paperColor = (paper: string | undefined): string => (isPlainColor(paper) ? paper : '#ffffff');

export function isDarkPaper(paper: string | undefined): boolean {
  const [r = 255, g = 255, b = 255] = (/^#(\w\w)(\w\w)(\w\w)$/.exec(paper ?? '') ?? [])
    .slice(1)
    .map((hex) => parseInt(hex, 16));
  return 0.3 * r + 0.59 * g + 0.11 * b < 110;
}

/** The painting of paper with a pattern; the steps are in pixels. Paper without a colour follows `color-scheme`. */
export function paperBackground(
  pattern: string | undefined,
  paper: string | undefined,
  squareStep: number,
  lineStep: number,
) {
  const own = isDarkPaper(paper) ? DARK : PAPERS.find(({ color }) => color === paper);
  const shade = (light: string, dark: string) => (paper ? light : `light-dark(${light}, ${dark})`);
  const line = shade(own?.line ?? (pattern === 'lines' ? '#d7e3f1' : '#e3e8ef'), DARK.line);
  const dot = shade(own?.dot ?? '#c3cad4', DARK.dot);
  const rule = (side: string) => `linear-gradient(to ${side}, ${line} 1px, transparent 1px)`;
  const squares = `${squareStep}px ${squareStep}px`;
  const [backgroundImage, backgroundSize] =
    pattern === 'lines'
      ? [rule('top'), `100% ${lineStep}px`]
      : pattern === 'grid'
        ? [`${rule('top')}, ${rule('left')}`, squares]
        : [pattern === 'dots' ? `radial-gradient(circle, ${dot} 1px, transparent 1.3px)` : 'none', squares];
  return { backgroundColor: shade(paperColor(paper), DARK.paper), backgroundImage, backgroundSize };
}

export interface Paper {
  bg?: string;
  paper?: string;
  gap?: number;
}

/** The style of a page or band that is so many pixels wide. What lies on it takes the inks that suit its colour. */
export function paperStyle({ bg, paper, gap }: Paper, width: number, sizeFactor = 1): CSSProperties {
  const step = width * gapFactor(gap) * sizeFactor;
  return {
    ...paperBackground(bg, paper, step * SQUARE_STEP, step * LINE_STEP),
    colorScheme: paper && (isDarkPaper(paper) ? 'only dark' : 'only light'),
  };
}
