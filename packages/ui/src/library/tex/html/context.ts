/** What a control sequence stands for. */
export interface Macro {
  body: string;
  /** How many arguments it takes. */
  count: number;
  /** The value of the first argument where that is optional and left out. */
  fallback?: string;
  /** Its body names a command as that was before any definition, and is not expanded again. */
  isPrimitive?: boolean;
}

export interface Theorem {
  label: string;
  counter: string;
  star: boolean;
}

export interface TexHeading {
  level: number;
  title: string;
  id: string;
}

/** What TeX itself would print. It follows the document's language, not the interface's: cards count their places in it. */
export const NAMES = {
  en: { fig: 'Figure', tab: 'Table', alg: 'Algorithm', abstract: 'Abstract', proof: 'Proof', references: 'References' },
  zh: { fig: '图', tab: '表', alg: '算法', abstract: '摘要', proof: '证明', references: '参考文献' },
};

/** All that one conversion gathers. */
export interface TexContext {
  /** By control sequence, with its backslash. */
  macros: Map<string, Macro>;
  /** HTML that stands in the text as placeholders while the rest is converted. Formulas are set last. */
  ph: (string | (() => string))[];
  labels: Map<string, string>;
  footnotes: string[];
  counters: { sec: number[]; own: Map<string, { prefix: string; count: number }>; bib: number };
  /** The kind of section that a counter begins anew in, by its name. */
  within: Map<string, string>;
  theorems: Map<string, Theorem>;
  headings: TexHeading[];
  /** The number that a label at this place would stand for. */
  current?: string;
  /** The kind of float that a caption here belongs to. */
  float?: 'fig' | 'tab' | 'alg';
  names: typeof NAMES.en;
  hasChapters: boolean;
  inAppendix: boolean;
  /** Equations here share a number, and have letters of their own. */
  subequations?: { number: string; count: number };
  /** How deep the groups and environments around this place are nested. */
  depth: number;
  /** Makes the HTML of a formula. */
  typeset(tex: string, display: boolean): string;
}

export const createContext = (typeset: TexContext['typeset']): TexContext => ({
  macros: new Map(),
  ph: [],
  labels: new Map(),
  footnotes: [],
  counters: { sec: [], own: new Map(), bib: 0 },
  within: new Map(),
  theorems: new Map(),
  headings: [],
  names: NAMES.en,
  hasChapters: false,
  inAppendix: false,
  depth: 0,
  typeset,
});
