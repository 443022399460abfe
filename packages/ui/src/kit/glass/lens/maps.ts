// Pictures that tell a filter where to bend: red and green shift the backdrop, blue is the light on the rim.
import { clamp } from '../motion/index.ts';

/** The signed distance of a point to an outline; negative inside. */
export type Outline = (x: number, y: number) => number;

export interface LensMap {
  url: string;
  scale: number;
}

const ramp = (value: number, degrees: number) => {
  const from = Math.cos((degrees * Math.PI) / 180);
  return clamp((value - from) / (1 - from));
};

const roundedBox =
  (centreX: number, centreY: number, width: number, height: number, radius: number): Outline =>
  (x, y) => {
    const [dx, dy] = [Math.abs(x - centreX) - width / 2 + radius, Math.abs(y - centreY) - height / 2 + radius];
    return (dx > 0 && dy > 0 ? Math.sqrt(dx * dx + dy * dy) : Math.max(dx, dy)) - radius;
  };

/** `paint` gives a point's colour, or the distance for which the points to its right keep the ground. */
export function picture(
  width: number,
  height: number,
  density: number,
  ground: string,
  paint: (x: number, y: number) => number[] | number,
): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: width * density, height: height * density });
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  context.fillStyle = ground;
  context.fillRect(0, 0, canvas.width, canvas.height);
  const image = context.getImageData(0, 0, canvas.width, canvas.height);
  for (let row = 0; row < image.height; row++)
    for (let column = 0; column < image.width; column++) {
      const found = paint((column + 0.5) / density, (row + 0.5) / density);
      if (typeof found === 'number') column += Math.floor(found * density);
      else image.data.set(found, (row * image.width + column) * 4);
    }
  context.putImageData(image, 0, 0);
  return canvas.toDataURL();
}

/** The shift is full at the outline and ends `bezel` further in, along a circle's profile. Light falls from above and below. */
export function displacementMap(
  width: number,
  height: number,
  dist: Outline,
  bezel: number,
  shift: number,
  density: number,
): LensMap {
  const scale = 2.02 * shift;
  const reach = Math.max(bezel, 8);
  const url = picture(width, height, density, 'rgb(128 128 0)', (x, y) => {
    const depth = -dist(x, y);
    if (depth <= -1 || depth >= reach) return Math.max(-1 - depth, depth - reach);
    const [dx, dy] = [dist(x + 0.25, y) - dist(x - 0.25, y), dist(x, y + 0.25) - dist(x, y - 0.25)];
    const length = Math.hypot(dx, dy) || 1;
    const [nx, ny] = [dx / length, dy / length];
    const [q, edge] = [clamp(depth / bezel), clamp(depth)];
    const moved = (255 * shift * (1 - Math.sqrt(q * (2 - q)))) / scale;
    const line = (edge < 1 ? 0.25 : 0) + 0.75 * (1 - edge);
    const light = line * ramp(Math.abs(ny), 80) + (1 - clamp(depth / 8)) * 0.075 * ramp(Math.abs(ny), 52);
    return [127.5 - moved * nx, 127.5 - moved * ny, 255 * clamp(light)].map(Math.round);
  });
  return { url, scale };
}

/** For a rounded box. Small ones are drawn three times as fine. */
export function bezelDisplacementMap(width: number, height: number, radius: number): LensMap {
  const side = Math.min(width, height);
  const outline = roundedBox(width / 2, height / 2, width, height, radius);
  const [bezel, shift] = [Math.min(18, side * 0.34), Math.min(22, side * 0.36)];
  return displacementMap(width, height, outline, bezel, shift, width * height < 6000 ? 3 : 1);
}
