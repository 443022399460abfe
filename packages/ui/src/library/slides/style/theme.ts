import { type Entries, type Relationships, readPart, relatedPath } from '../xml/parts.ts';
import { attribute, child, children, descendant, type Maybe } from '../xml/xml.ts';

export interface Theme {
  /** Six hex digits by the scheme's names. */
  colors: Record<string, string>;
  major: string;
  minor: string;
  /** Which of the colours text and background take; a dark deck turns them round. */
  colorMap: Record<string, string>;
  /** The fills and lines that shapes and backgrounds refer to by number. */
  formats?: Element;
  /** Where the pictures of those fills are. */
  rels?: Relationships;
}

export const DEFAULT_THEME: Theme = {
  colors: {
    dk1: '000000',
    lt1: 'FFFFFF',
    dk2: '44546A',
    lt2: 'E7E6E6',
    accent1: '4472C4',
    accent2: 'ED7D31',
    accent3: 'A5A5A5',
    accent4: 'FFC000',
    accent5: '5B9BD5',
    accent6: '70AD47',
    hlink: '0563C1',
    folHlink: '954F72',
  },
  major: 'Calibri Light',
  minor: 'Calibri',
  colorMap: { bg1: 'lt1', tx1: 'dk1', bg2: 'lt2', tx2: 'dk2' },
};

/** The theme that a part refers to, with defaults for what it leaves out. */
export function pptxTheme(entries: Entries, rels: Relationships): Theme {
  const part = readPart(entries, relatedPath(rels, 'theme'));
  const root = part?.root;
  const colors = { ...DEFAULT_THEME.colors };
  for (const entry of children(descendant(root, 'clrScheme'))) {
    const hex = attribute(child(entry, 'srgbClr'), 'val') ?? attribute(child(entry, 'sysClr'), 'lastClr');
    if (hex) colors[entry.localName] = hex;
  }
  const font = (name: string) => attribute(child(descendant(root, name), 'latin'), 'typeface');
  return {
    colors,
    major: font('majorFont') || DEFAULT_THEME.major,
    minor: font('minorFont') || DEFAULT_THEME.minor,
    colorMap: DEFAULT_THEME.colorMap,
    formats: descendant(root, 'fmtScheme'),
    rels: part?.rels,
  };
}

export function withColorMap(theme: Theme, mapping: Maybe): Theme {
  const names = [...(mapping?.attributes ?? [])].map(({ name, value }) => [name, value]);
  return { ...theme, colorMap: { ...theme.colorMap, ...Object.fromEntries(names) } };
}

/** Fonts with others of the same metrics, so that lines break where they do in the deck. */
const STACKS = new Map([
  ['Calibri', "Calibri, Carlito, 'Helvetica Neue', Arial"],
  ['Calibri Light', "'Calibri Light', Calibri, Carlito, 'Helvetica Neue', Arial"],
  ['Cambria', 'Cambria, Caladea, Georgia, serif'],
  ['Cambria Math', "'Cambria Math', 'STIX Two Math', serif"],
  ['Arial', 'Arial, Helvetica'],
  ['Times New Roman', "'Times New Roman', Times, serif"],
  ['Segoe UI', "'Segoe UI', 'Helvetica Neue', Arial"],
  ['Aptos', "Aptos, 'Helvetica Neue', Arial"],
]);

/** The CSS font families for a typeface; they can stand in a style attribute as they are. */
export function pptxFontStack(typeface: string | undefined, theme: Theme): string {
  const written = typeface || '+mn-lt';
  const named = written.startsWith('+mj') ? theme.major : written.startsWith('+mn') ? theme.minor : written;
  const name = named.replace(/["';\\&<>\p{Cc}]/gu, '');
  return `${STACKS.get(name) ?? `'${name}'`}, var(--card-font, sans-serif)`;
}
