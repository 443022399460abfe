/**
 * Reads the interface's colours and font as plain values, for use where its CSS variables do not
 * reach. `themeSnapshot` gives each variable to a hidden element inside the host, lets the browser
 * compute the colours and removes the elements again. `isDark` then judges the card colour, or the
 * background where the card is too transparent, and light is assumed if neither tells.
 */
export interface ThemeSnapshot {
  theme: Record<string, string>;
  mode: string;
  dark: boolean;
}

const NAMED = ['text', 'text2', 'text3', 'bg', 'card', 'canvas', 'fill', 'fill2', 'sep', 'accent', 'good', 'bad'];
const NUMBERED = ['c1', 'c2', 'c3', 'c4', 'c5', 'c6', 'c7', 'c8'];

/** Nothing for a colour that lets too much through to tell. */
function isDark(color = ''): boolean | undefined {
  const [red, green = 0, blue = 0, alpha = 1] = color.match(/[\d.]+/g)?.map(Number) ?? [];
  if (red === undefined || alpha < 0.5) return undefined;
  // The first number of `oklab()` and `oklch()` is the lightness, from 0 to 1.
  if (color.startsWith('ok')) return red < 0.6;
  // Weighted brightness: `rgb(28, 28, 30)` gives about 28.2 of 255, or 0.11, which is dark.
  return (0.299 * red + 0.587 * green + 0.114 * blue) / (color.startsWith('rgb') ? 255 : 1) < 0.5;
}

/** The interface's colours and font as `host` sees them, as plain values. */
export function themeSnapshot(host: HTMLElement): ThemeSnapshot {
  const probe = Object.assign(document.createElement('span'), { hidden: true });
  const swatches = [...NAMED, ...NUMBERED].map((key) => {
    const swatch = probe.appendChild(document.createElement('i'));
    swatch.style.color = `var(--${NUMBERED.includes(key) ? 'gw-' : ''}${key})`;
    return [key, swatch] as const;
  });
  // Styles are computed only for elements in the document, and below `host` they inherit the
  // variables that are set on it or around it.
  host.append(probe);
  const theme = Object.fromEntries(swatches.map(([key, swatch]) => [key, getComputedStyle(swatch).color]));
  theme.font = getComputedStyle(host).fontFamily;
  probe.remove();
  const dark = isDark(theme.card) ?? isDark(theme.bg) ?? false;
  return { theme, mode: document.documentElement.dataset.mode ?? (dark ? 'dark' : 'light'), dark };
}
