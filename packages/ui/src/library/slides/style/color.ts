import { attribute, children, type Maybe, numberOf } from '../xml/xml.ts';
import type { Theme } from './theme.ts';

type Rgb = number[];

const PRESETS = new Map([
  ['white', 'FFFFFF'],
  ['red', 'FF0000'],
  ['blue', '0000FF'],
  ['green', '008000'],
  ['yellow', 'FFFF00'],
  ['gray', '808080'],
]);

const within = (value: number, most: number): number => Math.min(most, Math.max(0, value));
const toHex = (channels: Rgb): string => channels.map((one) => Math.round(one).toString(16).padStart(2, '0')).join('');

function channelsOf(hex: unknown): Rgb | undefined {
  if (typeof hex !== 'string' || !/^[\da-f]{6}$/i.test(hex)) return undefined;
  return [0, 2, 4].map((at) => Number.parseInt(hex.slice(at, at + 2), 16));
}

const schemeHex = (name: string, { colors, colorMap }: Theme): string | undefined => colors[colorMap[name] ?? name];

function baseHex(color: Element, theme: Theme): string | undefined {
  const value = attribute(color, 'val') ?? '';
  switch (color.localName) {
    case 'srgbClr':
      return value;
    case 'schemeClr':
      return schemeHex(value, theme);
    case 'sysClr':
      return attribute(color, 'lastClr') ?? (value === 'window' ? 'FFFFFF' : '000000');
    case 'prstClr':
      return PRESETS.get(value) ?? '000000';
    case 'scrgbClr':
      return toHex(['r', 'g', 'b'].map((name) => ((numberOf(color, name) ?? 0) / 100_000) * 255));
    default:
      return undefined;
  }
}

/** Changes the HSL lightness. Hue and saturation stay when each channel keeps its share of the possible chroma. */
function withLightness(channels: Rgb, change: (lightness: number) => number): Rgb {
  const room = (lightness: number) => 1 - Math.abs(2 * lightness - 1);
  const before = (Math.max(...channels) + Math.min(...channels)) / 510;
  const after = within(change(before), 1);
  const scale = room(before) === 0 ? 0 : room(after) / room(before);
  return channels.map((one) => Math.round(255 * after + (one - 255 * before) * scale));
}

/** A colour as red, green and blue from 0 to 255, and its opacity. */
export function resolveColor(holder: Maybe, theme: Theme): { channels: Rgb; opacity: number } | undefined {
  const isColor = ({ localName }: Element) => localName.endsWith('Clr');
  const color = children(holder).find(isColor) ?? (holder && isColor(holder) ? holder : undefined);
  let channels = color && channelsOf(baseHex(color, theme));
  if (!channels) return undefined;
  let opacity = 1;
  for (const modifier of children(color)) {
    const v = (numberOf(modifier, 'val') ?? 0) / 100_000;
    const name = modifier.localName;
    if (name === 'alpha') opacity = within(v, 1);
    else if (name === 'lumMod') channels = withLightness(channels, (lightness) => lightness * v);
    else if (name === 'lumOff') channels = withLightness(channels, (lightness) => lightness + v);
    else if (name === 'tint') channels = channels.map((one) => Math.round(within(one + (255 - one) * (1 - v), 255)));
    else if (name === 'shade') channels = channels.map((one) => Math.round(within(one * v, 255)));
  }
  return { channels, opacity };
}

/** The CSS colour of a colour element, or of the one that an element holds. */
export function pptxColor(holder: Maybe, theme: Theme): string | undefined {
  const color = resolveColor(holder, theme);
  if (!color) return undefined;
  const channels = color.channels.join(',');
  return color.opacity < 1 ? `rgba(${channels},${color.opacity.toFixed(3)})` : `rgb(${channels})`;
}

/** A colour of the scheme, such as "tx1"; `share` of it is mixed with white. */
export function schemeColor(name: string, theme: Theme, share = 1): string {
  const channels = channelsOf(schemeHex(name, theme)) ?? [0x44, 0x72, 0xc4];
  return `rgb(${channels.map((one) => Math.round(one * share + 255 * (1 - share))).join(',')})`;
}

/** The theme for one of its own fills, in which `phClr` stands for the colour that the reference holds. */
export function withPlaceholderColor(theme: Theme, reference: Maybe): Theme {
  const color = resolveColor(reference, theme);
  return color ? { ...theme, colors: { ...theme.colors, phClr: toHex(color.channels) } } : theme;
}
