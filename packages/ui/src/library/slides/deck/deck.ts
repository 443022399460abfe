import { tx } from '@lumivane/core/i18n';
import { pptxTheme, type Theme, withColorMap } from '../style/theme.ts';
import { type Entries, type Part, readPart, readPartRels, relatedPath } from '../xml/parts.ts';
import { attribute, child, children, descendants, numberOf, relationshipId } from '../xml/xml.ts';
import { Pictures } from './pictures.ts';

export interface Deck {
  entries: Entries;
  pictures: Pictures;
  /** The size of a slide in EMU, the format's unit: 12700 make a point. */
  W: number;
  H: number;
  defaultTextStyle?: Element;
  /** The paths of the slides in their order. */
  slides: string[];
  /** Counts from 0; nothing for a slide whose file is missing or damaged. */
  slide(index: number): Slide | undefined;
}

export interface Slide extends Part {
  /** What the slide prints as its number. */
  number: number;
  layout?: Part;
  master?: Part;
  theme: Theme;
}

/** The smallest and largest side that the format allows. */
const side = (length: number): number => Math.min(51_206_400, Math.max(914_400, length));

/** Reads the list of slides; each of them is read when it is asked for. */
export function openDeck(entries: Entries): Deck {
  const main = readPart(entries, relatedPath(readPartRels(entries, ''), 'officeDocument') ?? 'ppt/presentation.xml');
  if (main?.root.localName !== 'presentation') throw new Error(tx('不是有效的 PowerPoint（.pptx）文件'));
  const { root, rels } = main;
  const slides = children(child(root, 'sldIdLst'), 'sldId').map(
    (id) => rels.get(relationshipId(id, 'id'))?.target ?? '',
  );
  const parts = new Map<string | undefined, Part | undefined>();
  const sharedPart = (path: string | undefined) => {
    if (!parts.has(path)) parts.set(path, readPart(entries, path));
    return parts.get(path);
  };
  const themes = new Map<Part | undefined, Theme>();
  return {
    entries,
    pictures: new Pictures(entries),
    W: side(numberOf(child(root, 'sldSz'), 'cx') ?? 9_144_000),
    H: side(numberOf(child(root, 'sldSz'), 'cy') ?? 6_858_000),
    defaultTextStyle: child(root, 'defaultTextStyle'),
    slides,
    slide(index) {
      const part = readPart(entries, slides[index]);
      if (!part) return undefined;
      const layout = sharedPart(relatedPath(part.rels, 'slideLayout'));
      const master = sharedPart(relatedPath(layout?.rels, 'slideMaster'));
      const theme = themes.get(master) ?? pptxTheme(entries, master?.rels ?? rels);
      themes.set(master, theme);
      const overridden = (one?: Part) => child(one?.root, 'clrMapOvr', 'overrideClrMapping');
      const colorMap = overridden(part) ?? overridden(layout) ?? child(master?.root, 'clrMap');
      const number = index + (numberOf(root, 'firstSlideNum') ?? 1);
      return { ...part, number, layout, master, theme: withColorMap(theme, colorMap) };
    },
  };
}

export const shapeTree = (part: Part | undefined): Element | undefined => child(part?.root, 'cSld', 'spTree');

/** The text body of a slide's speaker notes, with the part that its links belong to. */
export function speakerNotes({ entries }: Deck, slide: Slide): (Part & { body: Element }) | undefined {
  const notes = readPart(entries, relatedPath(slide.rels, 'notesSlide'));
  const isBody = (shape: Element) => attribute(child(shape, 'nvSpPr', 'nvPr', 'ph'), 'type') === 'body';
  const body = child(descendants(notes?.root, 'sp').find(isBody), 'txBody');
  return notes && body && { ...notes, body };
}
