/*
 * Draws the shapes that a presentation refers to by name. A name is first swapped for that of a
 * similar shape where there is one, then drawn as a star or by its entry in a table of small
 * drawing functions. These get the size and a function that reads the shape's handles, and return
 * either path data or a whole geometry with text insets or unfilled lines. Coordinates start at
 * the upper left corner with y pointing down, so angles run clockwise.
 */
import { attribute, child, children, type Maybe } from '../xml/xml.ts';
import {
  arrow,
  arrowBox,
  bar,
  bow,
  brace,
  bracket,
  bubble,
  cornered,
  cross,
  cylinder,
  detailed,
  open,
  oval,
  regular,
  type Size,
  slice,
  withText,
} from './outlines.ts';
import { arc, type Geometry, onEllipse, path, polygon, radians } from './paths.ts';

/**
 * A string is short for one filled path without text insets; `presetGeometry` wraps it.
 */
type Preset = (size: Size) => string | Geometry;

/**
 * Many entries take `adj` out of the size and call it on its own, so it must not depend on `this`.
 * Its second argument is the fraction for a handle that was not moved, 0.5 for a written 50000.
 */
const PRESETS: Record<string, Preset> = {
  line: ({ w, h }) => open(path`M0 0L${w} ${h}`),
  lineInv: ({ w, h }) => open(path`M0 ${h}L${w} 0`),
  bentConnector2: ({ w, h }) => open(path`M0 0H${w}V${h}`),
  // The handle places the upright piece and is not limited, so a value below 0 or above 1 leads
  // the line outside the box.
  bentConnector3: ({ w, h, adj }) => open(path`M0 0H${w * adj(1, 0.5)}V${h}H${w}`),
  bentConnector4: ({ w, h, adj }) => open(path`M0 0H${w * adj(1, 0.5)}V${h * adj(2, 0.5)}H${w}V${h}`),
  bentConnector5: ({ w, h, adj }) =>
    open(path`M0 0H${w * adj(1, 0.5)}V${h * adj(2, 0.5)}H${w * adj(3, 0.5)}V${h}H${w}`),
  curvedConnector2: ({ w, h }) => open(path`M0 0C${w / 2} 0 ${w} ${h / 2} ${w} ${h}`),
  curvedConnector3({ w, h, adj }) {
    const x = w * adj(1, 0.5);
    // `S` mirrors the control point before it, here from h / 4 to 3h / 4, so the two halves meet
    // at half height without a kink.
    return open(path`M0 0C${x / 2} 0 ${x} ${h / 4} ${x} ${h / 2}S${(w + x) / 2} ${h} ${w} ${h}`);
  },

  roundRect({ w, h, ss, adj }) {
    // Half the shorter side is the most two neighbouring corners can share.
    const r = ss * Math.min(0.5, adj(1, 0.167));
    // A square corner moved in by 0.29 of the radius from both edges just touches the curve, as 1
    // - cos 45° is 0.293.
    return withText(cornered(w, h, [r]), ...Array(4).fill(0.29 * r));
  },
  round1Rect: ({ w, h, ss, adj }) => cornered(w, h, [0, ss * adj(1, 0.167), 0, 0]),
  // The radii go clockwise from the upper left, so the first handle rounds the top and the second
  // the bottom.
  round2SameRect: ({ w, h, ss, adj }) =>
    cornered(
      w,
      h,
      [adj(1, 0.167), adj(1, 0.167), adj(2, 0), adj(2, 0)].map((a) => a * ss),
    ),
  round2DiagRect: ({ w, h, ss, adj }) =>
    cornered(
      w,
      h,
      [adj(1, 0.167), adj(2, 0), adj(1, 0.167), adj(2, 0)].map((a) => a * ss),
    ),
  snip1Rect: ({ w, h, ss, adj }) => cornered(w, h, [0, ss * adj(1, 0.167), 0, 0], true),
  snip2SameRect: ({ w, h, ss, adj }) =>
    cornered(
      w,
      h,
      [adj(1, 0.167), adj(1, 0.167), adj(2, 0), adj(2, 0)].map((a) => a * ss),
      true,
    ),
  // Here it is the second handle that usually cuts, so an untouched shape loses its upper right
  // and lower left corners.
  snip2DiagRect: ({ w, h, ss, adj }) =>
    cornered(
      w,
      h,
      [adj(1, 0), adj(2, 0.167), adj(1, 0), adj(2, 0.167)].map((a) => a * ss),
      true,
    ),
  foldedCorner: ({ w, h, ss, adj }) => cornered(w, h, [0, 0, ss * adj(1, 0.167), 0], true),
  // One radius serves all four corners. With 0.293 a square gets equal sides: at 100 wide the
  // straight ones are 100 - 58.6 = 41.4, and so are the slanted ones.
  octagon: ({ w, h, ss, adj }) => cornered(w, h, [ss * adj(1, 0.293)], true),
  // The insets leave the largest box that fits in the ellipse: (1 - cos 45°) / 2 is 0.146. Top and
  // bottom go by the height, the sides by the width.
  ellipse: ({ w, h }) => withText(oval(w / 2, h / 2, w / 2, h / 2), ...[h, w, h, w].map((side) => 0.146 * side)),
  // At half height a triangle is half as wide, from w / 4 to 3w / 4, which is where the text fits
  // when the tip is in the middle.
  triangle: ({ w, h, adj }) => withText(polygon(0, h, w * adj(1, 0.5), 0, w, h), h / 2, w / 4, 0, w / 4),
  rtTriangle: ({ w, h }) => polygon(0, 0, w, h, 0, h),
  diamond: ({ w, h }) => withText(regular(w, h, 4), h / 4, w / 4, h / 4, w / 4),
  parallelogram: ({ w, h, ss, adj }) => polygon(ss * adj(1, 0.25), 0, w, 0, w - ss * adj(1, 0.25), h, 0, h),
  trapezoid: ({ w, h, ss, adj }) => polygon(ss * adj(1, 0.25), 0, w - ss * adj(1, 0.25), 0, w, h, 0, h),
  pentagon: ({ w, h }) => regular(w, h, 5),
  heptagon: ({ w, h }) => regular(w, h, 7),
  decagon: ({ w, h }) => regular(w, h, 10),
  dodecagon: ({ w, h }) => regular(w, h, 12),
  hexagon({ w, h, ss, adj }) {
    const x = ss * adj(1, 0.25);
    return polygon(0, h / 2, x, 0, w - x, 0, w, h / 2, w - x, h, x, h);
  },
  // `cross` wants half the thickness of each bar. In a box of 100 by 60 the notches are 15, so the
  // upright bar is 70 wide and the level one 30 high.
  plus: ({ w, h, ss, adj }) => cross(w, h, 0, 0, w / 2 - ss * adj(1, 0.25), h / 2 - ss * adj(1, 0.25)),
  corner: ({ w, h, ss, adj }) => path`M0 0H${ss * adj(2, 0.5)}V${h - ss * adj(1, 0.5)}H${w}V${h}H0Z`,
  frame({ w, h, ss, adj }) {
    const t = ss * adj(1, 0.125);
    // The inner rectangle runs the other way round, which makes it a hole under SVG's usual
    // nonzero fill rule.
    return path`M0 0H${w}V${h}H0ZM${t} ${t}V${h - t}H${w - t}V${t}Z`;
  },
  donut({ w, h, ss, adj }) {
    const t = ss * adj(1, 0.25);
    // The negative turn draws the inner ellipse backwards, so that it is left open like the inside
    // of `frame`.
    return oval(w / 2, h / 2, w / 2, h / 2) + oval(w / 2, h / 2, w / 2 - t, h / 2 - t, -360);
  },
  // Slices are given in degrees. A written 16200000 reaches `slice` as 162, and 162 / 0.6 is 270.
  // From 270 to 0 the sweep is 90, the upper right quarter.
  arc: (size) => open(slice(size, 270, 0).d),
  pie: (size) => slice(size, 0, 270).d + path`L${size.w / 2} ${size.h / 2}Z`,
  chord: (size) => `${slice(size, 45, 270).d}Z`,
  blockArc(size) {
    const { start, sweep, d } = slice(size, 180, 0);
    const [cx, cy, t] = [size.w / 2, size.h / 2, size.ss * size.adj(3, 0.25)];
    const [x, y] = onEllipse(cx - t, cy - t, start + sweep);
    // The inner edge starts at the angle where the outer one ended and goes back by the same
    // sweep, so the closing line joins the two starts.
    return `${d}${path`L${cx + x} ${cy + y}`}${arc(cx, cy, cx - t, cy - t, start + sweep, -sweep)}Z`;
  },
  // Three quarters of an ellipse, from the right by way of the bottom to the top; the lines to the
  // upper right corner and back make the point.
  teardrop: ({ w, h }) => path`M${w} ${h / 2}` + arc(w / 2, h / 2, w / 2, h / 2, 0, 270) + path`H${w}Z`,
  heart: ({ w, h }) =>
    path`M${w / 2} ${h / 4}C${0.7 * w} ${-h / 3} ${1.52 * w} ${h / 4} ${w / 2} ${h}C${-0.52 * w} ${h / 4} ${0.3 * w} ${-h / 3} ${w / 2} ${h / 4}Z`,
  cloud({ w, h }) {
    const at = (index: number) =>
      [w * (0.5 + 0.44 * Math.cos(radians(36 * index))), h * (0.5 + 0.42 * Math.sin(radians(36 * index)))] as const;
    // The points go clockwise and so do the arcs, which therefore bulge outwards. The last one
    // ends at 360 degrees, where the first began. Neighbours are at most about 0.27 of the box
    // apart, less than an arc's 0.32 across, so SVG need not enlarge the radii.
    const puffs = Array.from(
      { length: 10 },
      (_, index) => path`A${0.16 * w} ${0.16 * h} 0 0 1 ${at(index + 1)[0]} ${at(index + 1)[1]}`,
    );
    return withText(`${path`M${at(0)[0]} ${at(0)[1]}`}${puffs.join('')}Z`, ...[h, w, h, w].map((side) => 0.15 * side));
  },
  // Both edges are half ellipses that end in the right corners. The inner one reaches back to w *
  // adj, so the handle is the thickness in the middle.
  moon: ({ w, h, adj }) =>
    path`M${w} ${h}A${w} ${h / 2} 0 0 1 ${w} 0A${w * (1 - adj(1, 0.5))} ${h / 2} 0 0 0 ${w} ${h}Z`,
  // Pairs of x and y in percent: even places are taken of the width, odd ones of the height.
  lightningBolt: ({ w, h }) =>
    polygon(
      ...[39, 0, 60, 28, 51, 31, 77, 56, 68, 60, 100, 100, 46, 69, 57, 65, 23, 45, 35, 39, 0, 18].map(
        (at, index) => (at * (index % 2 ? h : w)) / 100,
      ),
    ),
  halfFrame({ w, h, ss, adj }) {
    const [x, y] = [ss * adj(2, 0.333), ss * adj(1, 0.333)];
    // The ends are cut parallel to the diagonal. In a box of 200 by 100 a top bar of 33.3 ends
    // 66.6 further left at its lower edge.
    return polygon(0, 0, w, 0, w - (y * w) / h, y, x, y, x, h - (x * h) / w, 0, h);
  },
  diagStripe: ({ w, h, adj }) => polygon(0, h * adj(1, 0.5), w * adj(1, 0.5), 0, w, 0, 0, h),
  wave({ w, h, adj }) {
    // The curve departs from its middle line by about 0.29 of `swing`, so 3.33 times the margin
    // keeps the crest just inside the box: for a height of 100 it rises 12.0 of the 12.5 there
    // are.
    const [top, bottom, swing] = [h * adj(1, 0.125), h * (1 - adj(1, 0.125)), 3.33 * h * adj(1, 0.125)];
    return path`M0 ${top}C${w / 3} ${top - swing} ${(2 * w) / 3} ${top + swing} ${w} ${top}V${bottom}C${(2 * w) / 3} ${bottom + swing} ${w / 3} ${bottom - swing} 0 ${bottom}Z`;
  },
  can: ({ w, h, ss, adj }) => cylinder(w, h, (ss * adj(1, 0.25)) / 2),
  cube({ w, h, ss, adj }) {
    const t = ss * adj(1, 0.25);
    // The outline is the whole silhouette; the lines add the two inner edges of the front and the
    // one that runs back from its corner.
    return detailed(cornered(w, h, [t, 0, t, 0], true), path`M0 ${t}H${w - t}V${h}M${w - t} ${t}L${w} 0`);
  },

  // `arrow` draws with the head at the right, and the function given last turns each point. For
  // upright arrows length and width are swapped too: in a box of 40 by 100 the tip (100, 20)
  // becomes (20, 100) for `downArrow`.
  rightArrow: (size) => arrow(size.w, size.h, size, (x, y) => [x, y]),
  leftArrow: (size) => arrow(size.w, size.h, size, (x, y) => [size.w - x, y]),
  downArrow: (size) => arrow(size.h, size.w, size, (x, y) => [y, x]),
  upArrow: (size) => arrow(size.h, size.w, size, (x, y) => [y, size.h - x]),
  leftRightArrow: (size) => arrow(size.w, size.h, size, (x, y) => [x, y], true),
  upDownArrow: (size) => arrow(size.h, size.w, size, (x, y) => [y, x], true),
  quadArrow({ w, h, ss, adj }) {
    const [shaft, side, head] = [(ss * adj(1, 0.225)) / 2, ss * adj(2, 0.225), ss * adj(3, 0.225)];
    const [x, y] = [w / 2, h / 2];
    const quarter = (sx: number, sy: number) => [
      [x + sx * x, y],
      [x + sx * (x - head), y + sy * side],
      [x + sx * (x - head), y + sy * shaft],
      [x + sx * shaft, y + sy * shaft],
      [x + sx * shaft, y + sy * (y - head)],
      [x + sx * side, y + sy * (y - head)],
      [x, y + sy * y],
    ];
    // Each quarter runs from a side tip to the top or bottom one. Every other quarter is reversed
    // so that the outline goes round without crossing itself: left, top, right, bottom, left.
    const around = [quarter(-1, -1), quarter(1, -1).reverse(), quarter(1, 1), quarter(-1, 1).reverse()];
    return polygon(...around.flat(2));
  },
  bentArrow({ w, h, ss }) {
    const t = ss / 4;
    return path`M0 ${h}V${2 * t}Q0 ${t / 2} ${1.5 * t} ${t / 2}H${w - t}V0L${w} ${t} ${w - t} ${2 * t}V${1.5 * t}H${1.5 * t}Q${t} ${1.5 * t} ${t} ${2 * t}V${h}Z`;
  },
  bentUpArrow({ w, h, ss }) {
    const t = ss / 4;
    return path`M0 ${h}V${h - t}H${w - 1.5 * t}V${t}H${w - 2 * t}L${w - t} 0 ${w} ${t}H${w - t / 2}V${h}Z`;
  },
  uturnArrow({ w, h, ss }) {
    // The head begins at `neck` and is `t` long, so its tip is at three quarters of the height.
    const [t, neck] = [ss / 4, 0.75 * h - ss / 4];
    const [outer, inner] = [w - t / 2, w - 1.5 * t];
    return path`M0 ${h}V${2 * t}Q0 0 ${2 * t} 0H${outer - 2 * t}Q${outer} 0 ${outer} ${2 * t}V${neck}H${w}L${w - t} ${neck + t} ${w - 2 * t} ${neck}H${inner}V${2 * t}Q${inner} ${t} ${inner - t} ${t}H${2 * t}Q${t} ${t} ${t} ${2 * t}V${h}Z`;
  },
  curvedDownArrow: ({ w, h, ss }) => bow(w, h, ss / 4, (x, y) => [x, y]),
  curvedUpArrow: ({ w, h, ss }) => bow(w, h, ss / 4, (x, y) => [x, h - y]),
  curvedRightArrow: ({ w, h, ss }) => bow(h, w, ss / 4, (x, y) => [y, x]),
  curvedLeftArrow: ({ w, h, ss }) => bow(h, w, ss / 4, (x, y) => [w - y, x]),
  circularArrow: ({ w, h, ss }) => bow(w, h / 2, ss / 8, (x, y) => [x, y]),
  rightArrowCallout: (size) => arrowBox(size.w, size.h, size, (x, y) => [x, y]),
  leftArrowCallout: (size) => arrowBox(size.w, size.h, size, (x, y) => [size.w - x, y]),
  downArrowCallout: (size) => arrowBox(size.h, size.w, size, (x, y) => [y, x]),
  upArrowCallout: (size) => arrowBox(size.h, size.w, size, (x, y) => [y, size.h - x]),
  homePlate({ w, h, ss, adj }) {
    const x = Math.min(w, ss * adj(1, 0.5));
    return withText(polygon(0, 0, w - x, 0, w, h / 2, w - x, h, 0, h), 0, x / 2, 0, 0);
  },
  chevron({ w, h, ss, adj }) {
    // The point can't be longer than the shape, or the outline would pass the left edge.
    const x = Math.min(w, ss * adj(1, 0.5));
    return withText(
      polygon(0, 0, w - x, 0, w, h / 2, w - x, h, 0, h, x, h / 2),
      ...[0, 1, 0, 1].map((on) => (2 * x < w ? on * x : 0)),
    );
  },

  leftBrace: (size) => brace(size, false),
  rightBrace: (size) => brace(size, true),
  // Half the height is the limit, since the two curves would overlap beyond it.
  leftBracket: ({ w, h, ss, adj }) => open(bracket(w, 0, h, Math.min(h / 2, ss * adj(1, 0.083)))),
  rightBracket: ({ w, h, ss, adj }) => open(bracket(0, w, h, Math.min(h / 2, ss * adj(1, 0.083)))),
  bracketPair({ w, h, ss, adj }) {
    const r = ss * adj(1, 0.167);
    return open(bracket(r, 0, h, r) + bracket(w - r, w, h, r));
  },
  wedgeRectCallout: (size) => bubble(size, 0),
  wedgeRoundRectCallout: (size) => bubble(size, size.ss * size.adj(3, 0.167)),
  wedgeEllipseCallout({ w, h, adj }) {
    const [dx, dy] = [w * adj(1, -0.208), h * adj(2, 0.625)];
    // The outline leaves the tip for a place 11 degrees past its direction and goes round by 338,
    // to 11 degrees before it. That leaves a gap of 22 degrees for the tail: with the tip straight
    // below, from 79 to 101.
    const start = Math.atan2(dy, dx) / radians(1) + 11;
    const [x, y] = onEllipse(w / 2, h / 2, start);
    const d = `${path`M${w / 2 + dx} ${h / 2 + dy}L${w / 2 + x} ${h / 2 + y}`}${arc(w / 2, h / 2, w / 2, h / 2, start, 338)}Z`;
    return withText(d, ...[h, w, h, w].map((side) => 0.146 * side));
  },
  // The handles come in pairs with y before x: the first two are the start of the line, the last
  // two its end.
  borderCallout1: ({ w, h, adj }) =>
    detailed(
      cornered(w, h, [0]),
      path`M${w * adj(2, -0.083)} ${h * adj(1, 0.188)}L${w * adj(4, -0.383)} ${h * adj(3, 1.125)}`,
    ),
  mathPlus: ({ w, h, ss, adj }) => cross(w, h, 0.13 * w, 0.13 * h, (ss * adj(1, 0.235)) / 2),
  mathMinus: ({ w, h, adj }) => bar(w, h / 2, h * adj(1, 0.235)),
  mathEqual: ({ w, h, adj }) => bar(w, 0.32 * h, h * adj(1, 0.235)) + bar(w, 0.68 * h, h * adj(1, 0.235)),
  mathNotEqual: ({ w, h, adj }) => ({
    paths: [
      { d: bar(w, 0.32 * h, h * adj(1, 0.235)) + bar(w, 0.68 * h, h * adj(1, 0.235)) },
      { d: polygon(0.52 * w, 0.02 * h, 0.65 * w, 0.08 * h, 0.48 * w, 0.98 * h, 0.35 * w, 0.92 * h) },
    ],
  }),
  mathMultiply: ({ w, h }) =>
    polygon(
      ...[16, 32, 32, 16, 50, 33, 68, 16, 84, 32, 67, 50, 84, 68, 68, 84, 50, 67, 32, 84, 16, 68, 33, 50].map(
        (at, index) => (at * (index % 2 ? h : w)) / 100,
      ),
    ),
  irregularSeal1: ({ w, h }) => regular(w, h, 12, 0.6),

  flowChartTerminator: ({ w, h, ss }) => cornered(w, h, [ss / 2]),
  flowChartInputOutput: ({ w, h }) => polygon(w / 5, 0, w, 0, 0.8 * w, h, 0, h),
  flowChartPreparation: ({ w, h }) => polygon(0, h / 2, w / 5, 0, 0.8 * w, 0, w, h / 2, 0.8 * w, h, w / 5, h),
  flowChartManualInput: ({ w, h }) => polygon(0, h / 5, w, 0, w, h, 0, h),
  flowChartManualOperation: ({ w, h }) => polygon(0, 0, w, 0, 0.8 * w, h, w / 5, h),
  flowChartOffpageConnector: ({ w, h }) => polygon(0, 0, w, 0, w, 0.8 * h, w / 2, h, 0, 0.8 * h),
  flowChartPunchedCard: ({ w, h }) => polygon(w / 5, 0, w, 0, w, h, 0, h, 0, h / 5),
  // The centre is passed twice, which makes two triangles that touch there.
  flowChartCollate: ({ w, h }) => polygon(0, 0, w, 0, w / 2, h / 2, w, h, 0, h, w / 2, h / 2),
  flowChartDisplay: ({ w, h }) =>
    path`M0 ${h / 2}L${w / 6} 0H${(5 * w) / 6}A${w / 6} ${h / 2} 0 0 1 ${(5 * w) / 6} ${h}H${w / 6}Z`,
  flowChartMerge: ({ w, h }) => polygon(0, 0, w, 0, w / 2, h),
  flowChartDelay: ({ w, h }) => path`M0 0H${w / 2}A${w / 2} ${h / 2} 0 0 1 ${w / 2} ${h}H0Z`,
  // The second control point lies below the box, but the curve itself only gets to about 0.98 of
  // the height.
  flowChartDocument: ({ w, h }) => path`M0 0H${w}V${0.8 * h}C${w / 2} ${0.8 * h} ${w / 2} ${1.1 * h} 0 ${0.93 * h}Z`,
  flowChartPredefinedProcess: ({ w, h }) => detailed(cornered(w, h, [0]), path`M${w / 8} 0V${h}M${0.875 * w} 0V${h}`),
  flowChartMagneticDisk: ({ w, h }) => cylinder(w, h, h / 6),
};

/** Shapes that are drawn as another one, which they equal or resemble. */
const ALIKE: Record<string, string> = {
  straightConnector1: 'line',
  curvedConnector4: 'bentConnector4',
  curvedConnector5: 'bentConnector5',
  snipRoundRect: 'snip2SameRect',
  nonIsoscelesTrapezoid: 'trapezoid',
  doubleWave: 'wave',
  accentCallout1: 'borderCallout1',
  accentBorderCallout1: 'borderCallout1',
  flowChartPunchedTape: 'wave',
  plaque: 'roundRect',
  bracePair: 'bracketPair',
  notchedRightArrow: 'rightArrow',
  stripedRightArrow: 'rightArrow',
  cloudCallout: 'cloud',
  irregularSeal2: 'irregularSeal1',
  sun: 'irregularSeal1',
  gear6: 'star12',
  gear9: 'star16',
  smileyFace: 'ellipse',
  noSmoking: 'donut',
  flowChartAlternateProcess: 'roundRect',
  flowChartDecision: 'diamond',
  flowChartSort: 'diamond',
  flowChartConnector: 'ellipse',
  flowChartOr: 'ellipse',
  flowChartSummingJunction: 'ellipse',
  flowChartExtract: 'triangle',
  flowChartMultidocument: 'flowChartDocument',
};

/**
 * Half the inner radius of a star by its number of corners, as the handle counts it: 0.191 for
 * five gives an inner radius of 0.382. Other stars use 0.375.
 */
const STAR_DEPTHS: Record<number, number> = { 4: 0.125, 5: 0.191, 6: 0.289, 7: 0.346, 10: 0.425 };

/** The outline of a named shape; nothing for a rectangle and for shapes that are shown as one. */
export function presetGeometry(prstGeom: Maybe, w: number, h: number): Geometry | undefined {
  const written = attribute(prstGeom, 'prst') ?? '';
  // Names are swapped just once, so an entry of `ALIKE` must lead to a star or a key of `PRESETS`,
  // not to another alias. `hasOwn` keeps names such as `constructor` from finding what objects
  // inherit.
  const name = Object.hasOwn(ALIKE, written) ? ALIKE[written]! : written;
  const handles = children(child(prstGeom, 'avLst'));
  const adj = (number: number, usual: number): number => {
    // The first handle may also be called plain `adj`.
    const handle = handles.find((one) =>
      [`adj${number}`, number === 1 && 'adj'].includes(attribute(one, 'name') ?? ''),
    );
    const value = Number.parseFloat(attribute(handle, 'fmla')?.replace('val', '') ?? '');
    // `val 50000` becomes 0.5. A missing handle or another kind of formula gives NaN and so the
    // usual value, as do the gears, which are drawn as stars.
    return Number.isFinite(value) && !written.startsWith('gear') ? value / 100_000 : usual;
  };
  // Any other name gives NaN, which fails the comparison below. Stars need no entry in the table,
  // whatever their number of corners from 3 up.
  const corners = Number(/^star(\d\d?)$/.exec(name)?.[1]);
  if (corners > 2) return { paths: [{ d: regular(w, h, corners, 2 * adj(1, STAR_DEPTHS[corners] ?? 0.375)) }] };
  const drawn = Object.hasOwn(PRESETS, name) ? PRESETS[name]!({ w, h, ss: Math.min(w, h), adj }) : undefined;
  return typeof drawn === 'string' ? { paths: [{ d: drawn }] } : drawn;
}
