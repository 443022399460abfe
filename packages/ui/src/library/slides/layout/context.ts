import type { Deck, Slide } from '../deck/deck.ts';
import type { Theme } from '../style/theme.ts';
import type { Relationships } from '../xml/parts.ts';
import { type Maybe, rounded } from '../xml/xml.ts';

export const EMU_PER_POINT = 12_700;
export const DEFAULT_LINE_WIDTH = 12_700;

/** What the shapes of one part are drawn with. */
export interface Context {
  deck: Deck;
  slide: Slide;
  theme: Theme;
  W: number;
  H: number;
  /** Of the part that the shapes stand in: the slide, its layout, its master or a diagram. */
  rels: Relationships;
  /** The last bullet number of each level, in the text body that is being written. */
  num: Map<number, number>;
  /** The properties of the enclosing group, whose fill a shape may take. */
  group?: Element;
  image(blipFill: Maybe): string | undefined;
  /** CSS lengths that grow and shrink with the slide. */
  emu(length: number): string;
  pt(length: number): string;
  /** Gives each shape a higher layer than the one before, so that the HTML can be in reading order. */
  nextLayer(): number;
}

export function createContext(deck: Deck, slide: Slide): Context {
  const emu = (length: number) => `${rounded((100 * length) / deck.W)}cqw`;
  let layer = 0;
  return {
    deck,
    slide,
    theme: slide.theme,
    W: deck.W,
    H: deck.H,
    rels: slide.rels,
    num: new Map(),
    image(blipFill) {
      return deck.pictures.address(blipFill, this.rels);
    },
    emu,
    pt: (length) => emu(length * EMU_PER_POINT),
    nextLayer: () => ++layer,
  };
}

/** A style attribute's text from declarations, of which some may be absent. */
export const styleOf = (...declarations: (string | false | 0 | undefined)[]): string =>
  declarations.filter(Boolean).join(';');

/** Any text as a CSS string that can stand in a style attribute. */
export const cssString = (text: string): string =>
  `'${text.replace(/[\p{Cc}"'\\&<>;]/gu, (sign) => `\\${sign.charCodeAt(0).toString(16)} `)}'`;
