import { functionNames, mathSign } from './unicode-signs.ts';
import { unicodeMathToLatex } from './unicode-to-tex.ts';

const outsideCjk = /[^\u3000-\u303f\u4e00-\u9fff\uff00-\uffef\n]+/g;
const hasMath = (text: string) => mathSign.test(text) || /\\[A-Za-z]/.test(text);

const marked = /((?<!`)`+[^`]+`+|\$\$[^$]+\$\$|\$[^$\n]+\$|\\\([\s\S]+?\\\)|\\\[[\s\S]+?\\\])/;

/** Puts the formulas of a mixed text between dollar signs; those that are marked already, and code, stay as they are. */
export const wrapMathRuns = (text: string): string =>
  text
    .split(marked)
    .map((part, index) => (index % 2 ? part : part.replace(outsideCjk, wrapRun)))
    .join('');

type Kind = 'strong' | 'joining' | 'word' | 'blank';

const knownNames = new RegExp(`\\\\[A-Za-z]+|(?:${[...functionNames.keys()].join('|')})(?![a-z])`, 'g');

function kindOf(token: string): Kind {
  if (/^\s*$/.test(token)) return 'blank';
  if (/^[A-Za-z]:\\|^\\\\|[\u0370-\u03ff\u1f00-\u1fff]{3}|[•‘“”"]/.test(token)) return 'word';
  const letters = token.replace(knownNames, ' ');
  if (/[A-Za-z]{3}|['’][a-z]|⟨[^⟩]*$|^[^⟨]*⟩/.test(letters)) return 'word';
  if (hasMath(token)) return 'strong';
  return /\p{L}{2}/u.test(letters) ? 'word' : 'joining';
}

/** An article, or the number of a list item. */
const startsProse = /^\s*(?:(?:An?|a|I)\s+[a-z]{2,}|\(?(?:\d{1,2}|[A-Za-z])[.)]\s)/;

/** "Table 3 α" is no product: a number or letter beside another one, with nothing between them, belongs to the sentence. */
function isBeside(tokens: string[], kinds: Kind[], at: number): boolean {
  const isFree = (token: string) => /^[\p{L}\p{N}.]+$/u.test(token) && !functionNames.has(token);
  const neighbour = (other: number) => (kinds[other] === 'word' ? '' : (tokens[other] ?? ''));
  const before = neighbour(at - 2);
  if (!isFree(tokens[at]!)) return false;
  return /^[\p{L}\p{N}(√]/u.test(neighbour(at + 2)) || (/[\p{L}\p{N})]$/u.test(before) && !functionNames.has(before));
}

function wrapRun(run: string): string {
  if (!hasMath(run)) return run;
  const tokens = run.split(/(\s+)/).filter(Boolean);
  const kinds = tokens
    .map(kindOf)
    .map((kind, at, all): Kind => (kind === 'joining' && isBeside(tokens, all, at) ? 'word' : kind));
  if (startsProse.test(run)) kinds[kinds.findIndex((kind) => kind !== 'blank')] = 'word';

  let out = '';
  for (let at = 0; at < tokens.length; ) {
    if (kinds[at] === 'word' || kinds[at] === 'blank') {
      out += tokens[at++];
      continue;
    }
    const word = kinds.indexOf('word', at);
    const next = word < 0 ? tokens.length : word;
    const group = tokens.slice(at, next).join('');
    // A sign by itself is as good as text.
    out += kinds.slice(at, next).includes('strong') && /[\p{L}\p{N}]/u.test(group) ? wrapGroup(group) : group;
    at = next;
  }
  return out;
}

function wrapGroup(group: string): string {
  const [, math, rest] = /^([\s\S]*?)([,.;:!?]*\s*)$/.exec(group)!;
  return `$${unicodeMathToLatex(math!)}$${rest}`;
}
