import type { Box } from '../../pan-zoom/index.ts';

const SVG = 'http://www.w3.org/2000/svg';
const CORNER = 12;

/** The way from a card's right side to the left side of a card below it in the tree, along a trunk that siblings share. */
export function linePath(from: Box, to: Box): string {
  const [x1, y1, x2, y2] = [from.x + from.w, from.y + from.h / 2, to.x, to.y + to.h / 2].map(
    (at) => Math.round(at * 2) / 2,
  ) as [number, number, number, number];
  const trunk = (x1 + x2) / 2;
  const way = y2 - y1;
  const round = Math.min(CORNER, Math.abs(way) / 2, Math.abs(x2 - x1) / 2);
  if (round < 1) return `M${x1} ${y1}L${x2} ${y2}`;
  const [inX, outX] = x2 >= x1 ? [trunk - round, trunk + round] : [trunk + round, trunk - round];
  const turn = way > 0 ? round : -round;
  return `M${x1} ${y1}H${inX}Q${trunk} ${y1} ${trunk} ${y1 + turn}V${y2 - turn}Q${trunk} ${y2} ${outX} ${y2}H${x2}`;
}

/** A drawing of many pieces with one path for each of a few kinds: its class, and after a slash its colour's name. */
export class Drawing {
  private readonly group: SVGElement;
  private readonly paths = new Map<string, SVGPathElement>();

  constructor(group: SVGElement) {
    this.group = group;
  }

  draw(pieces: ReadonlyMap<string, string[]>): void {
    for (const [kind, parts] of pieces) {
      let path = this.paths.get(kind);
      if (!path) {
        path = document.createElementNS(SVG, 'path');
        const [name, color] = kind.split('/') as [string, string?];
        path.setAttribute('class', name);
        if (color) path.style.setProperty('--own', `var(--c-${color})`);
        this.group.append(path);
        this.paths.set(kind, path);
      }
      path.setAttribute('d', parts.join(''));
    }
    for (const [kind, path] of this.paths) if (!pieces.has(kind)) path.removeAttribute('d');
  }
}
