/*
 * Turns a canvas node into SVG and moves its shapes smoothly from one state of the widget to the
 * next. A render first evaluates the shapes against the widget into plain figures, with numbers,
 * text and colours settled, and the drawing components then work from those figures alone. When a
 * new list of figures arrives, a layout effect mixes what was last shown with the new target,
 * pairing figures by key. A group holds figures of its own, so evaluating, mixing and drawing
 * recurse through it.
 */
import type { CanvasShape, NodeOf, NumberField, PointField } from '@lumivane/ai/widgets';
import { useLayoutEffect, useRef, useState } from 'react';
import { reduceMotion } from '../../../kit/appearance/index.ts';
import { useWidget } from '../scope/context.ts';
import { clamp, fieldColor, fieldText, finiteNumber, isShown, type Scope } from '../scope/fields.ts';

const MOVE_MS = 450;
/**
 * Finds the numbers in path data even where nothing separates them: "M10-5.5.5" gives 10, -5.5 and
 * .5.
 */
const NUMBER = /-?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/gi;
const PAINTED = 'var(--gw-c1)';

const PLACES = ['x', 'y', 'w', 'h', 'cx', 'cy', 'r', 'rx', 'ry', 'x1', 'y1', 'x2', 'y2', 'rotate'] as const;
/**
 * Plain numbers throughout, so that `between` can mix them in one loop without knowing the shape.
 */
type Measures = Record<(typeof PLACES)[number] | 'width' | 'opacity' | 'size' | 'scale' | 'ox' | 'oy', number>;

/** A shape with its fields evaluated. */
interface Figure extends Pick<CanvasShape, 'shape' | 'anchor' | 'bold' | 'dash'> {
  /**
   * The quoted id after a "#", or else the index in the list. The "#" keeps an id of "0" apart
   * from the index 0.
   */
  key: string;
  /** It has an id, by which it is known again in the next step. */
  moves: boolean;
  measures: Measures;
  /**
   * Path data of a polyline or path, empty for the other shapes.
   */
  d: string;
  words: string;
  label: string;
  fill: string;
  stroke: string;
  items: Figure[];
}

/**
 * The point that a shape turns about by default and that carries its label. A rect at x 10 with w
 * 40 has its centre at x 30, and a negative w works too. Text and groups use their own position
 * instead of a measured middle.
 */
function centreOf(shape: Figure['shape'], m: Omit<Measures, 'ox' | 'oy'>, d: string): [number, number] {
  if (shape === 'rect') return [m.x + m.w / 2, m.y + m.h / 2];
  if (shape === 'circle' || shape === 'ellipse') return [m.cx, m.cy];
  if (shape === 'line' || shape === 'arrow') return [(m.x1 + m.x2) / 2, (m.y1 + m.y2) / 2];
  if (shape === 'text' || shape === 'group') return [m.x, m.y];
  const { x, y, width, height } = pathBounds(d);
  return [x + width / 2, y + height / 2];
}

/** Only a path that is in the document knows its bounds. */
function pathBounds(d: string): DOMRect {
  // The helper is fixed so that it takes no room in the page, and it is gone again before the
  // browser can paint it.
  const svg = document.body.appendChild(document.createElementNS('http://www.w3.org/2000/svg', 'svg'));
  svg.style.position = 'fixed';
  const path = svg.appendChild(document.createElementNS('http://www.w3.org/2000/svg', 'path'));
  path.setAttribute('d', d);
  const bounds = path.getBBox();
  svg.remove();
  return bounds;
}

/** Within what the browser can draw. */
const measureOf = (scope: Scope, field: NumberField | undefined, fallback: number) =>
  clamp(finiteNumber(scope, field, fallback), -1e9, 1e9);

/**
 * Hidden shapes drop out, but the index still counts them, so hiding one does not change the index
 * keys of those after it. A nested call for a group starts its own set of ids, which need to be
 * unique only among siblings.
 */
function figuresOf(scope: Scope, shapes: CanvasShape[] = []): Figure[] {
  const pointOf = (point: PointField) => point.map((field) => measureOf(scope, field, 0)) as [number, number];
  const keys = new Set<string>();
  return shapes.flatMap((item, index) => {
    if (!isShown(scope, item)) return [];
    const { shape, anchor, bold, dash } = item;
    const isLine = /^(?:line|polyline|path|arrow)$/.test(shape);
    const m = {
      ...(Object.fromEntries(PLACES.map((name) => [name, measureOf(scope, item[name], 0)])) as Measures),
      width: measureOf(scope, item.width, 1.5),
      opacity: measureOf(scope, item.opacity, 1),
      size: measureOf(scope, item.size, shape === 'text' ? 12 : 10),
      scale: measureOf(scope, item.scale, 1),
    };
    if (shape === 'arrow' && item.from) [m.x1, m.y1] = pointOf(item.from);
    if (shape === 'arrow' && item.to) [m.x2, m.y2] = pointOf(item.to);
    // Points [0, 0] and [10, 5] of a polyline become "M0,0 L10,5".
    const d =
      shape === 'polyline'
        ? `M${item.points!.map(pointOf).join(' L')}`
        : shape === 'path'
          ? fieldText(scope, item.d)
          : '';
    const label = fieldText(scope, item.label);
    const needsCentre = item.rotate !== undefined || item.scale !== undefined;
    // This must follow the arrow's ends and the path data, which the centre is worked out from.
    // The centre is skipped when nothing turns or scales, since measuring a path touches the
    // document.
    [m.ox, m.oy] = item.origin ? pointOf(item.origin) : needsCentre ? centreOf(shape, m, d) : [0, 0];
    const named = `#${JSON.stringify(item.id)}`;
    // A second shape with the same id falls back to its index as key and does not move, which
    // keeps the keys distinct for React and for the pairing in `between`.
    const moves = item.id !== undefined && !keys.has(named);
    keys.add(named);
    // Without a fill of its own, a closed shape that names a stroke stays hollow, and one that
    // names neither is painted. A path that names a fill loses the default line stroke below.
    const plainFill = shape === 'text' ? 'var(--text)' : isLine || item.stroke !== undefined ? 'none' : PAINTED;
    return {
      ...{ shape, anchor, bold, dash, d, label, moves },
      key: moves ? named : String(index),
      measures: m,
      words: fieldText(scope, item.text),
      fill: fieldColor(scope, item.fill, plainFill),
      stroke: fieldColor(
        scope,
        item.stroke,
        isLine && (shape !== 'path' || item.fill === undefined) ? 'var(--text2)' : 'none',
      ),
      items: shape === 'group' ? figuresOf(scope, item.items) : [],
    };
  });
}

/** The figures on their way from where their namesakes were. */
function between(from: Figure[], to: Figure[], share: number): Figure[] {
  const mix = (start: number, end: number) => start + (end - start) * share;
  const earlier = new Map(from.map((figure) => [figure.key, figure]));
  return to.map((figure) => {
    const old = earlier.get(figure.key);
    // A figure that is new, or whose key now belongs to another shape, has nowhere to start from
    // and appears at its target at once.
    if (old?.shape !== figure.shape) return figure;
    // Mixed before the check for an id, because a group without one can still hold shapes that
    // move.
    const items = between(old.items, figure.items, share);
    if (!figure.moves) return { ...figure, items };
    const measures = { ...figure.measures };
    for (const name of Object.keys(measures) as (keyof Measures)[])
      measures[name] = mix(old.measures[name], measures[name]);
    const starts = old.d.match(NUMBER) ?? [];
    const alike = old.d.replace(NUMBER, '') === figure.d.replace(NUMBER, '');
    let at = 0;
    // Path data is mixed only if it matches once the numbers are taken out; otherwise the new path
    // shows at once. Halfway from "L10,0" to "L20,10" lies "L 15, 5". The added space matters
    // where a minus sign was the separator: "10-5" could otherwise run together when the second
    // number turns positive.
    const d = alike ? figure.d.replace(NUMBER, (end) => ` ${mix(Number(starts[at++] ?? end), Number(end))}`) : figure.d;
    return { ...figure, measures, items, d };
  });
}

const anyMoves = (figures: Figure[]): boolean => figures.some(({ moves, items }) => moves || anyMoves(items));

function useMoving(target: Figure[], animated: boolean): Figure[] {
  const [onTheWay, setOnTheWay] = useState<Figure[]>();
  // What was last drawn, even halfway through a move, so a target that arrives in between
  // continues from there without a jump.
  const shown = useRef(target);
  useLayoutEffect(() => {
    const from = shown.current;
    const startedAt = performance.now();
    // A duration of 0 goes straight to the target. That covers the first render, where `from` is
    // the target itself, a slider being dragged, and users who want less motion.
    const duration = animated && from !== target && anyMoves(target) && !reduceMotion() ? MOVE_MS : 0;
    let request = 0;
    const draw = () => {
      const elapsed = performance.now() - startedAt;
      // Fast at first, then slowing: after half the time the share is 1 - 0.5 ** 3 = 0.875.
      const moving = elapsed < duration ? between(from, target, 1 - (1 - elapsed / duration) ** 3) : undefined;
      shown.current = moving ?? target;
      setOnTheWay(moving);
      if (moving) request = requestAnimationFrame(draw);
    };
    // The first draw runs inside the layout effect, before the browser paints. Waiting for an
    // animation frame would let the target flash up before the move starts.
    draw();
    return () => cancelAnimationFrame(request);
  }, [target, animated]);
  return onTheWay ?? target;
}

/**
 * Drawn with the tip at the origin and the shaft along the negative x axis, then turned into
 * place. The shaft ends where the head begins.
 */
function Arrow({ measures: { x1, y1, x2, y2, width }, stroke }: Figure) {
  const length = Math.hypot(x2 - x1, y2 - y1);
  // A width of 1.5 gives a head 7.75 long; an arrow shorter than that is all head.
  const head = Math.min(length, 4 + width * 2.5);
  return (
    <g transform={`translate(${x2} ${y2}) rotate(${(Math.atan2(y2 - y1, x2 - x1) * 180) / Math.PI})`}>
      <path d={`M${-length},0 H${-head}`} />
      <path d={`M0,0 L${-head},${head / 2} V${-head / 2} Z`} fill={stroke} stroke="none" />
    </g>
  );
}

function Outline(figure: Figure) {
  const { x, y, w, h, cx, cy, r, rx, ry, x1, y1, x2, y2, size } = figure.measures;
  switch (figure.shape) {
    // SVG does not draw negative sizes, so a rect at x 50 with w -20 becomes one at x 30 that is
    // 20 wide.
    case 'rect':
      return (
        <rect
          x={Math.min(x, x + w)}
          y={Math.min(y, y + h)}
          width={Math.abs(w)}
          height={Math.abs(h)}
          rx={Math.abs(rx || r)}
        />
      );
    case 'circle':
      return <circle cx={cx} cy={cy} r={Math.abs(r)} />;
    case 'ellipse':
      return <ellipse cx={cx} cy={cy} rx={Math.abs(rx)} ry={Math.abs(ry)} />;
    case 'line':
      return <path d={`M${x1},${y1} L${x2},${y2}`} />;
    case 'arrow':
      return <Arrow {...figure} />;
    case 'text':
      return (
        <text x={x} y={y} fontSize={size} textAnchor={figure.anchor} fontWeight={figure.bold ? 600 : undefined}>
          {figure.words}
        </text>
      );
    case 'group':
      return <g transform={`translate(${x} ${y})`}>{drawn(figure.items)}</g>;
    default:
      return <path d={figure.d} />;
  }
}

/**
 * Drawn outside the group that carries the shape's opacity, so that it stays readable on a faint
 * shape: at 0.2 or more it is fully opaque, at 0.1 half so.
 */
function Label({ shape, measures, d, fill, label, bold }: Figure) {
  const [x, y] = centreOf(shape, measures, d);
  const covered = measures.opacity > 0.6 && !/^(?:line|arrow|text|group)$/.test(shape);
  const color = covered && /gw-c|accent/.test(fill) ? 'on-accent' : covered && /text/.test(fill) ? 'card' : 'text';
  return (
    <text
      {...{ x, y }}
      className={fill === 'none' ? 'gw-halo' : undefined}
      fontSize={measures.size}
      fontWeight={bold ? 600 : 500}
      textAnchor="middle"
      dominantBaseline="central"
      opacity={Math.min(1, measures.opacity * 5)}
      fill={`var(--${color})`}
    >
      {label}
    </text>
  );
}

/**
 * The outer group turns shape and label together; the inner one holds paint and opacity for the
 * shape alone. The transform applies from right to left: with origin (50, 50) and scale 2, the
 * point (60, 50) moves to (10, 0), then (20, 0), then (70, 50).
 */
const drawn = (figures: Figure[]) =>
  figures.map(({ key, ...rest }) => {
    const figure = rest as Figure;
    const { rotate, scale, ox, oy, width, opacity } = figure.measures;
    const turned = rotate !== 0 || scale !== 1;
    return (
      <g
        key={key}
        transform={
          turned ? `translate(${ox} ${oy}) rotate(${rotate}) scale(${scale}) translate(${-ox} ${-oy})` : undefined
        }
      >
        <g
          fill={figure.fill}
          stroke={figure.stroke}
          strokeWidth={Math.abs(width)}
          strokeDasharray={figure.dash ? Math.abs(width) * 2 + 2 : undefined}
          opacity={opacity}
        >
          <Outline {...figure} />
        </g>
        {figure.label && <Label {...figure} />}
      </g>
    );
  });

/**
 * A component of its own, so that a frame of the move renders this and not `Canvas`. There
 * `figuresOf` would build a new list, which the effect would take for a new target and start over.
 */
function Drawing({ figures, animated }: { figures: Figure[]; animated: boolean }) {
  return drawn(useMoving(figures, animated));
}

export function Canvas({ node }: { node: NodeOf<'canvas'> }) {
  const widget = useWidget();
  // A size of 0 falls back to the default and a negative one loses its sign, since a view box
  // needs positive sides.
  const w = Math.abs(finiteNumber(widget, node.w, 0)) || 320;
  const h = Math.abs(finiteNumber(widget, node.h, 0)) || 180;
  return (
    <div className="gw-canvas">
      {/* biome-ignore lint/a11y/noSvgWithoutTitle: its own texts are read */}
      <svg
        viewBox={`0 0 ${w} ${h}`}
        style={{ maxWidth: Math.max(w, 320) * 1.6 }}
        strokeLinejoin="round"
        strokeLinecap="round"
      >
        <Drawing figures={figuresOf(widget, node.items)} animated={!widget.continuous} />
      </svg>
    </div>
  );
}
