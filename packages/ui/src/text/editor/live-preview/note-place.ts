import { Facet } from '@codemirror/state';

export interface NotePlace {
  /** The set in which relative pictures and linked sources are looked up. */
  set?: string;
  /** The text is the user's own. In any other, pictures of the web wait for a click. It may change while the text is shown. */
  webImages?: boolean;
  /** Another way to find a relative picture's address. */
  imageAddress?: (source: string) => Promise<string | null | undefined>;
}

/** Where an editor's text belongs, for what it shows from outside. */
export const notePlace = Facet.define<NotePlace, NotePlace>({ combine: ([first]) => first ?? {} });
