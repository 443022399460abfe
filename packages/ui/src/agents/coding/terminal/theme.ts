/*
 * Builds the colours of an xterm terminal from the look the page has at the moment of the call. A
 * probe element tells which look is on, that picks one column of the table, and the remaining
 * colours are resolved through the same kind of probe. The result is a snapshot, so a later change
 * of look needs a new call.
 */
import type { ITheme } from '@xterm/xterm';

/** Dark, then light. */
const COLORS = {
  selectionBackground: ['rgba(10, 132, 255, 0.35)', 'rgba(0, 122, 255, 0.22)'],
  black: ['#3a3a3c', '#1d1d1f'],
  red: ['#ff6961', '#c4291c'],
  green: ['#4cd964', '#1f8a3b'],
  yellow: ['#ffd60a', '#946c00'],
  blue: ['#64a8ff', '#0a5fd6'],
  magenta: ['#d38cff', '#a33ab8'],
  cyan: ['#5ad8e6', '#0f7c8c'],
  white: ['#d1d1d6', '#8e8e93'],
  brightBlack: ['#8e8e93', '#6e6e73'],
  brightRed: ['#ff8a80', '#e0382b'],
  brightGreen: ['#7ee787', '#28a745'],
  brightYellow: ['#ffe066', '#b58500'],
  brightBlue: ['#8cc4ff', '#2f7bf5'],
  brightMagenta: ['#e3a8ff', '#bf4fd6'],
  brightCyan: ['#8be9fd', '#1597a8'],
  brightWhite: ['#ffffff', '#3a3a3c'],
} satisfies { [name in keyof ITheme]: [string, string] };

/** The variables hold both looks in one value, which only an element resolves. */
function resolved(color: string): string {
  const probe = document.body.appendChild(document.createElement('span'));
  probe.style.color = color;
  const value = getComputedStyle(probe).color;
  // The colour must be read before this, as a detached element has no computed style.
  probe.remove();
  return value;
}

export function terminalTheme(): ITheme {
  // In a light look the probe gives rgb(255, 255, 255), so `look` is 1, the second of each pair.
  const look = resolved('light-dark(#fff, #000)') === 'rgb(0, 0, 0)' ? 0 : 1;
  const background = resolved('var(--win, light-dark(#ffffff, #1e1e1e))');
  return {
    ...Object.fromEntries(Object.entries(COLORS).map(([name, looks]) => [name, looks[look]])),
    background,
    foreground: resolved('var(--text, light-dark(#1d1d1f, #f5f5f7))'),
    cursor: resolved('var(--accent, light-dark(#007aff, #0a84ff))'),
    cursorAccent: background,
  };
}
