/** Writing whose glyphs are too many for one font file, and come in subsets. */
const IN_SUBSETS =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303f\uff00-\uffef]/gu;

/** The range of a font file that holds some of them. */
const SUBSET_RANGE = /U\+([3-9A-D][0-9A-F]{3}|[12][0-9A-F]{4})/i;

const FONT_VARIABLES = ['--font', '--font-title', '--card-font', '--card-title-font'];
const PAUSE = 200;

type Texts = Map<Element, string>;

const requested = new Map<string, Set<string>>();
const resolved = new Map<string, string | null>();

const unquoted = (family: string): string => family.trim().replace(/^(['"])(.*)\1$/, '$2');

const inSubsets = (): Set<string> =>
  new Set(
    [...document.fonts]
      .filter(({ unicodeRange }) => SUBSET_RANGE.test(unicodeRange))
      .map(({ family }) => unquoted(family)),
  );

/** The first family of a font list that comes in subsets. */
function loadedFamily(list: string, loadable: Set<string>): string | null {
  const known = resolved.get(list);
  if (known !== undefined) return known;
  const family =
    list
      .split(',')
      .map(unquoted)
      .find((name) => loadable.has(name)) ?? null;
  resolved.set(list, family);
  return family;
}

/** Loads the glyphs that these elements' texts need, each one once for its family, weight and style. */
export function loadFallbackGlyphs(texts: Texts): void {
  const loadable = inSubsets();
  if (loadable.size === 0) return;
  const groups = new Map<string, { font: string; fresh: Set<string> }>();
  for (const [element, text] of texts) {
    const glyphs = text.match(IN_SUBSETS);
    if (!glyphs || !element.isConnected) continue;
    const { fontFamily, fontWeight, fontStyle } = getComputedStyle(element);
    const family = loadedFamily(fontFamily, loadable);
    if (family === null) continue;
    const font = `${fontStyle === 'normal' ? '' : `${fontStyle} `}${fontWeight} 16px "${family}"`;
    const asked = requested.get(font) ?? new Set();
    requested.set(font, asked);
    const group = groups.get(font) ?? { font, fresh: new Set<string>() };
    groups.set(font, group);
    for (const glyph of glyphs) {
      if (asked.has(glyph)) continue;
      asked.add(glyph);
      group.fresh.add(glyph);
    }
  }
  for (const { font, fresh } of groups.values()) {
    if (fresh.size > 0) document.fonts.load(font, [...fresh].join('')).catch(() => {});
  }
}

let installed = false;

/** Loads font subsets for whatever text appears on the page. */
export function installFontLoader(): void {
  if (installed || !document.fonts) return;
  installed = true;
  let texts: Texts = new Map();
  let scheduled = false;
  /** What is too far from the view to be laid out. Asking for its style would take long, and it may never be seen. */
  const farAway = new WeakSet<Element>();
  const isFarAway = (element: Element | null): boolean =>
    element !== null && (farAway.has(element) || isFarAway(element.parentElement));

  const collectText = (node: Node) => {
    const { parentElement, textContent } = node;
    if (!parentElement || !textContent || textContent.search(IN_SUBSETS) < 0) return;
    texts.set(parentElement, (texts.get(parentElement) ?? '') + textContent);
  };
  const collect = (node: Node) => {
    if (node.nodeType === Node.TEXT_NODE) return collectText(node);
    if (node.nodeType !== Node.ELEMENT_NODE) return;
    const walker = document.createTreeWalker(node, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) collectText(walker.currentNode);
  };
  const schedule = () => {
    if (texts.size === 0 || scheduled) return;
    scheduled = true;
    setTimeout(() => {
      scheduled = false;
      const collected = texts;
      texts = new Map();
      // After two frames it is known what is far away.
      const load = () => loadFallbackGlyphs(new Map([...collected].filter(([element]) => !isFarAway(element))));
      requestAnimationFrame(() => requestAnimationFrame(load));
    }, PAUSE);
  };

  new MutationObserver((records) => {
    for (const { type, target, addedNodes } of records) {
      if (type === 'characterData') collectText(target);
      else addedNodes.forEach(collect);
    }
    schedule();
  }).observe(document.body, { childList: true, subtree: true, characterData: true });

  document.addEventListener(
    'contentvisibilityautostatechange',
    (event) => {
      const { target, skipped } = event as ContentVisibilityAutoStateChangeEvent;
      if (skipped) farAway.add(target as Element);
      else if (farAway.delete(target as Element)) {
        collect(target as Element);
        schedule();
      }
    },
    true,
  );

  const fonts = () => {
    const style = getComputedStyle(document.documentElement);
    return FONT_VARIABLES.map((name) => style.getPropertyValue(name)).join('\n');
  };
  let before = fonts();
  new MutationObserver(() => {
    const now = fonts();
    if (now === before) return;
    before = now;
    resolved.clear();
    collect(document.body);
    schedule();
  }).observe(document.documentElement, { attributeFilter: ['style', 'data-ui', 'data-variant', 'data-region'] });

  collect(document.body);
  schedule();
}
