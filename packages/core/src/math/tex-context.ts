/** A brace group or an environment that is open at the end of a TeX text. */
interface Open {
  /** What the brace belongs to: a command, `^`, `_`, or nothing. */
  of: string;
  environment?: string;
}

const token = /\\(begin|end)\s*\{([^{}\n]*)\}|(\\[A-Za-z]+\*?|[\^_])?((?:\s{0,9}\[[^\][{}]*\])?\s{0,9})\{|\\[\s\S]|\}/g;

function openAt(tex: string): Open[] {
  const open: Open[] = [];
  let last = '';
  let lastEnd = -1;
  for (const found of tex.matchAll(token)) {
    const [whole, edge, name, command] = found;
    if (edge === 'begin') open.push({ of: '', environment: name });
    else if (edge === 'end') closeEnvironment(open, name!);
    else if (whole === '}') {
      const closed = open.at(-1)?.environment === undefined ? open.pop() : undefined;
      last = closed?.of ?? '';
      lastEnd = found.index + 1;
    } else if (whole.endsWith('{') && whole !== '\\{') {
      // The second argument belongs to the same command as the first.
      open.push({ of: command ?? (found.index === lastEnd ? last : '') });
    }
  }
  return open;
}

function closeEnvironment(open: Open[], name: string): void {
  const at = open.findLastIndex(({ environment }) => environment === name);
  if (at >= 0) open.length = at;
}

const alignment =
  /^(?:align|aligned|alignat|alignedat|split|cases|dcases|rcases|drcases|array|subarray|darray|smallmatrix|[pbBvV]?matrix)\*?$/;

/** Whether the end of this TeX stands directly in a cell of a matrix or aligned environment. */
export function inAlignment(tex: string): boolean {
  return alignment.test(openAt(tex).at(-1)?.environment ?? '');
}

const plain =
  /^\\(?:text[a-z]*|mathrm|operatorname\*?|mbox|hbox|[fh]box|label|ref|eqref|tag\*?|color|colorbox|fcolorbox|href|url|begin|end|includegraphics|htmlClass|htmlId|htmlData|htmlStyle|class|cssId|style|unicode)$/;
const escapedSign = /(?<!\\)(?:\\\\)*\\[^A-Za-z\s\\]$/;

/** Whether the end of this TeX holds words, names or a literal sign, in which nothing expands. */
export const isPlainTex = (tex: string): boolean =>
  escapedSign.test(tex) || openAt(tex).some(({ of }) => plain.test(of)) || /\\(?:begin|end)\s*\{[^}]*$/.test(tex);
