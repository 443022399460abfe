/*
 * Holds the tables of looks from which the page's theme is chosen. Small helpers build the entries
 * and wrap their texts in getters, so that `tx` runs on reading. applyTheme finds the theme by its
 * stored id, then one of its variants, and writes that variant's swatch and darkness to the root
 * element. A theme without variants leaves the look to the chosen appearance instead. The ids are
 * what the stored choices refer to, so a renamed one falls back to the first entry.
 */
import { tx } from '@lumivane/core/i18n';

/** The three colours from which a look is mixed, and which its preview shows. */
export interface Swatch {
  /**
   * applyTheme builds the style properties `--t-ground`, `--t-ink` and `--t-accent` from these
   * field names, so a renamed field changes the property as well.
   */
  ground: string;
  ink: string;
  accent: string;
}

export interface ThemeVariant {
  /**
   * Needs to be unique only within its theme, for the choice is stored under the theme's id and
   * looked up among that theme's variants.
   */
  id: string;
  readonly name: string;
  readonly desc: string;
  /**
   * Sets the page's mode and the theme source given to the platform, whatever appearance is
   * chosen. It is stated by hand and not worked out from the swatch, so the two must be kept in
   * agreement: 'night' is dark and has the ground #211d2e.
   */
  dark: boolean;
  swatch: Swatch;
}

export interface Theme {
  id: string;
  readonly name: string;
  readonly desc: string;
  /**
   * Stands for the theme as a whole; applyTheme takes its colours from the variant and not from
   * here.
   */
  swatch: Swatch;
  /** The first one is the default; the standard theme has none. */
  variants: readonly ThemeVariant[];
}

/**
 * The order matters: all three are strings, so the type checker can't notice two that are swapped.
 */
const swatch = (ground: string, ink: string, accent: string): Swatch => ({ ground, ink, accent });

// Names are read when they are shown, for the interface's language is not known while modules load.
const variant = (id: string, dark: boolean, colors: Swatch, name: () => string, desc: () => string): ThemeVariant => ({
  id,
  dark,
  swatch: colors,
  get name() {
    return name();
  },
  get desc() {
    return desc();
  },
});

/**
 * The theme's own swatch is that of its first variant, so 'party' shows the colours of 'lantern',
 * and reordering the variants changes both the default and this swatch. With an empty list, as for
 * 'standard', the fixed colours are used; they never reach the `--t-` properties, which applyTheme
 * removes when there is no variant.
 */
const theme = (id: string, name: () => string, desc: () => string, variants: ThemeVariant[]): Theme => ({
  id,
  variants,
  swatch: variants[0]?.swatch ?? swatch('#fcfcfa', '#22211e', '#2f5fae'),
  get name() {
    return name();
  },
  get desc() {
    return desc();
  },
});

/**
 * The first theme is also the fallback for an unknown stored id. Within a theme, the first variant
 * plays the same part.
 */
export const THEMES: readonly Theme[] = [
  theme(
    'standard',
    () => tx('标准'),
    () => tx('安静的中性色，把注意力留给内容'),
    [],
  ),
  theme(
    'party',
    () => tx('节庆'),
    () => tx('灯火与纸色'),
    [
      variant(
        'lantern',
        false,
        swatch('#fbf5ee', '#33201a', '#b3382c'),
        () => tx('灯会'),
        () => tx('暖纸与朱红'),
      ),
      variant(
        'jp',
        true,
        swatch('#191d2b', '#ecebf0', '#f0907c'),
        () => tx('花火'),
        () => tx('夏夜的深蓝'),
      ),
      variant(
        'kr',
        false,
        swatch('#f6f7f3', '#1f2a2c', '#23716c'),
        () => tx('丹青'),
        () => tx('素白与青绿'),
      ),
    ],
  ),
  theme(
    'anime',
    () => tx('动画'),
    () => tx('轻快明亮'),
    [
      variant(
        'sakura',
        false,
        swatch('#fdf6f8', '#3a2630', '#b84472'),
        () => tx('樱'),
        () => tx('浅粉'),
      ),
      variant(
        'miku',
        false,
        swatch('#f3faf9', '#1d3032', '#157a7c'),
        () => tx('葱绿'),
        () => tx('清亮的青绿'),
      ),
      variant(
        'night',
        true,
        swatch('#211d2e', '#efeaf6', '#c6a3f2'),
        () => tx('星夜'),
        () => tx('深紫'),
      ),
    ],
  ),
  theme(
    'hacker',
    () => tx('终端'),
    () => tx('等宽字与直角'),
    [
      variant(
        'phosphor',
        true,
        swatch('#101512', '#cfe8d4', '#6fd08c'),
        () => tx('荧光'),
        () => tx('黑底绿字'),
      ),
      variant(
        'wallfacer',
        true,
        swatch('#15130f', '#ebe0cc', '#e0ac54'),
        () => tx('静室'),
        () => tx('黑底琥珀'),
      ),
      variant(
        'severance',
        false,
        swatch('#f1f6f6', '#17292f', '#1f6d86'),
        () => tx('格子间'),
        () => tx('冷白与蓝绿'),
      ),
    ],
  ),
  theme(
    'fashion',
    () => tx('时装'),
    () => tx('衬线标题与大反差'),
    [
      variant(
        'runway',
        false,
        swatch('#ffffff', '#121212', '#121212'),
        () => tx('秀场'),
        () => tx('黑与白'),
      ),
      variant(
        'queen',
        true,
        swatch('#231519', '#f4e9e2', '#dcb37a'),
        () => tx('丝绒'),
        () => tx('酒红与金'),
      ),
    ],
  ),
  theme(
    'tokyo',
    () => tx('东京'),
    () => tx('一座城市的几个时辰'),
    [
      variant(
        'ueno',
        false,
        swatch('#f7f5ec', '#2a2d22', '#58702f'),
        () => tx('上野'),
        () => tx('清晨的公园'),
      ),
      variant(
        'shibuya',
        false,
        swatch('#f6f7fb', '#1e2233', '#4a55c4'),
        () => tx('涩谷'),
        () => tx('午后的街口'),
      ),
      variant(
        'kabuki',
        true,
        swatch('#1d1520', '#f5e8f0', '#f28bb6'),
        () => tx('歌舞伎町'),
        () => tx('入夜的霓虹'),
      ),
      variant(
        'bay',
        true,
        swatch('#141c24', '#e4ecf2', '#7fb8e0'),
        () => tx('湾岸'),
        () => tx('深夜的海风'),
      ),
    ],
  ),
  theme(
    'y2k',
    () => tx('千禧'),
    () => tx('圆润的银与蓝'),
    [
      variant(
        'chrome',
        false,
        swatch('#eff3f8', '#1d2838', '#2a66b8'),
        () => tx('银蓝'),
        () => tx('光盘与晴空'),
      ),
      variant(
        'bubble',
        false,
        swatch('#f9f3fa', '#33213a', '#93409f'),
        () => tx('泡泡'),
        () => tx('淡紫'),
      ),
    ],
  ),
  theme(
    'art',
    () => tx('画室'),
    () => tx('画布的底色'),
    [
      variant(
        'ink',
        false,
        swatch('#f6f4ee', '#22231f', '#54584d'),
        () => tx('水墨'),
        () => tx('宣纸与淡墨'),
      ),
      variant(
        'iris',
        false,
        swatch('#f5f5f9', '#23243a', '#5551a8'),
        () => tx('鸢尾'),
        () => tx('蓝紫'),
      ),
      variant(
        'pop',
        false,
        swatch('#fffaf0', '#1d1b1a', '#c43a24'),
        () => tx('波普'),
        () => tx('奶白与正红'),
      ),
    ],
  ),
];

/** Where the festive theme is at home; it only shifts the shade of its accent. */
export const PARTY_REGIONS = ['north', 'south'] as const;
/**
 * Follows from the list above, so a region added there is accepted by setPartyRegion too. The
 * region is written to the page only while the theme's id is 'party' and is left empty otherwise.
 */
export type PartyRegion = (typeof PARTY_REGIONS)[number];

/**
 * Counts only while the current theme has no variant.
 */
export interface Appearance {
  /**
   * For the platform, 'auto' and 'glass' mean the system's own light or dark, 'dark' means dark,
   * and the other two mean light. The page itself gets the id unchanged as its mode.
   */
  id: 'light' | 'dark' | 'auto' | 'glass' | 'sepia';
  readonly name: string;
}

const appearance = (id: Appearance['id'], name: () => string): Appearance => ({
  id,
  get name() {
    return name();
  },
});

/** How the standard theme can look. */
export const APPEARANCES: readonly Appearance[] = [
  appearance('auto', () => tx('跟随系统')),
  appearance('light', () => tx('浅色')),
  appearance('dark', () => tx('深色')),
  appearance('sepia', () => tx('纸色')),
  appearance('glass', () => tx('玻璃')),
];
