import type { Macro, TexContext } from './context.ts';
import { readArguments, readGroup, replaceCommand } from './groups.ts';
import { readTies } from './numbering.ts';

export interface TexTitle {
  title?: string;
  author?: string;
  date?: string;
}

const DEFINERS =
  /\\((?:re)?newcommand|providecommand|DeclareRobustCommand|DeclareMathOperator|[gex]?def|let|(?:re)?newenvironment|newtheorem)(?![a-zA-Z])(\*?)|\\./g;

/** What gives a document its structure keeps its usual meaning, however the document restyles it. */
const STRUCTURE =
  /^\\(?:part|chapter|(?:sub)*(?:section|paragraph)|begin|end|item|bibitem|label|(?:eq)?ref|cite|footnote|caption|title|author|date|maketitle|and|emph|url|href|par|(?:begin|end)\{(?:document|abstract|proof|itemize|enumerate|description|thebibliography|equation|figure|table)\})$/;
/** A body that only a TeX engine could make sense of. */
const PROGRAM = /\\(?:[a-zA-Z]*@[a-zA-Z]|if(?!f\b)|[gex]?def\b|let\b|csname|expandafter|catcode|futurelet)/;

function define({ macros }: TexContext, name: string | undefined, macro: Macro): void {
  if (name && !STRUCTURE.test(name.trim()) && !PROGRAM.test(macro.body)) macros.set(name.trim(), macro);
}

const countOf = (written: string | undefined): number => Math.min(9, Number.parseInt(written ?? '', 10) || 0);

/** Records the definition whose command ends at `at`, and gives where it ends itself. */
function readDefinition(text: string, at: number, definer: string, star: string, context: TexContext): number {
  if (definer === 'newtheorem') {
    const { args, end } = readArguments(text, at, 'momo');
    const [name = '', counter = name, label = name, around] = args;
    if (around) context.within.set(counter, around.trim());
    context.theorems.set(name, { label, counter, star: star !== '' });
    return end;
  }
  if (definer === 'DeclareMathOperator') {
    const { args, end } = readArguments(text, at, 'mm');
    define(context, args[0], { body: `\\operatorname${star}{${args[1] ?? ''}}`, count: 0 });
    return end;
  }
  if (definer === 'let') {
    const [whole = '', name, other = ''] =
      /^\s*(\\[a-zA-Z@]+)\s*=?\s*(\\[a-zA-Z@]+|\\?.)/.exec(text.slice(at, at + 200)) ?? [];
    if (!/^\\(?:relax|undefined)$/.test(other))
      define(context, name, context.macros.get(other) ?? { body: other, count: 0, isPrimitive: true });
    return at + whole.length;
  }
  if (definer.endsWith('def')) {
    const [head, name, parameters = ''] = /^\s*(\\[a-zA-Z@]+|\\?.)([^{}]*)/.exec(text.slice(at, at + 200)) ?? [''];
    const body = readGroup(text, at + head.length);
    const isSimple = /^\s*(?:#\d)*\s*$/.test(parameters);
    if (body && isSimple) define(context, name, { body: body.text, count: parameters.split('#').length - 1 });
    return body?.end ?? at;
  }
  const isEnvironment = definer.endsWith('environment');
  const { args, end } = readArguments(text, at, isEnvironment ? 'moomm' : 'moom');
  const [name = '', count, fallback, body, closing = ''] = args;
  if (body === undefined) return end;
  const macro = { body, count: countOf(count), fallback };
  if (!isEnvironment) {
    if (definer !== 'providecommand' || !context.macros.has(name)) define(context, name, macro);
  } else if (!PROGRAM.test(body + closing)) {
    define(context, `\\begin{${name}}`, { ...macro, body: `\\begingroup ${body}` });
    define(context, `\\end{${name}}`, { body: `${closing}\\endgroup `, count: 0 });
  }
  return end;
}

/** Records the macros and theorem environments that a text defines, and gives the text without them. */
export function takeDefinitions(text: string, context: TexContext): string {
  let [result, at] = ['', 0];
  for (const { 0: token, 1: definer, 2: star = '', index } of text.matchAll(DEFINERS)) {
    if (!definer || index < at) continue;
    result += text.slice(at, index);
    at = readDefinition(text, index + token.length, definer, star, context);
  }
  return result + text.slice(at);
}

/** Adds what a text says of title, authors and date to what is known, and gives the text without it. */
export function takeTitle(text: string, known: TexTitle): string {
  return (['title', 'author', 'date'] as const).reduce(
    (rest, field) =>
      replaceCommand(rest, new RegExp(`${field}(?=\\s*[[{])`), 'om', (_, value) => {
        // Many journals' classes take one command for each author.
        known[field] = field === 'author' && known.author ? `${known.author}\\and ${value}` : (known[field] ?? value);
        return '';
      }),
    text,
  );
}

/** Fills the context's macros and theorems from a preamble without comments. */
export function readTexPreamble(preamble: string, context: TexContext): TexTitle {
  const found: TexTitle = {};
  readTies(preamble, context);
  takeTitle(takeDefinitions(preamble, context), found);
  return found;
}
