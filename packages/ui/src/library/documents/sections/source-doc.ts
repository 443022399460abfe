/** An entry of a document's contents. */
export interface TocItem {
  title: string;
  /** Index of the section that it belongs to. */
  section: number;
  /** Id of an element in that section. */
  target?: string;
  /** A character of the section's text. */
  at?: number;
  children: TocItem[];
}

export interface DocSection {
  title: string;
  /**
   * A detached element of the class `doc-section`, whose `data-section` is its index. It belongs to all who read the
   * document: show a copy.
   */
  el: HTMLElement;
}

/** A source as texts to be read: what every kind of document is turned into. */
export interface SourceDoc {
  /** In reading order; at least one. */
  sections: DocSection[];
  toc: TocItem[];
  /** A `book` may be read page by page; a `grid` is as wide as its tables. Otherwise it is a column of text. */
  layout?: 'book' | 'grid';
  /**
   * Makes ready what only the sections behind the first may need, such as the typesetter. Whoever reads those waits for it.
   */
  readyRest?(): Promise<unknown>;
  /** Frees what the document holds outside of itself. */
  dispose(): void;
}
