/**
 * Derives the colours of a diagram from three page colours: background, text and accent. The
 * background's luminance decides whether the page counts as dark, and that picks how strongly the
 * other colours are faded towards the background. Faded colours come out as opaque hex, while text
 * and background are passed on as they were given.
 */
export type Rgb = [number, number, number];

export interface DiagramTheme {
  key: string;
  dark: boolean;
  /** The renderer's own names for its colours. */
  colours: Record<string, string | boolean>;
}

/** A font of the system: the page's own fonts are not there inside an image. */
export const diagramFont =
  'system-ui, "Segoe UI", "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", "Noto Sans", sans-serif';

function parse(colour: string): Rgb {
  const hex = /^#([\da-f]{3}|[\da-f]{6})$/i.exec(colour.trim())?.[1];
  if (hex) {
    // Three digits are doubled one by one, so `07f` becomes `0077ff`.
    const digits = hex.length === 3 ? hex.replace(/./g, '$&$&') : hex;
    const value = Number.parseInt(digits, 16);
    return [value >> 16, (value >> 8) & 255, value & 255];
  }
  // Any other notation is read by its first three numbers: `rgb(10, 20, 30)` gives 10, 20 and 30.
  // Missing numbers count as 0, and a fourth, such as an alpha, is dropped.
  const [red = 0, green = 0, blue = 0] = (colour.match(/[\d.]+/g) ?? []).map(Number);
  return [red, green, blue];
}

/**
 * Parts must lie between 0 and 255; the padding keeps two digits each, so 7 becomes `07`.
 */
export const toHex = (rgb: Rgb): string =>
  `#${rgb.map((part) => Math.round(part).toString(16).padStart(2, '0')).join('')}`;

/**
 * Relative luminance from 0 to 1. The sRGB curve is undone first, so a middle grey of 128 gives
 * about 0.22 and counts as dark.
 */
function luminance(rgb: Rgb): number {
  const [red, green, blue] = rgb.map((part) => {
    const share = part / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  }) as Rgb;
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

const distinct = ['#34c759', '#ff9f0a', '#af52de', '#ff453a', '#30b0c7', '#ffcc00', '#a2845e', '#8e8e93'];

/** The colours of diagrams on a page with this background, text colour and accent. */
export function diagramTheme(background: string, text: string, accent: string): DiagramTheme {
  const ground = parse(background);
  const dark = luminance(ground) < 0.5;
  // Moves from the background towards `colour` by the given share. On white, `#007aff` at 0.12
  // gives 224.4, 239.04 and 255, hence `#e0efff`.
  const mix = (colour: string, onDark: number, onLight = onDark): string => {
    const share = dark ? onDark : onLight;
    return toHex(
      parse(colour).map((part, at) => (ground[at] as number) + (part - (ground[at] as number)) * share) as Rgb,
    );
  };
  // The first string of a pair holds several names parted by blanks; each name gets the pair's
  // colour when the result is put together.
  const roles: [string, string][] = [
    ['primaryColor mainBkg actorBkg labelBoxBkgColor', mix(accent, 0.26, 0.12)],
    ['primaryBorderColor nodeBorder actorBorder labelBoxBorderColor', mix(accent, 0.7, 0.55)],
    ['secondaryColor activationBkgColor', mix(text, 0.1, 0.06)],
    ['secondaryBorderColor tertiaryBorderColor clusterBorder activationBorderColor', mix(text, 0.3)],
    ['tertiaryColor clusterBkg', mix(text, 0.05, 0.03)],
    ['lineColor actorLineColor', mix(text, 0.55)],
    ['primaryTextColor secondaryTextColor tertiaryTextColor textColor titleColor nodeTextColor actorTextColor', text],
    ['signalColor signalTextColor labelTextColor loopTextColor noteTextColor', text],
    ['background edgeLabelBackground sequenceNumberColor', background],
    ['pieStrokeColor pieOuterStrokeColor', background],
    ['noteBkgColor', mix('#ffcc00', 0.2, 0.22)],
    ['noteBorderColor', mix('#ffcc00', 0.55)],
  ];
  // Slices and branches have to be told apart, which shades of one colour don't allow.
  const series = [accent, ...distinct].flatMap((colour, at): [string, string][] => [
    [`pie${at + 1} cScale${at}`, mix(colour, 0.5, 0.4)],
    [`cScaleInv${at}`, mix(colour, 0.8, 0.7)],
    [`cScaleLabel${at}`, text],
  ]);
  // The key joins the three inputs, which determine everything else here, so equal keys mean equal
  // themes.
  return {
    key: background + text + accent,
    dark,
    colours: {
      darkMode: dark,
      fontFamily: diagramFont,
      fontSize: '14px',
      ...Object.fromEntries(
        [...roles, ...series].flatMap(([names, colour]) => names.split(' ').map((name) => [name, colour])),
      ),
    },
  };
}
