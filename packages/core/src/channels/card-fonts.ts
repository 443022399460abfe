import type { Rights } from './rights.ts';

export interface CardFontRequests {
  /** Fetches files of one font, named as in its package, from the packages' registry. */
  'fonts:fetch': (files: string[]) => Uint8Array[];
}

export const rights: Rights<CardFontRequests> = { 'fonts:fetch': 'operate' };
