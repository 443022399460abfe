/**
 * Lets style sheets keep naming fonts that Windows lacks, by declaring those names as aliases of
 * installed ones. The table gives the local names for each family, and installWindowsFontFaces
 * turns them into font-face rules in a single style element. Within a rule the browser takes the
 * first local name it finds, so the preferred font comes first.
 */
interface Installed {
  regular: string[];
  bold?: string[];
}

/** Families that the style sheets name, and what Windows has in their place. */
const FAMILIES: Record<string, Installed> = {
  'PingFang SC': {
    regular: ['Microsoft YaHei UI', 'Microsoft YaHei'],
    bold: ['Microsoft YaHei UI Bold', 'Microsoft YaHei Bold'],
  },
  'PingFang TC': {
    regular: ['Microsoft JhengHei UI', 'Microsoft JhengHei'],
    bold: ['Microsoft JhengHei UI Bold', 'Microsoft JhengHei Bold'],
  },
  'Songti SC': { regular: ['SimSun', 'NSimSun'] },
  'Kaiti SC': { regular: ['KaiTi'] },
  'Hiragino Sans': {
    regular: ['Yu Gothic UI Regular', 'Yu Gothic Regular'],
    bold: ['Yu Gothic UI Bold', 'Yu Gothic Bold'],
  },
  'Apple SD Gothic Neo': { regular: ['Malgun Gothic'], bold: ['Malgun Gothic Bold'] },
  'SF Mono': { regular: ['Cascadia Mono', 'Consolas'], bold: ['Cascadia Mono Bold', 'Consolas Bold'] },
};

/**
 * Marks the style element, so that a second call finds it and adds nothing.
 */
const STYLE_ID = 'jx-win-fonts';

/**
 * The weights are a range: with a bold face, 500 still gets the regular one and 600 the bold one.
 * 'Kaiti SC' has no bold face, so its one rule spans 100 to 1000.
 */
const face = (family: string, names: string[], weights: string): string =>
  `@font-face{font-family:"${family}";font-weight:${weights};src:${names.map((name) => `local("${name}")`).join(',')}}`;

/** Adds the aliases once, before every other style, so that any of them can override one. */
export function installWindowsFontFaces(): void {
  if (document.getElementById(STYLE_ID)) return;
  const style = document.createElement('style');
  style.id = STYLE_ID;
  style.textContent = Object.entries(FAMILIES)
    .flatMap(([family, { regular, bold }]) =>
      bold ? [face(family, regular, '100 549'), face(family, bold, '550 1000')] : [face(family, regular, '100 1000')],
    )
    .join('\n');
  document.head.prepend(style);
}
