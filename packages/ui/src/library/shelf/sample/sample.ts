/** A card of the sample's map with what hangs under it. */
export interface SampleCard {
  title?: string;
  /** Stands in the source with these words. */
  excerpt?: string;
  /** Not a quotation. */
  formula?: string;
  note?: string;
  color?: string;
  picture?: true;
  below?: SampleCard[];
}

export interface Sample {
  name: string;
  fileName: string;
  text: string;
  cards: SampleCard[];
}

/** Stands in every language's text. */
export const FORMULA = '$$I \\propto \\frac{1}{\\lambda^4}$$';
