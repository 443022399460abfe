import type { Rights } from './rights.ts';

/** What the script in a web page needs to know for translating. */
export interface PageTranslating {
  /** The origin whose pages are translated; empty while translation is off. */
  origin: string;
  lang: string;
  engine: string;
  only: boolean;
  dim: boolean;
  hover: boolean;
  /** Sizes are in percent. Null while subtitles are not translated. */
  subtitles: { face: string; font: number; box: number } | null;
}

/** A passage of a page. Without a quote it is the picture at `start`. */
export interface PagePassage {
  start: number;
  end: number;
  quote?: string;
}

export interface PageMark extends PagePassage {
  /** Key of the card. */
  card: string;
  /** As CSS writes it. */
  color: string;
}

/** What is selected, in its order. A line end in a text ends a paragraph. */
export type SelectedPiece = string | { tex: string; display: boolean } | { code: string };

export interface PageSelection extends PagePassage {
  pieces: SelectedPiece[];
  /** As shares of the page's viewport. */
  x: number;
  top: number;
  bottom: number;
}

export type PageOrder =
  /** Holds for every frame, also those to come. */
  | { configure: PageTranslating }
  | { fill: { id: string; text: string | null; error?: true }[] }
  /** A page that has been given marks also tells what is selected. */
  | { mark: PageMark[] }
  | { reveal: PagePassage }
  | { deselect: true }
  /** Pauses sound and video in every frame. */
  | { pause: true };

/** A page's process may have been taken over, so none of this is sure to be of its type. */
export interface PageMessage {
  /** Texts to translate. */
  items?: unknown;
  hover?: boolean;
  sub?: boolean;
  /** There is a new document. */
  ready?: true;
  selection?: PageSelection | null;
  /** The card whose mark was clicked. */
  card?: string;
  /** How many characters stand before the picture under a right click. */
  picture?: number;
  /** What was to be revealed is not in the page. */
  missing?: true;
}

export interface PageScriptRequests {
  /** `frame` is that of the message being answered; without it, the main frame. */
  'pageScript:tell': (guest: number, order: PageOrder, frame?: number) => void;
  /** A picture that the page has loaded, as a data address. */
  'pageScript:picture': (guest: number, url: string) => string;
}

export const rights: Rights<PageScriptRequests> = {
  'pageScript:tell': 'never',
  'pageScript:picture': 'never',
};

export interface PageScriptEvents {
  'pageScript:message': [guest: number, message: PageMessage, frame: number];
}
