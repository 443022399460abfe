/*
 * Converts two notations of pseudocode into one paragraph with a `<br>` between its lines. In the
 * first, steps stand in a row and a running depth follows the words that open and close; in the
 * second, nesting is in braces and the code recurses into them. Both rewrite the words within
 * lines first and read arguments through a reader that stops asking once one is missing.
 */
import type { Convert } from './commands.ts';
import type { TexContext } from './context.ts';
import { readArguments } from './groups.ts';
import { oneLine } from './markers.ts';

/** The words of each kind of line, before and behind its condition. */
const WORDS: Record<string, [before: string, behind?: string]> = {
  state: [''],
  statex: [''],
  if: ['if', 'then'],
  elsif: ['else if', 'then'],
  else: ['else'],
  for: ['for', 'do'],
  forall: ['for all', 'do'],
  while: ['while', 'do'],
  loop: ['loop'],
  repeat: ['repeat'],
  until: ['until'],
  function: ['function'],
  procedure: ['procedure'],
  require: ['Require:'],
  ensure: ['Ensure:'],
  return: ['return'],
  print: ['print'],
};
const OPENS = /^(?:if|els|for|while|loop|repeat|function|procedure)/;
/**
 * `els` is in both patterns: such a line steps out of the branch before it and opens its own,
 * level with the `if`.
 */
const CLOSES = /^(?:end|els|until)/;
const CONDITION = /^(?:if|elsif|for|forall|while|until)$/;

const END = 'end(?:if|for|while|loop|function|procedure)';
/**
 * `\RETURN` is a step of its own here, while `\Return` is a word within a line and is left to
 * `inline`.
 */
const CAPITALS = `${Object.keys(WORDS).join('|')}|${END}`.replace(/\w(?!:)/g, (letter) => letter.toUpperCase());
/**
 * The lookahead makes the order of the words harmless: `\STATEX` fails as `STATE` before its X and
 * is then tried as `STATEX`.
 */
const LINE = new RegExp(
  `\\\\(${CAPITALS}|Statex?|If|ElsIf|Else|For|ForAll|While|Loop|Repeat|Until|Function|Procedure|Require|Ensure|End(?:If|For|While|Loop|Function|Procedure))(?![a-zA-Z])`,
  'g',
);

/** Steps that are nested deeper are moved in no further. */
const DEEPEST = 30;

/** Words within a line. */
const inline = (body: string): string =>
  body
    .replace(
      /\\(Return|AND|OR|NOT|TO|TRUE|FALSE)(?![a-zA-Z])/g,
      (_, word: string) => `\\textbf{${word.toLowerCase()}} `,
    )
    .replace(/\\(?:Comment|COMMENT|tc[pc]\*?)(?![a-zA-Z])/g, ' ▷ ');

const bold = (words: string | undefined): string => (words ? `<strong>${words}</strong>` : '');

/** Reads arguments until one is missing: behind a brace that stays open, each search would go to the end of the text. */
function argumentReader(): typeof readArguments {
  // Kept for one text, so an open brace in one algorithm does not stop the reading in another.
  let isOpen = false;
  return (text, at, signature) => {
    const read = readArguments(text, at, isOpen ? '' : signature);
    isOpen ||= read.args.includes(undefined);
    return read;
  };
}

/** Pseudocode, a line for each step, moved in as deep as it is nested. */
export function algorithmToHtml(written: string, context: TexContext, convert: Convert): string {
  // The words are rewritten before the search, since the positions found have to count in `body`.
  const body = inline(written);
  const found = [...body.matchAll(LINE)];
  const read = argumentReader();
  let depth = 0;
  const lines = found.map(({ 0: command, 1: word = '', index }, at) => {
    const name = word.toLowerCase();
    const start = index + command.length;
    const isNamed = name === 'function' || name === 'procedure';
    const { args, end } = read(body, start, isNamed ? 'mm' : CONDITION.test(name) ? 'm' : '');
    const [first, second] = args.map((argument) => oneLine(convert(argument, context)));
    const [before, behind] = WORDS[name] ?? [name.replace('end', 'end ')];
    // The text up to the next step, or to the end behind the last. When the next step lies inside
    // an argument just read, it starts before `end` and this is empty.
    const rest = oneLine(convert(body.slice(end, found[at + 1]?.index), context));
    // Closing comes before the indent and opening after it, so `\If`, `\State`, `\Else`, `\EndIf`
    // stand at depths 0, 1, 0, 0. A stray end stays at 0.
    if (CLOSES.test(name)) depth = Math.max(0, depth - 1);
    // The cap is on the indent alone; `depth` counts on, so that the ends still match.
    const indent = '\u2003'.repeat(Math.min(depth, DEEPEST));
    if (OPENS.test(name)) depth++;
    const condition = isNamed ? `${first ?? ''}(${second ?? ''})` : first;
    return indent + [bold(before), condition, bold(behind), rest].filter(Boolean).join(' ');
  });
  const lead = oneLine(convert(body.slice(0, found[0]?.index), context));
  return `<p>${[lead, ...lines].filter(Boolean).join('<br>')}</p>`;
}

const BLOCKS: Record<string, [before: string, behind?: string]> = {
  If: ['if', 'then'],
  ElseIf: ['else if', 'then'],
  Else: ['else'],
  For: ['for', 'do'],
  ForEach: ['for each', 'do'],
  ForAll: ['for all', 'do'],
  While: ['while', 'do'],
  Repeat: ['repeat until'],
};
const PIECES = new RegExp(
  `\\\\(?:;|(?:[ul]?(${Object.keys(BLOCKS).join('|')})|(eIf)|(?:Kw)?(Input|Output|In|Out|Data|Result))(?![a-zA-Z]))`,
  'g',
);
/** Pseudocode in which a line ends at `\;` and what is nested stands in braces. */
export function bracedAlgorithmToHtml(written: string, context: TexContext, convert: Convert): string {
  const show = (text: string | undefined) => oneLine(convert(text, context));
  const read = argumentReader();
  function linesOf(body: string, depth: number): string[] {
    // This bounds the recursion: what is deeper is converted whole, not cut into lines.
    if (depth > DEEPEST) return [show(body)];
    const lines: string[] = [];
    const add = (...pieces: string[]) => {
      const line = pieces.filter(Boolean).join(' ');
      if (line) lines.push('\u2003'.repeat(depth) + line);
    };
    let at = 0;
    for (const { 0: command, 1: name, 2: both, 3: label, index } of body.matchAll(PIECES)) {
      // The search also finds commands inside arguments that were read already; the inner call has
      // made lines of those.
      if (index < at) continue;
      add(show(body.slice(at, index)));
      at = index + command.length;
      if (command === '\\;') continue;
      const { args, end } = read(body, at, both ? 'mmm' : label || name === 'Else' ? 'm' : 'mm');
      at = end;
      if (label) {
        add(bold(`${label}:`), show(args[0]));
        continue;
      }
      const [before, behind] = BLOCKS[name ?? 'If']!;
      add(bold(before), args.length > 1 ? show(args[0]) : '', bold(behind));
      // The last argument is the body with or without a condition, so `\Else{x}` and `\If{a}{x}`
      // both give `x`. For `\eIf{f}{g}{h}` it is `g`, and `h` follows below `else`.
      lines.push(...linesOf((both ? args[1] : args.at(-1)) ?? '', depth + 1));
      if (!both) continue;
      add(bold('else'));
      lines.push(...linesOf(args[2] ?? '', depth + 1));
    }
    add(show(body.slice(at)));
    return lines;
  }
  return `<p>${linesOf(inline(written), 0).join('<br>')}</p>`;
}
