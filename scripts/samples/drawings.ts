import { readFileSync } from 'node:fs';
import sharp from 'sharp';

export const drawingFile = (name: string): URL => new URL(`../../samples/drawings/${name}.svg`, import.meta.url);

/** A drawing without words, which every language shows. */
export const drawing = (name: string): string => readFileSync(drawingFile(name), 'utf8');

/** Its width and height. */
export function sizeOf(svg: string): [number, number] {
  const [, width, height] = /viewBox="0 0 ([\d.]+) ([\d.]+)"/.exec(svg) ?? [];
  if (!width || !height) throw new Error('A drawing needs a viewBox that begins at 0 0');
  return [Number(width), Number(height)];
}

/** For formats without drawings. */
export async function drawingPng(name: string): Promise<Uint8Array> {
  const svg = drawing(name);
  const width = 1000;
  const density = (72 * width) / sizeOf(svg)[0];
  return sharp(Buffer.from(svg), { density }).resize(width).png({ palette: true, colours: 64, dither: 0 }).toBuffer();
}

const IMAGE = /^!\[([^\]]*)\]\(([\w-]+)\)$/gm;

/** Puts the address of each drawing in the place of its name. */
export const withDrawings = (markdown: string, address: (name: string) => string): string =>
  markdown.replace(IMAGE, (_, label: string, name: string) => `![${label}](${address(name)})`);

/** The names of the drawings that a text shows. */
export const drawingsIn = (markdown: string): string[] => [
  ...new Set(markdown.matchAll(IMAGE).map(([, , name]) => name!)),
];
