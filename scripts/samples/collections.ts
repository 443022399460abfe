/** What a source is made as; its text stands in a file of the same key. */
type Kind = 'epub' | 'docx' | 'xlsx' | 'pdf' | 'pptx' | 'html' | 'md' | 'ipynb' | 'tex' | 'txt' | 'lrc';
/** These are drawn or played, and take at most some words from `set.yaml`. */
type Made = 'wav' | 'inkcanvas' | 'inkbook';

export interface SourceEntry {
  /** Under which `set.yaml` gives its name. Two may share one, as a tune and its words do. */
  key: string;
  kind: Kind | Made;
}

/** The collections in the order in which they are added, with their sources in reading order. */
export const collections: Record<string, SourceEntry[]> = {
  tea: [
    { key: 'book', kind: 'epub' },
    { key: 'brewing', kind: 'docx' },
    { key: 'table', kind: 'xlsx' },
  ],
  bridges: [
    { key: 'bridges', kind: 'pdf' },
    { key: 'wind', kind: 'pptx' },
    { key: 'rope', kind: 'tex' },
  ],
  music: [
    { key: 'staff', kind: 'html' },
    { key: 'tune', kind: 'wav' },
    { key: 'tune', kind: 'lrc' },
    { key: 'notebook', kind: 'inkbook' },
    { key: 'plan', kind: 'txt' },
  ],
  sky: [
    { key: 'nights', kind: 'md' },
    { key: 'chart', kind: 'inkcanvas' },
    { key: 'moon', kind: 'ipynb' },
  ],
};

/** The name of a source's text; undefined for one that has none. */
export const textFile = ({ key, kind }: SourceEntry): string | undefined => {
  if (kind === 'wav' || kind === 'inkcanvas' || kind === 'inkbook') return undefined;
  return ['tex', 'txt', 'lrc'].includes(kind) ? `${key}.${kind}` : `${key}.md`;
};
