/** Colours of a generated cover, from the sky to what is nearest. */
export interface CoverPalette {
  id: string;
  name: () => string;
  /** Top and bottom. */
  sky: readonly [string, string];
  sun: string;
  /** From the farthest layer to the nearest. */
  layers: readonly [string, string, string, string];
  /** Fine lines and lights. */
  line: string;
}

export const COVER_W = 480;
export const COVER_H = 320;

/** What every generated cover begins with: its gradients and filters, and the sky. */
export const coverSvgDefs = ({ sky, sun }: Pick<CoverPalette, 'sky' | 'sun'>): string =>
  [
    '<defs>',
    `<linearGradient id="sky" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="${sky[0]}"/>`,
    `<stop offset="1" stop-color="${sky[1]}"/></linearGradient>`,
    `<radialGradient id="glow"><stop offset="0" stop-color="${sun}" stop-opacity="0.9"/>`,
    `<stop offset="1" stop-color="${sun}" stop-opacity="0"/></radialGradient>`,
    '<filter id="blur" x="-30%" y="-30%" width="160%" height="160%"><feGaussianBlur stdDeviation="9"/></filter>',
    '<filter id="soft"><feGaussianBlur stdDeviation="2.5"/></filter>',
    `</defs><rect width="${COVER_W}" height="${COVER_H}" fill="url(#sky)"/>`,
  ].join('');

export const coverSvg = (palette: CoverPalette, drawing: string): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${COVER_W} ${COVER_H}" width="${COVER_W}" height="${COVER_H}">${coverSvgDefs(palette)}${drawing}</svg>`;

export const svgUrl = (svg: string): string => `data:image/svg+xml,${encodeURIComponent(svg)}`;
