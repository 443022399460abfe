import { tx } from '@lumivane/core/i18n';

export const SCRIPTS = ['latin', 'zh', 'ja', 'ko', 'cyr'] as const;
export type Script = (typeof SCRIPTS)[number];

const HAN = 'U+2E80-2FDF, U+3000-303F, U+3400-4DBF, U+4E00-9FFF, U+F900-FAFF, U+FF00-FFEF, U+20000-2FA1F';

const KANA = 'U+3040-30FF, U+31F0-31FF';

/** The characters to which a downloaded font is kept, so that it doesn't take over other scripts. */
const UNICODE_RANGES: Record<Script, string> = {
  latin: 'U+0000-024F, U+0300-036F, U+1E00-1EFF, U+2000-206F, U+20A0-20CF',
  zh: `${HAN}, U+3100-312F`,
  ja: `${HAN}, ${KANA}`,
  ko: 'U+1100-11FF, U+3130-318F, U+A960-A97F, U+AC00-D7FF',
  cyr: 'U+0400-052F, U+2116',
};

export interface FontFile {
  file: string;
  weight: string;
  /** In bytes. */
  size: number;
  /** Serves the letters that no other script has, in a family that stands before the Chinese fonts. */
  letters?: true;
}

export interface DownloadableFont {
  family: string;
  script: Script;
  files: FontFile[];
}

/** A file as it is named in its package, by what it holds and the weight that it has there. */
const part = (name: string, weight: string, size: number, drawnAs = weight): FontFile => ({
  file: `${name}-${weight}-normal.woff2`,
  weight: drawnAs,
  size,
});

/** Klee One has its kana among others in these parts. */
const kana = (name: string, regular: number, bold: number): FontFile[] =>
  [part(`klee-one-${name}`, '400', regular), part(`klee-one-${name}`, '600', bold, '700')].map((file) => ({
    ...file,
    letters: true,
  }));

/** What a file is to the page: a part of which family, for which characters. */
export const faceOf = ({ family, script }: DownloadableFont, { letters }: FontFile) =>
  letters ? { family: `${family} Kana`, range: KANA } : { family, range: UNICODE_RANGES[script] };

/** All of them are published under the Open Font License. */
export const FONTS: Record<string, DownloadableFont> = {
  literata: {
    family: 'Card Literata',
    script: 'latin',
    files: [
      part('literata-latin', '400', 20_420),
      part('literata-latin-ext', '400', 17_616),
      part('literata-latin', '700', 22_004),
      part('literata-latin-ext', '700', 19_080),
    ],
  },
  wenkai: {
    family: 'Card WenKai',
    script: 'zh',
    files: [part('lxgw-wenkai-latin', '500', 7_231_496, '400'), part('lxgw-wenkai-latin', '700', 7_485_292)],
  },
  klee: {
    family: 'Card Klee',
    script: 'ja',
    files: [
      [part('klee-one-japanese', '400', 1_891_260), part('klee-one-japanese', '600', 2_029_312, '700')],
      kana('106', 19_020, 19_384),
      kana('115', 15_220, 15_672),
      kana('116', 15_040, 15_396),
      kana('119', 28_752, 29_468),
    ].flat(),
  },
  myeongjo: {
    family: 'Card Myeongjo',
    script: 'ko',
    files: [part('nanum-myeongjo-korean', '400', 502_068), part('nanum-myeongjo-korean', '700', 575_580)],
  },
  'pt-serif': {
    family: 'Card PT Serif',
    script: 'cyr',
    files: [
      part('pt-serif-cyrillic', '400', 22_128),
      part('pt-serif-cyrillic-ext', '400', 30_888),
      part('pt-serif-cyrillic', '700', 20_916),
      part('pt-serif-cyrillic-ext', '700', 26_684),
    ],
  },
};

export interface FontChoice {
  id: string;
  label: () => string;
  css: string;
  titleCss?: string;
  generic: 'sans-serif' | 'serif' | 'monospace';
  /** Id of the downloadable font that it needs. */
  dl?: string;
  /** A family with only those letters that no other script has. */
  letters?: string;
}

const sans = (css: string): FontChoice => ({ id: 'sans', label: () => tx('无衬线'), css, generic: 'sans-serif' });
const serif = (css: string): FontChoice => ({ id: 'serif', label: () => tx('衬线'), css, generic: 'serif' });

/** `behind` shows the script until the font is there. */
const downloadable = (dl: string, label: () => string, behind: FontChoice): FontChoice => ({
  id: dl,
  label,
  css: `"${FONTS[dl]?.family}", ${behind.css}`,
  generic: behind.generic,
  dl,
});

const latinSerif = serif('Charter, Georgia, "Noto Serif", "Liberation Serif"');
/** Chinese fonts hold kana and hangul too, but those letters belong to the fonts chosen for them. */
const LETTERS = 'var(--card-letters, "Inter")';
const hei = sans(`${LETTERS}, "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", "Source Han Sans SC"`);
const song = serif(`${LETTERS}, "Songti SC", "Noto Serif CJK SC", "Source Han Serif SC", SimSun`);
const mincho = {
  ...serif('"Hiragino Mincho ProN", "Yu Mincho", "Noto Serif CJK JP"'),
  letters: '"Card Kana Serif"',
};
const batang = { ...serif('AppleMyungjo, Batang, "Noto Serif CJK KR"'), letters: '"Card Hangul Serif"' };
const cyrillicSerif = serif('"Card Cyrillic Serif"');

/** The first choice of each script is its usual one. */
export const CHOICES: Record<Script, [FontChoice, ...FontChoice[]]> = {
  latin: [
    sans('var(--marks, "Inter"), "Inter", "Segoe UI", -apple-system, "Noto Sans"'),
    latinSerif,
    {
      id: 'mono',
      label: () => tx('等宽'),
      css: '"JetBrains Mono", "SF Mono", "Cascadia Code", Consolas, "DejaVu Sans Mono"',
      generic: 'monospace',
    },
    downloadable('literata', () => 'Literata', latinSerif),
  ],
  zh: [
    { ...hei, label: () => tx('黑体') },
    { ...song, label: () => tx('宋体') },
    { ...song, id: 'serif-sans', label: () => tx('宋体，标题用黑体'), titleCss: hei.css },
    downloadable('wenkai', () => tx('霞鹜文楷'), song),
  ],
  ja: [
    sans('"Hiragino Sans", "Yu Gothic UI", "Noto Sans CJK JP"'),
    mincho,
    { ...downloadable('klee', () => 'Klee One', mincho), letters: '"Card Klee Kana"' },
  ],
  ko: [
    sans('"Apple SD Gothic Neo", "Malgun Gothic", "Noto Sans CJK KR"'),
    batang,
    { ...downloadable('myeongjo', () => 'Nanum Myeongjo', batang), letters: '"Card Myeongjo"' },
  ],
  cyr: [sans('"Card Cyrillic Sans"'), cyrillicSerif, downloadable('pt-serif', () => 'PT Serif', cyrillicSerif)],
};

export const choiceOf = (script: Script, id: unknown): FontChoice =>
  CHOICES[script].find((choice) => choice.id === id) ?? CHOICES[script][0];
