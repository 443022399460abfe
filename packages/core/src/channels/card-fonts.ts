import type { Rights } from './rights.ts';

export interface CardFontRequests {
  /** Fetches files of one font, named as in its package, from the packages' registry. */
  'fonts:fetch': (files: string[]) => Uint8Array[];
  /** Ends what this page has fetched. */
  'fonts:cancel': () => void;
}

export interface CardFontEvents {
  /** How much is here, from 0 to 1. */
  'fonts:progress': [part: number];
}

export const rights: Rights<CardFontRequests> = { 'fonts:fetch': 'operate', 'fonts:cancel': 'operate' };
