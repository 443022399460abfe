/*
 * Draws the cover styles as strings of SVG shapes. Later shapes cover earlier ones, so each
 * drawing goes from the sky to the foreground. Chance comes only from the `random` passed in, and
 * adding or reordering its calls changes the pictures that existing seeds give. The `#glow` fill
 * has to be defined by the SVG around the drawing.
 */
import { type CoverPalette, COVER_H as H, COVER_W as W } from './frame.ts';
import type { Random } from './seeded.ts';

/** Draws one style of cover over the sky. */
export type Drawing = (palette: CoverPalette, random: Random) => string;

/**
 * Rounds to one decimal to keep the markup short: 12.34 becomes 12.3.
 */
const n = (value: number): string => String(Math.round(value * 10) / 10);

const disc = (x: number, y: number, r: number, fill: string, more = ''): string =>
  `<circle cx="${n(x)}" cy="${n(y)}" r="${n(r)}" fill="${fill}"${more}/>`;

const sunAt = (x: number, y: number, r: number, { sun }: CoverPalette): string =>
  disc(x, y, r * 3.4, 'url(#glow)', ' opacity="0.7"') + disc(x, y, r, sun, ' opacity="0.92"');

/** A smooth line across the cover through points at even distances, closed along the lower edge. */
function ground(heights: readonly number[], fill: string, more = ''): string {
  // Needs at least two heights, or this divides by zero.
  const step = W / (heights.length - 1);
  let path = `M0 ${n(heights[0] as number)}`;
  for (let at = 1; at < heights.length; at++) {
    const [from, to] = [heights[at - 1] as number, heights[at] as number];
    // Both control points lie halfway across, one at each end's height, so the curve is level at
    // every point and the pieces join without a kink.
    const middle = (at - 0.5) * step;
    path += `C${n(middle)} ${n(from)} ${n(middle)} ${n(to)} ${n(at * step)} ${n(to)}`;
  }
  return `<path d="${path}V${H}H0Z" fill="${fill}"${more}/>`;
}

/**
 * Odd points swing fully, even ones by 0.6 of it: level 150 and swing 34 give 116 to 184 and 129.6
 * to 170.4. Smaller values are higher up.
 */
const heights = (random: Random, count: number, level: number, swing: number): number[] =>
  Array.from({ length: count }, (_, at) => level + random(-swing, swing) * (at % 2 ? 1 : 0.6));

const hills: Drawing = (palette, random) => {
  // Nearer layers lie lower and are calmer: the first has 7 points around 150, the fourth 4 points
  // around 276.
  const layers = palette.layers.map((fill, depth) =>
    ground(heights(random, 7 - depth, 150 + depth * 42, 34 - depth * 4), fill),
  );
  const mist = `<ellipse cx="${n(random(120, 360))}" cy="212" rx="280" ry="26" fill="url(#glow)" opacity="0.4"/>`;
  // Puts the mist behind the third layer but in front of the second.
  layers.splice(2, 0, mist);
  return sunAt(random(90, 390), random(70, 110), random(18, 28), palette) + layers.join('');
};

const water: Drawing = (palette, random) => {
  const horizon = random(168, 190);
  const x = random(130, 350);
  let drawing = sunAt(x, horizon - random(20, 64), random(24, 34), palette);
  drawing += ground(heights(random, 6, horizon - 8, 9), palette.layers[0]);
  drawing += `<rect y="${n(horizon)}" width="${W}" height="${H}" fill="${palette.layers[1]}"/>`;
  for (let row = 0; row < 9; row++) {
    // Glints spread out towards the viewer: the first lies 7 below the horizon, the last 7 + 96 +
    // 24 = 127.
    const y = horizon + 7 + row * row * 1.5 + row * 3;
    const half = 18 + row * 8 + random(0, 20);
    drawing += `<rect x="${n(x - half + random(-14, 14))}" y="${n(y)}" width="${n(half * 2)}" height="${n(1.4 + row * 0.35)}" rx="2" fill="${palette.line}" opacity="${n(0.7 - row * 0.05)}"/>`;
  }
  return drawing + ground(heights(random, 4, H - 22, 12), palette.layers[3]);
};

const dunes: Drawing = (palette, random) => {
  let drawing = sunAt(random(300, 400), random(66, 100), random(20, 30), palette);
  // Stops after three layers because each dune takes the next layer's colour for its shaded side.
  for (const [depth, fill] of palette.layers.slice(0, 3).entries()) {
    const top = 150 + depth * 48 + random(-10, 10);
    const crest = random(120, 360);
    const shade = palette.layers[depth + 1] as string;
    drawing += `<path d="M0 ${n(top + 46)}C${n(crest * 0.5)} ${n(top + 40)} ${n(crest * 0.8)} ${n(top)} ${n(crest)} ${n(top)}S${n(crest + 120)} ${n(top + 52)} ${W} ${n(top + 40)}V${H}H0Z" fill="${fill}"/>`;
    drawing += `<path d="M${n(crest)} ${n(top)}C${n(crest + 24)} ${n(top + 46)} ${n(crest - 30)} ${n(top + 84)} ${n(crest + 30)} ${H}H${W}V${n(top + 40)}C${n(crest + 130)} ${n(top + 56)} ${n(crest + 40)} ${n(top)} ${n(crest)} ${n(top)}Z" fill="${shade}" opacity="0.4"/>`;
  }
  return drawing;
};

const night: Drawing = (palette, random) => {
  let drawing = '';
  for (let star = 0; star < 34; star++)
    drawing += disc(random(0, W), random(0, 190), random(0.5, 1.6), palette.line, ` opacity="${n(random(0.3, 0.9))}"`);
  const [x, y, r] = [random(110, 370), random(64, 104), random(22, 30)];
  drawing += disc(x, y, r * 3, 'url(#glow)', ' opacity="0.35"');
  // The outer arc goes the long way round from the moon's top to its right; a smaller arc bulging
  // inwards leads back, leaving a crescent open to the upper right.
  drawing += `<path d="M${n(x)} ${n(y - r)}A${n(r)} ${n(r)} 0 1 0 ${n(x + r)} ${n(y)}A${n(r * 0.86)} ${n(r * 0.86)} 0 0 1 ${n(x)} ${n(y - r)}Z" fill="${palette.sun}"/>`;
  drawing += ground(heights(random, 6, 216, 26), palette.layers[1]);
  return drawing + ground(heights(random, 4, 262, 18), palette.layers[3]);
};

/** The outline of a tree. */
const fir = (x: number, foot: number, height: number): string => {
  const half = height * 0.2;
  const tier = (top: number, bottom: number, width: number) =>
    `M${n(x)} ${n(foot - height * top)}L${n(x + width)} ${n(foot - height * bottom)}H${n(x - width)}Z`;
  // Three overlapping triangles, wider towards the foot. At height 100 they span 100 to 60, 78 to
  // 32 and 54 to 4 above it. All wind the same way, so the overlaps stay filled.
  return tier(1, 0.6, half * 0.6) + tier(0.78, 0.32, half * 0.82) + tier(0.54, 0.04, half);
};

const forest: Drawing = (palette, random) => {
  let drawing = sunAt(random(100, 380), random(70, 110), random(20, 30), palette);
  for (const [depth, fill] of palette.layers.entries()) {
    if (depth === 0) {
      drawing += ground(heights(random, 6, 178, 20), fill);
      continue;
    }
    const foot = 196 + depth * 36;
    const gap = 22 + depth * 10;
    let trees = '';
    // Starts left of the edge and runs past the right one, so neither side is bare. Trees stand 8
    // below the mean ground line, rooted in the strip drawn over them.
    for (let x = random(-20, 0); x < W + 20; x += gap * random(0.7, 1.5))
      trees += fir(x, foot + 8, 44 + depth * 22 + random(-12, 22));
    drawing += `<path d="${trees}" fill="${fill}"/>`;
    drawing += ground(heights(random, 5, foot, 5), fill);
  }
  return drawing;
};

const stems: Drawing = (palette, random) => {
  let drawing = sunAt(random(320, 400), random(80, 130), random(30, 44), palette);
  for (let stem = 0; stem < 7; stem++) {
    const fill = palette.layers[1 + (stem % 3)] as string;
    const x = 40 + stem * 62 + random(-16, 16);
    const [tipX, tipY] = [x + random(-46, 46), random(70, 170)];
    drawing += `<path d="M${n(x)} ${H}Q${n(x)} ${n((H + tipY) / 2)} ${n(tipX)} ${n(tipY)}" fill="none" stroke="${fill}" stroke-width="3" stroke-linecap="round"/>`;
    for (let leaf = 1; leaf < 6; leaf++) {
      const t = leaf / 6;
      // The point at `t` on the stem's curve. With the control point straight above the foot at
      // half height, y is linear and x follows the square: from 100 to 130, halfway gives 107.5.
      const [px, py] = [x * (1 - t * t) + tipX * t * t, H + (tipY - H) * t];
      const side = leaf % 2 ? 1 : -1;
      // Leaves shrink towards the tip, from about 59 to 30.
      const size = 58 * (1.15 - t * 0.75);
      drawing += `<path d="M${n(px)} ${n(py)}q${n(side * size * 0.4)} ${n(-size * 0.62)} ${n(side * size)} ${n(-size * 0.4)}q${n(-side * size * 0.3)} ${n(size * 0.52)} ${n(-side * size)} ${n(size * 0.4)}" fill="${fill}" opacity="0.92"/>`;
    }
  }
  return drawing;
};

/**
 * `satisfies` keeps the exact keys, so `StyleId` is a union of the style names rather than any
 * string.
 */
export const DRAWINGS = { hills, water, dunes, night, forest, stems } satisfies Record<string, Drawing>;
export type StyleId = keyof typeof DRAWINGS;
