/*
 * Reads the diagram theme from the page's CSS variables and tells one listener when it changes.
 * The theme is cached together with a fingerprint of the variables it was read from. Once
 * following has begun, a change of the system's colour scheme or of certain root attributes
 * schedules a check in the next frame, which reads the theme again if the fingerprint differs and
 * calls the listener only if the theme's key does.
 */
import { type DiagramTheme, diagramTheme, type Rgb, toHex } from './colours.ts';

const variables = ['--win', '--text', '--accent'] as const;

export const lightTheme = (): DiagramTheme => diagramTheme('#ffffff', '#1d1d1f', '#007aff');

/** The diagram theme that suits the page as it looks now. */
export function readDiagramColours(): DiagramTheme {
  if (typeof document === 'undefined' || !document.body) return lightTheme();
  const probe = document.createElement('span');
  try {
    const canvas = document.createElement('canvas');
    canvas.width = canvas.height = 1;
    const context = canvas.getContext('2d', { willReadFrequently: true }) as CanvasRenderingContext2D;
    probe.hidden = true;
    document.body.append(probe);
    const dark = matchMedia('(prefers-color-scheme: dark)').matches;
    // Lets the browser resolve the variable and paints the result on a single pixel, so whatever
    // CSS notation the page uses comes back as plain RGB.
    const read = (variable: string, ifDark: string, ifLight: string, ground?: string): string => {
      const fallback = dark ? ifDark : ifLight;
      probe.style.color = '';
      probe.style.color = `var(${variable}, ${fallback})`;
      // Layers are painted in order, so a translucent colour blends with what lies below it. With
      // a `ground` that is the page's background and the fallback is skipped; half transparent
      // black on white thus reads as a middle grey.
      for (const colour of [ground ?? fallback, fallback, getComputedStyle(probe).color]) {
        if (colour === fallback && ground) continue;
        context.fillStyle = colour;
        context.fillRect(0, 0, 1, 1);
      }
      return toHex([...context.getImageData(0, 0, 1, 1).data.slice(0, 3)] as Rgb);
    };
    const background = read('--win', '#1e1e1e', '#ffffff');
    const text = read('--text', '#f5f5f7', '#1d1d1f', background);
    return diagramTheme(background, text, read('--accent', '#0a84ff', '#007aff', background));
  } catch {
    return lightTheme();
  } finally {
    // Runs after success and failure alike, so no probe stays behind in the page.
    probe.remove();
  }
}

/** Root classes that come and go without changing a colour. */
const colourless = /^(?:vibe-typing|wc-full|hl-flat|lg-lite|lg-low|lg-lens|wco|wco-env)$/;

/**
 * A class change counts only if the names left after dropping the colourless ones differ. They are
 * sorted, so mere reordering doesn't count; adding `vibe-typing` doesn't either.
 */
function mayChangeColours({ attributeName, oldValue, target }: MutationRecord): boolean {
  if (attributeName !== 'class') return true;
  const coloured = (names: Iterable<string>): string =>
    [...names]
      .filter((name) => name && !colourless.test(name))
      .sort()
      .join(' ');
  return coloured((oldValue ?? '').split(/\s+/)) !== coloured((target as Element).classList);
}

const fingerprint = (): string => {
  const style = getComputedStyle(document.documentElement);
  return variables.map((name) => style.getPropertyValue(name)).join();
};

/**
 * `cached` and `seen` belong together: `seen` is the fingerprint taken just before `cached` was
 * read.
 */
let cached: DiagramTheme | undefined;
let seen = '';
let onChange: ((theme: DiagramTheme) => void) | undefined;

function check(): void {
  if (cached && fingerprint() === seen) return;
  const before = cached?.key;
  // The cache has to be emptied first, or `currentDiagramTheme` would hand back the old theme.
  cached = undefined;
  const theme = currentDiagramTheme();
  if (theme.key !== before) onChange?.(theme);
}

function watch(): void {
  // Several changes before the next frame lead to one check.
  let scheduled = false;
  const schedule = (): void => {
    if (scheduled) return;
    scheduled = true;
    requestAnimationFrame(() => {
      scheduled = false;
      check();
    });
  };
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', schedule);
  new MutationObserver((records) => records.some(mayChangeColours) && schedule()).observe(document.documentElement, {
    attributes: true,
    attributeOldValue: true,
    attributeFilter: ['class', 'data-ui', 'data-mode', 'data-variant', 'data-region', 'data-theme'],
  });
}

/** Calls back with every new theme of the page; the first call starts to follow the page. */
export function followDiagramTheme(changed: (theme: DiagramTheme) => void): void {
  // A listener that is already set means the page is being watched, so later calls only replace
  // the listener and add no second observer.
  if (!onChange && typeof MutationObserver !== 'undefined' && typeof matchMedia !== 'undefined') watch();
  onChange = changed;
}

export function currentDiagramTheme(): DiagramTheme {
  if (!cached) {
    seen = fingerprint();
    cached = readDiagramColours();
  }
  return cached;
}
