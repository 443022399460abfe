/** The converter keeps highlights, so hidden words travel as one of this name, whatever else they look like. */
const NAME = 'hidden';
export const HIDDEN_STYLE = `highlight[color='${NAME}'] => span.doc-hidden-text`;

const VANISH = /<w:vanish(?:\s+w:val="([^"]*)")?\s*\/>/;
/** The start or end of a paragraph, the style of one, or the start of a run with its look. */
const PIECE =
  /<w:p(?=[\s>])[^>]*>|<\/w:p>|<w:pStyle w:val="([^"]*)"|(<w:r(?=[\s>])[^>]*>)(?:<w:rPr>((?:(?!<w:rPrChange|<\/w:rPr>).)*)(?:<w:rPrChange.*?<\/w:rPrChange>)?<\/w:rPr>)?/gs;

/** Undefined where nothing is said about it. */
function isHidden(look: string): boolean | undefined {
  const found = VANISH.exec(look);
  return found ? !/^(?:0|false|off)$/.test(found[1] ?? '') : undefined;
}

/** Tells which styles hide their words; without a name, whether ordinary paragraphs do. */
function readStyles(xml: string): (id?: string) => boolean | undefined {
  const styles = new Map<string | undefined, { own?: boolean; parent?: string }>();
  for (const [style] of xml.matchAll(/<w:style\s.*?<\/w:style>/gs)) {
    const look = { own: isHidden(style), parent: /<w:basedOn w:val="([^"]*)"/.exec(style)?.[1] };
    styles.set(/w:styleId="([^"]*)"/.exec(style)?.[1] ?? '', look);
    if (/^[^>]*w:type="paragraph"/.test(style) && /^[^>]*w:default="(?:1|true)"/.test(style))
      styles.set(undefined, look);
  }
  return (id) => {
    let style = styles.get(id);
    for (let depth = 0; depth < 20 && style?.own === undefined && style?.parent; depth++)
      style = styles.get(style.parent);
    return style?.own;
  };
}

/** Marks the words that Word doesn't show: by themselves, or by the style of these letters or of their paragraph. */
export function markHidden(xml: string, styles = ''): string {
  if (!VANISH.test(xml) && !VANISH.test(styles)) return xml;
  const hides = readStyles(styles);
  const paragraphs: { style?: string }[] = [];
  return xml.replace(PIECE, (all: string, style?: string, run?: string, look = '') => {
    const paragraph = paragraphs.at(-1);
    if (all === '</w:p>') paragraphs.pop();
    // The first is the present one, another was the one before a recorded change.
    else if (style !== undefined && paragraph) paragraph.style ??= style;
    else if (!run && !all.endsWith('/>')) paragraphs.push({});
    if (!run || run.endsWith('/>')) return all;
    const ofLetters = /<w:rStyle w:val="([^"]*)"/.exec(look)?.[1];
    if (!(isHidden(look) ?? (ofLetters && hides(ofLetters)) ?? hides(paragraph?.style))) return all;
    return `${run}<w:rPr>${look.replace(/<w:(?:highlight|shd)\s[^>]*>/g, '')}<w:highlight w:val="${NAME}"/></w:rPr>`;
  });
}
