import type { Rights } from './rights.ts';

export type KeyMod = 'alt' | 'control' | 'meta' | 'shift';

export interface CdpMouse {
  kind: 'move' | 'down' | 'up' | 'wheel';
  x: number;
  y: number;
  button?: 'left' | 'right' | 'middle';
  clicks?: number;
  dx?: number;
  dy?: number;
  mods?: KeyMod[];
}

export interface CdpKey {
  kind: 'down' | 'up';
  /** As the DOM names it. */
  key: string;
  code?: string;
  mods?: KeyMod[];
}

export type EditCommand = 'copy' | 'cut' | 'selectAll' | 'undo' | 'redo';

export interface GuestPaste {
  text: string;
  html: string;
  image?: { name: string; type: string; bytes: Uint8Array };
}

/** What a person does in a guest's view. Points are in the view's CSS pixels. */
export type GuestInput =
  | { mouse: CdpMouse }
  | { key: CdpKey }
  /** What an input method shows before it commits. */
  | { composing: string }
  | { text: string }
  | { paste: GuestPaste }
  /** Files from the desktop, by their paths. */
  | { drop: { x: number; y: number; files: string[] } }
  | { command: EditCommand }
  /** In the open drop-down list. */
  | { choose: number }
  /** In the open picker of a date, a time or a colour. */
  | { pick: string }
  | { leaveFullScreen: true };

export type GuestOrder =
  | { load: string }
  | { go: -1 | 1 }
  /** Returns to the nearest entry of its history with this address, or else loads it. */
  | { revisit: string }
  | { reload: { ignoreCache?: boolean } }
  | { stop: true }
  | { zoom: number }
  | { answer: { accepted: boolean; text?: string; password?: string } }
  | { close: true };

/** Where a view stands in its window, in CSS pixels. */
export interface GuestRoom {
  x: number;
  y: number;
  width: number;
  height: number;
  scale: number;
  viewport: { width: number; height: number };
  /** Something of the application lies above it. */
  covered: boolean;
}

export interface GuestQuestion {
  kind: 'alert' | 'confirm' | 'prompt' | 'beforeunload' | 'login' | 'downloads';
  url: string;
  message: string;
  preset: string;
}

export interface GuestStatus {
  url: string;
  title: string;
  /** The site's icon as a `data:` address, or empty. */
  icon: string;
  loading: boolean;
  canBack: boolean;
  canForward: boolean;
  zoom: number;
  /** Such as `ERR_NAME_NOT_RESOLVED`; empty for a page that has loaded. */
  error: string;
  crashed: boolean;
  fullScreen: boolean;
  /** Somebody has done something in the document, which may want to be asked before it goes. */
  touched: boolean;
  question: GuestQuestion | null;
}

/** What lies under a right click. */
export interface GuestTarget {
  link: string;
  image: string;
  selection: string;
  editable: boolean;
}

export interface GuestOption {
  label: string;
  group: string;
  selected: boolean;
  disabled: boolean;
}

/** A field for a date, a time or a colour. */
export type GuestPicker = Record<'type' | 'value' | 'min' | 'max' | 'step', string>;

/** Points are in the view's CSS pixels, and null inside a frame, which does not know where it lies. */
export type GuestNews =
  | { status: GuestStatus }
  | { hover: { cursor: string; tooltip: string; link: string } }
  | { caret: { x: number; y: number } | null }
  | { menu: GuestTarget }
  | { list: GuestOption[]; at: { x: number; y: number } | null }
  | { picker: GuestPicker; at: { x: number; y: number } | null }
  | { copied: { text: string; html: string } }
  | { closed: { lost: boolean } };

export interface GuestMatches {
  /** Of the marked match, from 1. */
  index: number;
  count: number;
}

/** A window reaches only its own guests. */
export interface GuestRequests {
  /** A blank page of the built-in browser; it ends with the asking page. */
  'guest:open': () => number;
  'guest:status': (guest: number) => GuestStatus;
  'guest:order': (guest: number, order: GuestOrder) => void;
  /** Where leaving the page would lose something, the user is asked, or else the answer is false. */
  'guest:mayLeave': (guest: number, asks: boolean) => boolean;
  /** Null hides it. */
  'guest:show': (guest: number, room: GuestRoom | null) => void;
  'guest:input': (guest: number, input: GuestInput) => void;
  /** Marks the words in the page and moves by `step` among them; no words end the search. */
  'guest:find': (guest: number, words: string, step: -1 | 0 | 1) => GuestMatches;
  'guest:selection': (guest: number) => string;
  /** The oldest frame that was not yet confirmed has been painted. */
  'guest:painted': (guest: number) => void;
}

export const rights: Rights<GuestRequests> = {
  'guest:open': 'never',
  'guest:status': 'never',
  'guest:order': 'never',
  'guest:mayLeave': 'never',
  'guest:show': 'never',
  'guest:input': 'never',
  'guest:find': 'never',
  'guest:selection': 'never',
  'guest:painted': 'never',
};

export interface GuestEvents {
  'guest:news': [guest: number, news: GuestNews];
  'guest:frame': [guest: number, jpeg: Uint8Array];
}
