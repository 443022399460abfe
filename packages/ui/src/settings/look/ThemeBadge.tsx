/*
 * Draws the small sign of a theme as an SVG in a box of 24 × 24. Most regular shapes come from
 * corner points that `around` computes and `polygon` rounds off, while the rest are fixed corners,
 * circles or paths. ThemeBadge looks up the drawing by shape.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import { type BadgeShape, followPointer, roundedPolygonPath } from '../../kit/appearance/index.ts';

type Points = [x: number, y: number][];

/** Corners on a circle around the middle of a box of 24 × 24, the first at the top; every second one may lie further in. */
function around(count: number, outer: number, inner = outer): Points {
  return Array.from({ length: count }, (_, corner) => {
    // The quarter turn taken off puts the first corner at the top. With 4 corners and a radius of
    // 11 they start at (12, 1) and go on clockwise to (23, 12), since y grows downwards.
    const angle = (2 * Math.PI * corner) / count - Math.PI / 2;
    // An inner radius needs an even count, or two outer corners would meet where the ring closes.
    // The star's 10 corners give five points.
    const radius = corner % 2 ? inner : outer;
    return [12 + radius * Math.cos(angle), 12 + radius * Math.sin(angle)];
  });
}

const polygon = (points: Points, radius = 1.5) => <path d={roundedPolygonPath(points, () => radius)} />;

const CROWN: Points = [
  [3, 19],
  [3, 7],
  [8, 11],
  [12, 4],
  [16, 11],
  [21, 7],
  [21, 19],
];
const SQUARE: Points = [
  [4, 4],
  [20, 4],
  [20, 20],
  [4, 20],
];

/**
 * The Record type demands a drawing for each BadgeShape, so a new shape without one does not
 * compile.
 */
const SHAPES: Record<BadgeShape, () => ReactNode> = {
  badge: () => polygon(around(6, 10), 3),
  star: () => polygon(around(10, 11, 5)),
  dot: () => <circle cx="12" cy="12" r="9" />,
  taegeuk: () => (
    <>
      <circle cx="12" cy="12" r="9" opacity="0.45" />
      <path d="M3 12a9 9 0 0 1 18 0a4.5 4.5 0 0 1-9 0a4.5 4.5 0 0 0-9 0z" />
    </>
  ),
  heart: () => (
    <path d="M12 20.5C5 15.5 2.5 12 2.5 8.6a4.9 4.9 0 0 1 9.5-1.7a4.9 4.9 0 0 1 9.5 1.7c0 3.4-2.5 6.9-9.5 11.9z" />
  ),
  note: () => <path d="M9 3.5l11-1.5v13.5a3.5 3 0 1 1-2.5-2.9V7l-6 .9v10.6a3.5 3 0 1 1-2.5-2.9z" />,
  block: () => polygon(SQUARE, 1),
  diamond: () => polygon(around(4, 11)),
  tri: () => polygon(around(3, 11)),
  stamp: () => polygon(around(24, 10.5, 8.8), 0.6),
  crown: () => polygon(CROWN, 1),
};

/** The sign of a theme. It turns towards the pointer within the tiles. */
export function ThemeBadge({ shape }: { shape: BadgeShape }) {
  const badge = useRef<HTMLSpanElement>(null);
  // What followPointer returns becomes the effect's cleanup, run when the badge goes away.
  useEffect(() => (badge.current ? followPointer(badge.current) : undefined), []);
  return (
    <span ref={badge} className="look-badge" data-shape={shape} aria-hidden>
      <svg viewBox="0 0 24 24" aria-hidden>
        {SHAPES[shape]()}
      </svg>
    </span>
  );
}
