import { loadedTypesetter, loadTypesetter, renderTex, texOptions } from '../../kit/typeset/index.ts';

interface TypesetError {
  rawMessage: string;
  position?: number;
  length?: number;
}

export interface LenientFormula {
  /** Empty when nothing could be made of the formula. */
  html: string;
  /** The first thing that was wrong with it. */
  error?: string;
}

const attempts = 12;

/** Renders a formula that is still being typed: what is missing is added, what is wrong shows as written. */
export function renderMathLenient(tex: string, display: boolean): LenientFormula {
  const typesetter = loadedTypesetter();
  if (!typesetter) {
    void loadTypesetter();
    return { html: renderTex(tex, display) };
  }
  let first: string | undefined;
  let source = tex;
  for (let attempt = 0; attempt < attempts; attempt++) {
    try {
      const html = typesetter.renderToString(source, { ...texOptions, throwOnError: true, displayMode: display });
      return { html, ...(first !== undefined && { error: first }) };
    } catch (thrown) {
      const error = thrown as TypesetError;
      const message = (error.rawMessage ?? String(thrown)).replace(/^KaTeX parse error:\s*/, '');
      first ??= message;
      if (error.position === undefined || error.position > source.length) break;
      const repaired = repair(source, message, error.position, error.length ?? 0);
      if (repaired === source) break;
      source = repaired;
    }
  }
  return { html: '', ...(first !== undefined && { error: first }) };
}

function repair(source: string, message: string, position: number, length: number): string {
  const missing =
    /^Unexpected end of input/.test(message) || position === source.length ? closing(source, message) : '';
  if (missing) return source + missing;
  const end = length > 0 ? position + length : source.length;
  return source.slice(0, position) + asWritten(source.slice(position, end)) + source.slice(end);
}

/** What the formula lacks at its end. */
function closing(source: string, message: string): string {
  const bracket = /expected '([}\]])'/i.exec(message)?.[1];
  if (bracket === ']') return bracket;
  if (bracket || /^Unexpected end of input/.test(message)) {
    const count = (brace: string) => source.replace(/\\[\s\S]/g, '').split(brace).length;
    return count('{') > count('}') ? '}' : '{}';
  }
  if (/expected '\\right'/i.test(message)) return '\\right.';
  const open: string[] = [];
  for (const [, edge, name] of source.matchAll(/\\(begin|end)\{([^}]*)\}/g))
    edge === 'begin' ? open.push(name!) : open.pop();
  return /\\end\b/.test(message) && open.length > 0 ? `\\end{${open.at(-1)}}` : '';
}

const named: Record<string, string> = {
  '\\': '\\textbackslash ',
  '^': '\\textasciicircum ',
  '~': '\\textasciitilde ',
};

/** The source of a token as text, which the typesetter accepts anywhere. */
const asWritten = (token: string): string =>
  token === '' ? '' : `\\texttt{${token.replace(/[\\^~{}$&#%_]/g, (char) => named[char] ?? `\\${char}`)}}`;
