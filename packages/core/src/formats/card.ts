import { WORD_FIELDS } from './card-fields.ts';

/** A rectangle on a page, [x, y, width, height] as fractions of the page from its top-left corner. */
export type PageRect = [x: number, y: number, w: number, h: number];

export interface PdfAnchor {
  type: 'pdf';
  /** Counted from 1. */
  page: number;
  rects: PageRect[];
  quote?: string;
  /** The further pages of an excerpt that spans several. */
  more?: { page: number; rects: PageRect[] }[];
}

/** A region of a canvas, or with `page` of one notebook page. */
export interface InkAnchor {
  type: 'ink';
  rect: PageRect;
  page?: string | number;
}

export interface DocAnchor {
  type: 'doc';
  section: string | number;
  /** Character offsets in the section's text. */
  start: number;
  end: number;
  quote?: string;
  /** In a web link: the page, when it is not the link's own. */
  url?: string;
}

export interface MediaAnchor {
  type: 'media';
  /** Seconds. */
  t: number;
  t2?: number;
}

/**
 * Where an excerpt lies inside its source. Files keep whatever their reader stored,
 * so check `type` before using the rest.
 */
export type CardAnchor = PdfAnchor | InkAnchor | DocAnchor | MediaAnchor;

/** A further excerpt joined into a card; keys that are not known here are kept. */
export interface CardPart {
  excerpt?: string;
  /** Relative to the set folder. */
  image?: string;
  source?: string;
  anchor?: CardAnchor;
  [key: string]: unknown;
}

export interface CardLink {
  /** The linked card's key. */
  to: string;
  /** A built-in relation code, or the key of a relation card. */
  v: string;
  /** The link's stage. */
  st?: string;
}

/** What a card copied from another set was cut from there. */
export interface CardOrigin {
  set: string;
  source: string;
  anchor?: CardAnchor;
}

export interface Card {
  id: string;
  set: string;
  /** `excerpt`, `topic` or a word of another version, which is kept. */
  kind: string;
  title?: string;
  excerpt?: string;
  note: string;
  color?: string;
  tags: string[];
  /** Path of the source inside the set. */
  source?: string;
  anchor?: CardAnchor;
  /** Path of the picture inside the set. */
  image?: string;
  parts?: CardPart[];
  origin?: CardOrigin;
  links?: CardLink[];
  relation?: true;
  rel?: string;
  attrs?: Record<string, unknown>;
  created: string;
  updated?: string;
  /** Front-matter keys that this version does not know, in their order. */
  extra?: Record<string, unknown>;
}

/**
 * What is known of a card whose text need not be there. One without a title has as much of it as names the card. Merged
 * parts have none, and anchors tell the page or section only.
 */
export type CardHead = Omit<Card, 'note'> & { note?: string };

const LONGEST_NAME = 1000;
const noWords = Object.fromEntries(WORD_FIELDS.map((field) => [field, undefined]));

function anchorHead(anchor: CardAnchor): CardAnchor {
  if (anchor.type === 'pdf') return { type: 'pdf', page: anchor.page, rects: [] };
  return 'quote' in anchor ? { ...anchor, quote: undefined } : anchor;
}

const withHead = <Piece extends { anchor?: CardAnchor }>(piece: Piece): Piece =>
  piece.anchor ? { ...piece, anchor: anchorHead(piece.anchor) } : piece;

export function cardHead(card: Card): CardHead {
  const { title, excerpt, note, parts, origin } = card;
  const name = excerpt ? { excerpt: excerpt.slice(0, LONGEST_NAME) } : { note: note.slice(0, LONGEST_NAME) };
  const head: CardHead = {
    ...withHead(card),
    ...noWords,
    ...(title ? { title } : name),
    parts: parts?.map(({ excerpt: _, ...part }) => withHead(part)),
    origin: origin && withHead(origin),
  };
  // Made anew, since a piece of a text keeps all of it in memory.
  return JSON.parse(JSON.stringify(head));
}

/** The fields that stand in a card file's front matter: all but those of its place and its body. */
export type CardKey = Exclude<keyof Card, 'set' | 'excerpt' | 'note' | 'extra'>;

/** Which of them hold a text. */
export const CARD_KEYS: { [Key in CardKey]-?: Required<Card>[Key] extends string ? 'text' : 'structure' } = {
  id: 'text',
  kind: 'text',
  title: 'text',
  color: 'text',
  tags: 'structure',
  source: 'text',
  anchor: 'structure',
  image: 'text',
  parts: 'structure',
  origin: 'structure',
  links: 'structure',
  relation: 'structure',
  rel: 'text',
  attrs: 'structure',
  created: 'text',
  updated: 'text',
};

/** The key by which cards refer to each other and the engine holds them. */
export const cardKey = (card: { set: string; id: string }): string => `${card.set}/${card.id}`;

/** The card's file, relative to the library root. */
export const cardPath = (card: { set: string; id: string }): string => `${card.set}/cards/${card.id}.md`;
