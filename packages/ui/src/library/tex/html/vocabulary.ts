const table = <T>(entries: Record<string, T>): Map<string, T> =>
  new Map(Object.entries(entries).flatMap(([names, value]) => names.split(' ').map((name) => [name, value] as const)));

/** Commands that stand for a piece of text. */
// biome-ignore format: one entry a line would hide the table
export const SYMBOLS = table({
  'ldots dots textellipsis': '…', TeX: 'TeX', LaTeX: 'LaTeX', LaTeXe: 'LaTeX2ε', BibTeX: 'BibTeX', XeTeX: 'XeTeX',
  XeLaTeX: 'XeLaTeX', AmS: 'AMS', 'S textsection': '§', 'P textparagraph': '¶', 'dag textdagger': '†', ddag: '‡',
  'copyright textcopyright': '©', textregistered: '®', texttrademark: '™', 'pounds textsterling': '£',
  'euro texteuro': '€', 'textdegree degree': '°', textbullet: '•', textperiodcentered: '·', textendash: '–', textemdash: '—',
  textbackslash: '\\', textasciitilde: '~', textasciicircum: '^', textunderscore: '_', textbar: '|', textless: '<',
  textgreater: '>', textbraceleft: '{', textbraceright: '}', textquoteleft: '‘', textquoteright: '’',
  textquotedblleft: '“', textquotedblright: '”', textquotedbl: '"', glqq: '„', grqq: '“', slash: '/', checkmark: '✓',
  'textmu micro': 'µ', 'textohm ohm': 'Ω', 'textcelsius celsius': '°C', texttimes: '×', textpm: '±',
  textrightarrow: '→', textleftarrow: '←', textonehalf: '½', ss: 'ß', ae: 'æ', AE: 'Æ', oe: 'œ', OE: 'Œ', o: 'ø', O: 'Ø', aa: 'å', AA: 'Å', l: 'ł', L: 'Ł', i: 'ı', j: 'ȷ',
  quad: '\u2003', qquad: '\u2003\u2003', 'enspace space hfill > ; :': ' ', ', thinspace': '\u2009', qed: '∎',
  'and And AND': ' · ', '- / @ ! =': '',
});

/** The combining mark of each accent. */
// biome-ignore format: one entry a line would hide the table
export const ACCENTS = table({
  '`': '\u0300', "'": '\u0301', '^': '\u0302', '~': '\u0303', '=': '\u0304', u: '\u0306', '.': '\u0307', '"': '\u0308',
  r: '\u030a', H: '\u030b', v: '\u030c', d: '\u0323', c: '\u0327', k: '\u0328', b: '\u0331',
});

type Tags = [open: string, close: string];
const tag = (name: string): Tags => [`<${name}>`, `</${name}>`];
const SMALL_CAPS: Tags = ['<span class="tex-sc">', '</span>'];

/** Commands that style their argument. */
export const STYLES = table<Tags>({
  'textbf alert': tag('strong'),
  'emph textit textsl': tag('em'),
  'texttt path': tag('code'),
  'underline uline': tag('u'),
  'sout st': tag('s'),
  hl: tag('mark'),
  'textsuperscript inst': tag('sup'),
  textsubscript: tag('sub'),
  textsc: SMALL_CAPS,
  enquote: ['“', '”'],
  frametitle: ['<strong>', '</strong><br>'],
});

/** Commands that style the rest of their group. */
export const SWITCHES = table<Tags>({
  'bf bfseries': tag('strong'),
  'it em sl itshape slshape': tag('em'),
  'tt ttfamily': tag('code'),
  'sc scshape': SMALL_CAPS,
});

/** Commands whose first arguments say how things look, with the signature of these. What follows them is text. */
export const SETTINGS = table({
  'vspace hspace addvspace pagestyle thispagestyle pagenumbering bibliographystyle nocite index glossary': 'm',
  'stepcounter refstepcounter newlength hyphenation graphicspath hypersetup lstset geometry linespread': 'm',
  'selectlanguage theoremstyle phantom hphantom vphantom markright noalign cline scalebox zihao hyperlink': 'm',
  'hypertarget foreignlanguage enlargethispage tikzset ctexset newif': 'm',
  'setlength addtolength setcounter addtocounter numberwithin markboth fontsize addtocontents resizebox': 'mm',
  'addcontentsline definecolor': 'mmm',
  'SetKwInOut SetKwInput SetKwFunction SetKwData SetKw SetKwProg colorlet': 'mm',
  mintinline: 'om',
  'usepackage documentclass color textcolor colorbox rowcolor cellcolor captionsetup rotatebox': 'om',
  'pagebreak nopagebreak hyperref tableofcontents printbibliography': 'o',
  'makebox framebox': 'oo',
  newcounter: 'mo',
  raisebox: 'moo',
  parbox: 'ooom',
  rule: 'omm',
  multirow: 'omm',
  multicolumn: 'mm',
});

/** The arguments of environments, none of which is text. */
export const ENVIRONMENT_ARGUMENTS = table({
  'tabular longtable array supertabular subfigure subtable': 'om',
  'tabular* tabularx tabulary wrapfigure wraptable': 'omom',
  minipage: 'ooom',
  'multicols multicols* thebibliography spacing otherlanguage column': 'om',
  'CJK CJK* list adjustwidth': 'mm',
});

/** Theorems that a class or a package may have defined. */
export const USUAL_THEOREMS = new Set(
  'theorem lemma corollary proposition definition remark example conjecture claim exercise problem'.split(' '),
);
