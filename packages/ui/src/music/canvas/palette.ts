import { cssColor, parseCssColor, readable } from './css-color.ts';

/** How many colours tracks can have; `colorSlot` counts through them. */
export const TRACK_SLOTS = 9;

export interface SlotColors {
  /** For outlines, notes and waveforms. */
  edge: string;
  fill: string;
  /** For a name on the fill. */
  text: string;
}

/** The page's colours, as canvases need them. */
export interface CanvasPalette {
  /** Rises with every reading that changed something. */
  gen: number;
  bg: string;
  rulerBg: string;
  rowAlt: string;
  rowLine: string;
  selection: string;
  gridBar: string;
  gridBeat: string;
  gridDiv: string;
  text: string;
  dim: string;
  accent: string;
  danger: string;
  /** The black keys' rows of the piano roll, and its keys. */
  rowBlack: string;
  keyWhite: string;
  keyBlack: string;
  font: string;
  slots: SlotColors[];
}

const COLORS = [
  'bg',
  'rulerBg',
  'rowAlt',
  'rowLine',
  'selection',
  'gridBar',
  'gridBeat',
  'gridDiv',
  'text',
  'dim',
  'accent',
  'danger',
  'rowBlack',
  'keyWhite',
  'keyBlack',
] as const;

const className = (name: string) => `mu-pb-${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`;

/** The classes of the hidden elements that the style sheets colour. Whoever makes a palette source renders them into its root. */
export const PALETTE_PROBES: readonly string[] = [
  ...COLORS.map(className),
  ...Array.from({ length: TRACK_SLOTS }, (_, slot) => `mu-pb-slot mu-slot-${slot}`),
];

export interface PaletteSource {
  get(): CanvasPalette;
  /** Reads again now; tells whether anything changed. */
  refresh(): boolean;
  subscribe(listener: () => void): () => void;
  dispose(): void;
}

/** The background of an element, in a form that has red, green and blue, whatever space the theme mixes in. */
export function probeColor(probe: Element | null, fallback: string): string {
  if (!probe) return fallback;
  const color = getComputedStyle(probe).backgroundColor;
  return color ? cssColor(parseCssColor(color)) : fallback;
}

function readPalette(root: HTMLElement, gen: number): CanvasPalette {
  const color = (name: string, fallback = '#888') => probeColor(root.querySelector(`.${className(name)}`), fallback);
  const colors = Object.fromEntries(COLORS.map((name) => [name, color(name)])) as Record<
    (typeof COLORS)[number],
    string
  >;
  const slots = Array.from({ length: TRACK_SLOTS }, (_, slot) => {
    const raw = probeColor(root.querySelector(`.mu-slot-${slot}`), '#7a8');
    const [red, green, blue] = parseCssColor(raw);
    const edge = readable(raw, colors.bg, colors.text, 2.4);
    return { edge, fill: cssColor([red, green, blue, 0.26]), text: readable(raw, colors.bg, colors.text, 4.5) };
  });
  return { gen, ...colors, font: getComputedStyle(root).fontFamily, slots };
}

const keyOf = ({ gen: _, ...colors }: CanvasPalette) => JSON.stringify(colors);

const LOOK = ['data-ui', 'data-mode', 'data-variant', 'data-region', 'class', 'style'];
const SETTLE_MS = 400;

/** The colours that were read last, and the theme that they belong to. */
let known: { look: string; palette: CanvasPalette } | undefined;
const currentLook = () => LOOK.map((name) => document.documentElement.getAttribute(name)).join('\n');

/** Reads the colours before a canvas needs them: to ask a view that was just made for its colours holds up its first frame. */
export function readColors(root: HTMLElement): CanvasPalette {
  known = { look: currentLook(), palette: readPalette(root, 1) };
  return known.palette;
}

function followTheme(root: HTMLElement): PaletteSource {
  const listeners = new Set<() => void>();
  const ends = new AbortController();
  let palette = known?.look === currentLook() ? known.palette : readColors(root);
  let key = keyOf(palette);
  let frame = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const refresh = () => {
    const next = readPalette(root, palette.gen + 1);
    const nextKey = keyOf(next);
    if (nextKey === key) return false;
    palette = next;
    key = nextKey;
    known = { look: currentLook(), palette };
    for (const listener of [...listeners]) listener();
    return true;
  };
  const schedule = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      refresh();
    });
    // A style transition changes colours for a while after its cause.
    clearTimeout(timer);
    timer = setTimeout(refresh, SETTLE_MS);
  };

  const observer = new MutationObserver(schedule);
  observer.observe(document.documentElement, { attributes: true, attributeFilter: LOOK });
  const { signal } = ends;
  window.addEventListener('kq-palette', schedule, { signal });
  // A media query holds up the first frame, too; and what was known may have changed unseen.
  setTimeout(() => {
    if (signal.aborted) return;
    matchMedia('(prefers-color-scheme: dark)').addEventListener('change', schedule, { signal });
    refresh();
  }, SETTLE_MS);

  return {
    get: () => palette,
    refresh,
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    dispose() {
      ends.abort();
      observer.disconnect();
      cancelAnimationFrame(frame);
      clearTimeout(timer);
      listeners.clear();
    },
  };
}

const shared = new WeakMap<HTMLElement, { source: PaletteSource; users: number }>();

/**
 * Follows the theme, so that canvases always have the page's colours. `root` holds the probes; all canvases around the
 * same ones share their reading.
 */
export function createPaletteSource(root: HTMLElement): PaletteSource {
  const entry = shared.get(root) ?? { source: followTheme(root), users: 0 };
  shared.set(root, entry);
  entry.users++;
  const { source } = entry;
  const ends = new Set<() => void>();
  let isOpen = true;
  return {
    ...source,
    subscribe(listener) {
      const end = source.subscribe(() => listener());
      ends.add(end);
      return () => {
        end();
        ends.delete(end);
      };
    },
    dispose() {
      if (!isOpen) return;
      isOpen = false;
      for (const end of ends) end();
      entry.users--;
      if (entry.users > 0) return;
      shared.delete(root);
      source.dispose();
    },
  };
}
