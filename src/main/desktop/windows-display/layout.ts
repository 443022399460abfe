// How Windows' displays lie, and which of them is the Virtual Display Driver's.

import type { AdDisplay } from '@lumivane/ai/desktop';
import type { Rect } from '@lumivane/core/channels';
import { isRecord, recordsIn } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import { numberOf, parseOutput, textOf } from './output.ts';

/**
 * Bits of a source's flags: 9 holds both, 5 only the first of them.
 */
const DD_ATTACHED = 0x1;
const DD_MIRRORING = 0x8;

export interface WinMonitor {
  name: string;
  /** Its description. */
  string: string;
  id: string;
  flags: number;
}

/** An output of a graphics card, such as `\\.\DISPLAY5`. */
export interface WinSource extends WinMonitor {
  monitors: WinMonitor[];
}

/** A monitor that is part of the desktop. */
export interface WinScreen {
  /** Of its source. */
  name: string;
  bounds: Rect;
  primary: boolean;
}

export interface WinDisplays {
  /** The bounds are in physical pixels. */
  dpi: boolean;
  sources: WinSource[];
  screens: WinScreen[];
}

/**
 * `detached` means that the driver has a monitor which is not part of the desktop, `mirrored` that
 * it is attached but no usable screen lies apart from the others.
 */
export type VddPick = { screen: WinScreen } | { problem: 'none' | 'detached' | 'mirrored' };

const readMonitor = ({ name, string, id, flags }: Record<string, unknown>): WinMonitor => ({
  name: textOf(name),
  string: textOf(string),
  id: textOf(id),
  flags: numberOf(flags),
});

/**
 * Throws when the output as a whole is no record, while single bad fields become empty text, 0 or
 * false. A screen without a width thus gets 0 and is never picked.
 */
export function parseDisplays(output: string): WinDisplays {
  const layout = parseOutput(output);
  if (!isRecord(layout)) throw new Error(mt('屏幕排列的输出读不懂', 'Could not read the display layout output'));
  return {
    dpi: layout.dpi === true,
    sources: recordsIn(layout.sources).map((source) => ({
      ...readMonitor(source),
      monitors: recordsIn(source.monitors).map(readMonitor),
    })),
    screens: recordsIn(layout.screens).map(({ name, x, y, width, height, primary }) => ({
      name: textOf(name),
      bounds: { x: numberOf(x), y: numberOf(y), width: numberOf(width), height: numberOf(height) },
      primary: primary === true,
    })),
  };
}

/**
 * Names are compared without the device prefix and without regard to case, so "display5" equals
 * "\\.\DISPLAY5".
 */
const deviceName = (name: string) =>
  name
    .trim()
    .toUpperCase()
    .replace(/^\\\\\.\\/, '');
const isSameDevice = (one: string, other: string) => deviceName(one) === deviceName(other);
/**
 * A name without a number at its end gets 1e9 and so sorts behind the numbered ones.
 */
const deviceNumber = (name: string) => Number(/\d+$/.exec(name.trim())?.[0] ?? 1e9);

/**
 * One sign is enough, so a source with an unfamiliar card name still counts through its monitor's
 * id.
 */
export function isVddSource({ string, id, monitors }: WinSource): boolean {
  const holds = (text: string, part: string) => text.toLowerCase().includes(part);
  return (
    holds(string, 'virtual display driver') ||
    holds(string, 'iddsampledriver') ||
    holds(id, 'mttvdd') ||
    monitors.some((monitor) => holds(monitor.id, 'mtt1337'))
  );
}

/**
 * The comparisons are strict, so screens that only touch do not overlap: one at x 1920 lies beside
 * one that covers 0 to 1919.
 */
const overlap = (a: Rect, b: Rect): boolean =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;

/** The driver's display, preferably one that nobody works at. */
export function pickVddScreen({ sources, screens }: WinDisplays): VddPick {
  const own = sources.filter((source) => isVddSource(source) && !(source.flags & DD_MIRRORING));
  const attached = own.filter(({ flags }) => flags & DD_ATTACHED);
  // Mirroring sources were dropped before this, so a driver that has nothing else gives `none`.
  if (attached.length === 0) return { problem: own.some(({ monitors }) => monitors.length > 0) ? 'detached' : 'none' };
  // The driver's own screens are left out here, so two of them at one place do not rule each other
  // out.
  const others = screens.filter(({ name }) => !own.some((source) => isSameDevice(source.name, name)));
  // A primary screen is sorted last rather than excluded, so it is still taken when it is the only
  // one. Among the rest the lowest number wins, which keeps the choice the same from call to call.
  const [screen] = attached
    .flatMap((source) => screens.filter(({ name }) => isSameDevice(source.name, name)))
    .filter(({ bounds }) => bounds.width > 0 && bounds.height > 0)
    .filter(({ bounds }) => !others.some((other) => overlap(bounds, other.bounds)))
    .sort((a, b) => Number(a.primary) - Number(b.primary) || deviceNumber(a.name) - deviceNumber(b.name));
  return screen ? { screen } : { problem: 'mirrored' };
}

const SIDES = ['x', 'y', 'width', 'height'] as const;

/**
 * The factor applies to the first rectangle only, and each side must be within the tolerance by
 * itself.
 */
const isNear = (a: Rect, b: Rect, tolerance: number, factor = 1): boolean =>
  SIDES.every((side) => Math.abs(a[side] * factor - b[side]) <= tolerance);

/** The same display in the list of the program that operates others, which may count in scaled pixels. */
export function matchDisplay({ name, bounds }: WinScreen, displays: AdDisplay[]): AdDisplay | undefined {
  // A matching name settles it whatever the bounds say, as they may be scaled.
  const named = displays.find(({ id }) => isSameDevice(String(id), name));
  if (named) return named;
  const there = displays.filter((display) => isNear(display.bounds, bounds, 1));
  // Several displays at the very same place end the search, since guessing could operate the wrong
  // one.
  if (there.length > 0) return there.length === 1 ? there[0] : undefined;
  const primary = displays.find((display) => display.is_primary)?.scale;
  // Each display's own scale and the main one's are tried, as factor and as divisor, because the
  // list may count either way. At 1.5, x 2560 matches 3840. The tolerance is 2 here, as scaling
  // adds to the rounding, and a scale of 1 would only repeat the test above.
  const scaled = displays.filter((display) =>
    [display.scale, primary].some(
      (scale) =>
        typeof scale === 'number' &&
        scale > 0 &&
        scale !== 1 &&
        (isNear(display.bounds, bounds, 2, scale) || isNear(display.bounds, bounds, 2, 1 / scale)),
    ),
  );
  // More than one candidate counts as no match, as above.
  return scaled.length === 1 ? scaled[0] : undefined;
}
