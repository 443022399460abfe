import { rounded } from '../xml/xml.ts';

/** A piece of a shape's outline, in points from the shape's upper left corner. */
export interface Path {
  d: string;
  noFill?: boolean;
  noStroke?: boolean;
}

export interface Geometry {
  paths: Path[];
  /** How far the text stays from the top, right, bottom and left edge, in points. */
  textInsets?: number[];
}

/** SVG path data from a template whose values are numbers. */
export const path = (commands: TemplateStringsArray, ...values: number[]): string =>
  String.raw(commands, ...values.map(rounded));

/** A closed polygon through x, y, x, y and so on. */
export const polygon = (...coordinates: number[]): string => `M${coordinates.map(rounded).join(' ')}Z`;

export const radians = (degrees: number): number => (degrees * Math.PI) / 180;

/** Where a ray from an ellipse's centre meets it, counted from that centre. */
export function onEllipse(rx: number, ry: number, degrees: number): [x: number, y: number] {
  const angle = Math.atan2(rx * Math.sin(radians(degrees)), ry * Math.cos(radians(degrees)));
  return [rx * Math.cos(angle), ry * Math.sin(angle)];
}

/** The commands of an arc whose start is the current point; in two halves, since one can't draw a whole ellipse. */
export function arc(cx: number, cy: number, rx: number, ry: number, start: number, sweep: number): string {
  const to = (degrees: number) => {
    const [x, y] = onEllipse(rx, ry, degrees);
    return path`A${rx} ${ry} 0 0 ${sweep > 0 ? 1 : 0} ${cx + x} ${cy + y}`;
  };
  return to(start + sweep / 2) + to(start + sweep);
}
