export interface CjkSpacing {
  /** Formulas between dollar signs and escaped dollar signs count as Latin script. */
  math?: boolean;
  /** Whether the placeholder `<xN/>` with this number stands for something in Latin script. */
  atom?: (index: number) => boolean;
}

type Kind = 'tag' | 'space' | 'cjk' | 'punctuation' | 'latin' | 'open' | 'close' | 'other';

const cjk =
  /[\u2e80-\u2fdf\u3005-\u3007\u3021-\u3029\u3040-\u30ff\u3105-\u312f\u3131-\u318e\u31a0-\u31ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7af\uf900-\ufaff\uff66-\uff9f\u{20000}-\u{323af}]/u;
const cjkPunctuation =
  /[\u3001-\u3003\u3008-\u3020\u3030\u303d\ufe30-\ufe4f\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65]/;
const latin = /[\p{Script=Latin}\p{Nd}]/u;
const token = /<\/?g\d+>|<x(\d+)\s*\/>|[\s\S]/gu;
const tokenWithMath = /<\/?g\d+>|<x(\d+)\s*\/>|\\\$|\$[^$\r\n]+?\$|[\s\S]/gu;

function kindOf(text: string, atomIndex: string | undefined, atom: CjkSpacing['atom']): Kind {
  if (atomIndex !== undefined) return atom?.(Number(atomIndex)) ? 'latin' : 'other';
  if (text.length > 1 && text.codePointAt(0)! < 0x10000) return text[0] === '<' ? 'tag' : 'latin';
  if (/\s/.test(text)) return 'space';
  if (cjk.test(text)) return 'cjk';
  if (cjkPunctuation.test(text)) return 'punctuation';
  if (latin.test(text)) return 'latin';
  if (text === '(' || text === '[') return 'open';
  return text === ')' || text === ']' ? 'close' : 'other';
}

/** The text with one blank between CJK and Latin script, and none around CJK punctuation. */
export function spaceCjk(text: string, { math = false, atom }: CjkSpacing = {}): string {
  if (!cjk.test(text) && !cjkPunctuation.test(text)) return text;
  const tokens = Array.from(text.matchAll(math ? tokenWithMath : token), (match) => ({
    text: match[0],
    kind: kindOf(match[0], match[1], atom),
  }));
  let previous = -1;
  tokens.forEach((current, index) => {
    // Every line by itself: its end and its indent mean something in Markdown.
    if (current.text === '\n') previous = -1;
    if (current.kind === 'space' || current.kind === 'tag') return;
    const before = tokens[previous];
    if (before) {
      const punctuation = before.kind === 'punctuation' || current.kind === 'punctuation';
      const fromCjk = before.kind === 'cjk' && (current.kind === 'latin' || current.kind === 'open');
      const toCjk = current.kind === 'cjk' && (before.kind === 'latin' || before.kind === 'close');
      if (punctuation || fromCjk || toCjk)
        for (const between of tokens.slice(previous + 1, index)) if (between.kind === 'space') between.text = '';
      if (!punctuation && fromCjk) before.text += ' ';
      if (!punctuation && toCjk) current.text = ` ${current.text}`;
    }
    previous = index;
  });
  return tokens.map((each) => each.text).join('');
}
