/** The converter keeps highlights but no colours, so a colour travels as a highlight of this name. */
const NAME = 'ink-';
const MOST_COLORS = 40;
const COLOR = /<w:color [^>]*?w:val="([\dA-Fa-f]{6})"[^>]*\/>(?!(?:(?!<\/w:rPr>).)*<w:highlight)/gs;

/** Some programs write a highlight as the shading of its words. */
const SHADING = /<w:shd [^>]*?w:fill="([\dA-Fa-f]{6})"[^>]*\/>/g;

/** Black, white and greys are left to the theme. */
function isColorful(hex: string): boolean {
  const channels = [0, 2, 4].map((at) => Number.parseInt(hex.slice(at, at + 2), 16));
  return Math.max(...channels) - Math.min(...channels) > 70;
}

/** Marks the coloured words of a text, and adds their colours to the set. */
export const markColors = (xml: string, colors: Set<string>): string =>
  xml
    .replace(SHADING, (all, hex: string) => (isColorful(hex) ? '<w:highlight w:val="yellow"/>' : all))
    .replace(COLOR, (all, hex: string) => {
      if (!isColorful(hex) || all.includes('"hyperlink"') || (colors.size >= MOST_COLORS && !colors.has(hex)))
        return all;
      colors.add(hex);
      return `<w:highlight w:val="${NAME}${hex}"/>`;
    });

export const colorStyles = (colors: Set<string>): string[] => [
  ...[...colors].map((hex) => `highlight[color='${NAME}${hex}'] => span.word-ink[style='--ink:#${hex}']`),
  'highlight => mark',
];
