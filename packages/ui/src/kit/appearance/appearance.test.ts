/*
 * Checks the theme, palette, badge and pointer functions of this folder through the marks they
 * leave on the document's root and the strings they return. The preferences and the root are
 * shared by the tests, so theme and appearance are reset before each one. Changes from another
 * window are imitated by writing to `localStorage` and dispatching a storage event.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import {
  applyPalette,
  applyTheme,
  installAppearance,
  lookAt,
  onThemeApplied,
  PALETTES,
  paletteChoice,
  roundedPolygonPath,
  setAppearance,
  setAppearancePlatform,
  setTheme,
  setThemeVariant,
  THEMES,
  themeBadgeShape,
} from './index.ts';

const root = document.documentElement;

beforeEach(() => {
  setTheme('standard');
  setAppearance('auto');
});

describe('theme', () => {
  it('marks the page, and tells the system light, dark or its own choice', () => {
    const setThemeSource = vi.fn();
    setAppearancePlatform({ setThemeSource });
    const looks = (['light', 'dark', 'auto', 'glass', 'sepia'] as const).map((id) => {
      setAppearance(id);
      return [root.dataset.mode, setThemeSource.mock.lastCall?.[0]];
    });
    // Each pair is the page's mode and what the system is told. They can differ: `glass` is a mode
    // of its own but leaves light or dark to the system, while `sepia` asks for light.
    expect(looks).toEqual([
      ['light', 'light'],
      ['dark', 'dark'],
      ['auto', 'system'],
      ['glass', 'system'],
      ['sepia', 'light'],
    ]);

    setTheme('party');
    setThemeVariant('jp');
    expect({ ...root.dataset }).toMatchObject({ ui: 'party', mode: 'dark', variant: 'jp', region: 'north' });
    expect(setThemeSource).toHaveBeenLastCalledWith('dark');
  });

  it('falls back from ids that are gone', () => {
    // Stored values are JSON, hence the quotes inside the string.
    localStorage.setItem('kq:theme', '"gone"');
    // Browsers send this event only to other windows, so a write in the same window has to be
    // announced by hand.
    window.dispatchEvent(new StorageEvent('storage', { key: 'kq:theme' }));
    applyTheme();
    expect(root.dataset.ui).toBe('standard');
  });

  it('follows another window', () => {
    installAppearance();
    const applied = vi.fn();
    // Subscribed after `installAppearance`, whose own first application must not count towards the
    // single call expected below.
    onThemeApplied(applied);
    localStorage.setItem('kq:appearance', '"dark"');
    window.dispatchEvent(new StorageEvent('storage', { key: 'kq:appearance' }));
    expect(root.dataset.mode).toBe('dark');
    expect(applied).toHaveBeenCalledOnce();
  });

  it('keeps every look readable', () => {
    // Relative luminance as WCAG defines it, from 0 for black to 1 for white. Expects `#rrggbb`,
    // whose channels begin at 1, 3 and 5.
    const light = (hex: string) => {
      const [r, g, b] = [1, 3, 5].map((at) => {
        const part = Number.parseInt(hex.slice(at, at + 2), 16) / 255;
        return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
      }) as [number, number, number];
      return 0.2126 * r + 0.7152 * g + 0.0722 * b;
    };
    // The contrast ratio, from 1 for equal colours to 21 for black on white. Sorting makes the
    // order of the arguments irrelevant.
    const contrast = (a: string, b: string) => {
      const [low, high] = [light(a), light(b)].sort((x, y) => x - y) as [number, number];
      return (high + 0.05) / (low + 0.05);
    };
    for (const { id, variants } of THEMES) {
      for (const { id: variant, dark, swatch } of variants) {
        const name = `${id} ${variant}`;
        expect(contrast(swatch.ink, swatch.ground), name).toBeGreaterThan(10);
        expect(contrast(swatch.accent, swatch.ground), name).toBeGreaterThan(4.5);
        // Ties the `dark` flag to the ground's actual luminance, so that a variant can't be
        // declared dark over a light ground.
        expect(light(swatch.ground) < 0.2, name).toBe(dark);
      }
    }
  });
});

describe('palette', () => {
  it('replaces the card colours, or gives them back to the style sheet', () => {
    const heard = vi.fn();
    window.addEventListener('kq-palette', heard);
    applyPalette('mist');
    expect(root.style.getPropertyValue('--c-blue')).toBe(PALETTES[1]?.colors?.blue);
    expect(root.style.getPropertyValue('--hl-mix')).toBe('38%');
    // An unknown id falls back to the first palette, which must clear the inline values that
    // `mist` left and still announce the change.
    applyPalette('gone');
    expect(root.style.getPropertyValue('--c-blue')).toBe('');
    expect(root.style.getPropertyValue('--hl-mix')).toBe('');
    expect(paletteChoice.get()).toBe(PALETTES[0]?.id);
    expect(heard).toHaveBeenCalledTimes(2);
  });
});

describe('shapes', () => {
  it('gives themes their badges', () => {
    // Keys are a theme and a variant. The `x` cases cover an unknown variant, which gets the
    // theme's usual shape, and an unknown theme, which gets `badge`.
    const cases = { 'party kr': 'taegeuk', 'party x': 'star', 'art iris': 'crown', 'y2k x': 'star', 'x x': 'badge' };
    for (const [name, shape] of Object.entries(cases)) {
      expect(themeBadgeShape(...(name.split(' ') as [string, string])), name).toBe(shape);
    }
  });

  it('rounds corners, with smaller arcs where an edge is too short for two', () => {
    const square = (side: number) =>
      [
        [0, 0],
        [side, 0],
        [side, side],
        [0, side],
      ] as const;
    expect(roundedPolygonPath(square(10), () => 2)).toBe(
      'M0 2A2 2 0 0 1 2 0L8 0A2 2 0 0 1 10 2L10 8A2 2 0 0 1 8 10L2 10A2 2 0 0 1 0 8Z',
    );
    // Edges of 2 leave 1 for each corner, so the radius of 5 shrinks to 1 and the arcs meet in the
    // middle of the edge.
    expect(roundedPolygonPath(square(2), () => 5)).toMatch(/^M0 1A1 1 0 0 1 1 0L1 0A/);
  });

  it('turns a narrow element as if it were 24 pixels deep', () => {
    const element = document.createElement('i');
    // Gives the element a fixed box with its centre at (5, 5), since it is never attached and has
    // no layout.
    element.getBoundingClientRect = () => ({ left: 0, top: 0, width: 10, height: 10 }) as DOMRect;
    // The pointer is 7 pixels right of the centre. With a depth of 24 the distance is √(7² + 24²)
    // = 25, and 7 / 25 = 0.28.
    lookAt(element, 5 + 7, 5);
    expect(element.style.getPropertyValue('--lx')).toBe('0.280');
  });
});
