/*
 * Supplies the choices and defaults of the desktop settings and turns stored data of any shape
 * into a complete settings object.
 */
import type { DesktopSettings } from '@lumivane/core/channels';
import { recordOf } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';

export const SCREEN_SIZES = [
  { width: 1280, height: 800 },
  { width: 1440, height: 900 },
  { width: 1920, height: 1080 },
  { width: 2560, height: 1440 },
] as const;

const LONGEST_NAME = 64;
const USUAL_NAMES = ['Lumivane 工作屏', 'Lumivane Work Screen'] as const;

/** What the system calls the screen. The usual name is stored in the language of its day. */
export const workScreenName = (name: string): string =>
  USUAL_NAMES.some((usual) => usual === name) ? mt(...USUAL_NAMES) : name;

/**
 * A function, so tx looks up the name at each call and every caller gets an object of its own.
 */
export const DESKTOP_DEFAULTS = (): DesktopSettings => ({
  enabled: true,
  cursor: true,
  screen: { name: tx('Lumivane 工作屏'), width: 1920, height: 1080, hidpi: false },
  botWorkScreen: true,
});

/** Whole and valid settings out of whatever is stored. */
export function normalizeDesktopSettings(stored: unknown): DesktopSettings {
  const given = recordOf(stored);
  const screen = recordOf(given.screen);
  const usual = DESKTOP_DEFAULTS();
  const flag = (value: unknown, otherwise: boolean) => (typeof value === 'boolean' ? value : otherwise);
  // Width and height are taken as a pair: 1280 by 1080 is not listed, so both fall back, to 1920
  // by 1080.
  const { width, height } =
    SCREEN_SIZES.find((size) => size.width === screen.width && size.height === screen.height) ?? usual.screen;
  // Spreading cuts by code points, so an emoji at the limit isn't split into half a surrogate
  // pair. A blank name ends up empty and gives way to the default below.
  const name = typeof screen.name === 'string' ? [...screen.name.trim()].slice(0, LONGEST_NAME).join('') : '';
  return {
    enabled: flag(given.enabled, usual.enabled),
    cursor: flag(given.cursor, usual.cursor),
    screen: { name: name || usual.screen.name, width, height, hidpi: flag(screen.hidpi, usual.screen.hidpi) },
    botWorkScreen: flag(given.botWorkScreen, usual.botWorkScreen),
  };
}
