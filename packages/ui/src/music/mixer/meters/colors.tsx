/*
 * Lets the style sheet decide the colours and font of canvases, which cannot take them from
 * classes, by reading them off hidden elements and adjusting them for contrast.
 */
import { contrast, probeColor, readable } from '../../canvas/index.ts';

/**
 * Each name is a key of the result and the end of a probe's class.
 */
const NAMES = ['win', 'bg', 'ok', 'hot', 'over', 'hold', 'tick', 'text'] as const;

export type MeterColors = Record<(typeof NAMES)[number], string> & { font: string };

/** The hidden elements that the style sheet colours. */
export const MeterProbes = () => (
  <div className="mu-probes" aria-hidden>
    {NAMES.map((name) => (
      <i key={name} className={`mu-mx-pb-${name}`} />
    ))}
  </div>
);

/** Colours and font of the meters, as the page has them now. */
export function meterColors(root: HTMLElement): MeterColors {
  // Finds the probes only if `MeterProbes` is rendered somewhere below this root.
  const probe = (name: string) => root.querySelector(`.mu-mx-pb-${name}`);
  const colors = Object.fromEntries(NAMES.map((name) => [name, probeColor(probe(name), '#888')])) as Omit<
    MeterColors,
    'font'
  >;
  // Takes the first of the style's own colour, black and white that reaches 4.5 against `win`.
  const text = [colors.text, '#000', '#fff'].find((color) => contrast(color, colors.win) >= 4.5) ?? colors.text;
  const stand = (color: string) => readable(color, colors.bg, text, 3);
  const textProbe = probe('text');
  const { fontWeight = '', fontSize = '', fontFamily = '' } = textProbe ? getComputedStyle(textProbe) : {};
  return {
    ...colors,
    text,
    ok: stand(colors.ok),
    hot: stand(colors.hot),
    over: stand(colors.over),
    hold: stand(colors.hold),
    font: [fontWeight, fontSize, fontFamily].filter(Boolean).join(' ') || '9px sans-serif',
  };
}
