/*
 * Turns the text of a TeX body into HTML. `convert` guards the depth and calls `scan`, which
 * escapes plain text and gives each token to `piece`; from there groups, styles, environments and
 * arguments come back to `convert`. Each handler returns its HTML and the position where the text
 * goes on. Numbers, labels and headings gather in the shared context during this, so pieces have
 * to be converted once and in reading order.
 */
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { COMMANDS, leftOut } from './commands.ts';
import type { TexContext } from './context.ts';
import { environmentToHtml } from './environments.ts';
import {
  type Group,
  pairEnvironments,
  readArgument,
  readArguments,
  readGroup,
  readOption,
  skipBlanks,
} from './groups.ts';
import { anchor, attribute, block, blocksOf, oneLine, PARAGRAPH_END, plainText, setLabel, wrap } from './markers.ts';
import { isSection, sectionLevel, sectionNumber } from './numbering.ts';
import { ACCENTS, SETTINGS, STYLES, SWITCHES, SYMBOLS } from './vocabulary.ts';

/** What is nested deeper is shown as it is written. */
const DEEPEST = 60;

/**
 * A backslash at the very end of the text gives an empty name, not an undefined one, and so still
 * goes to `command`.
 */
const TOKENS = /\\([a-zA-Z@]+\*?|[\s\S]?)|\n[ \t]*\n\s*|[{~]|-{2,3}|``?|''/g;
const LIGATURES: Record<string, string> = { '~': '\u00a0', '--': '–', '---': '—', '`': '‘', '``': '“', "''": '”' };
/** Commands of TeX itself that take a length without braces. */
const LENGTH =
  /\s*=?\s*-?[\d.]+\s*(?:true)?(?:pt|em|ex|cm|mm|in|pc|bp|sp)(?:\s*(?:plus|minus)\s*[\d.]+\s*[a-z]{2,5})*/y;
const TAKES_LENGTH = /skip|kern|indent$|sep$|width$|height$|margin$|^raise$|^lower$/;

function heading(name: string, isStarred: boolean, text: string, at: number, context: TexContext): Group | null {
  const title = readGroup(text, readOption(text, at)?.end ?? at);
  // Leaves before the section counter moves, so a heading without a title takes no number.
  if (!title) return null;
  const level = sectionLevel(name, context);
  const number = sectionNumber(name, isStarred, context);
  // Paragraphs leave the number of the section around them for labels. A starred heading clears
  // it, and references to its label show `??`.
  if (!name.endsWith('paragraph')) context.current = number;
  // A label right behind the title is taken in, so that its anchor stands inside the heading. The
  // slice keeps the search short.
  const [following = '', label] = /^\s*\\label\s*\{([^{}]*)\}/.exec(text.slice(title.end, title.end + 200)) ?? [];
  if (label !== undefined) setLabel(context, label);
  const words = oneLine(convert(title.text, context));
  const id = `tex-h${context.headings.length}`;
  context.headings.push({ level: Math.max(1, level), title: `${number ?? ''} ${plainText(words)}`.trim(), id });
  // Level 1 gives `h2`, and level 3 and deeper share `h4`.
  const tag = `h${Math.min(4, level + 1)}`;
  const start =
    (label === undefined ? '' : anchor(label)) + (number ? `<span class="tex-secnum">${number}</span> ` : '');
  return { text: block(context, `<${tag} id="${id}">${start}${words}</${tag}>`), end: title.end + following.length };
}

/** Without a letter below them these two stand for the sign itself. */
const LONE: Record<string, string> = { '\u0302': '^', '\u0303': '~' };

function accented(mark: string, text: string, at: number): Group {
  const { text: letters = '', end = at } = readArgument(text, at) ?? {};
  // A dotless `\i` becomes a plain `i`, which `normalize` can join with the mark: `\"{\i}` gives
  // `ï`.
  const plain = letters.replace(/\\([ij])\b\s*/, '$1');
  const sign = plain ? (plain[0] + mark + plain.slice(1)).normalize() : (LONE[mark] ?? `\u00a0${mark}`);
  return { text: escapeHtml(sign), end };
}

/** The HTML of a command whose name ends at `at`, and where the text goes on. */
function command(written: string, text: string, at: number, context: TexContext): Group {
  // `\section*` loses its star, but the command `\*` is nothing except a star and keeps it.
  const name = written.replace(/(?<=.)\*$/, '');
  const section = isSection(name) && heading(name, name !== written, text, at, context);
  if (section) return section;
  if (name === '\\')
    return { text: '<br>', end: at + (/^\*?(?:\[[^\]\n]*\])?/.exec(text.slice(at, at + 40))?.[0].length ?? 0) };
  // `\input chapter` without braces has to be caught before the table, whose entry reads its file
  // from an argument.
  const file = name === 'input' && /^ +([^\s{\\]+)/.exec(text.slice(at, at + 200));
  if (file) return { text: leftOut(attribute(file[1] ?? '')), end: at + file[0].length };
  const [known, style, mark, symbol] = [COMMANDS.get(name), STYLES.get(name), ACCENTS.get(name), SYMBOLS.get(name)];
  if (known) {
    const { args, end } = readArguments(text, at, known.signature);
    return { text: known.html(args, context, convert), end };
  }
  if (style) {
    const argument = readArgument(text, at);
    return { text: wrap(convert(argument?.text, context), ...style), end: argument?.end ?? at };
  }
  if (mark) return accented(mark, text, at);
  const isWord = /^[a-zA-Z]/.test(name);
  const isLetter = isWord && name.length <= 2;
  // One space behind a name of one or two letters just ends the name and is dropped; behind longer
  // names it stays.
  if (symbol !== undefined) return { text: escapeHtml(symbol), end: isLetter && text[at] === ' ' ? at + 1 : at };
  if (!isWord) return { text: escapeHtml(name), end: at };
  // The pattern is sticky and shared, so it has to be aimed before each test. After a match
  // `lastIndex` lies behind the whole length, as in `\hskip 2em plus 1em`.
  LENGTH.lastIndex = at;
  if (TAKES_LENGTH.test(name) && LENGTH.test(text)) return { text: ' ', end: LENGTH.lastIndex };
  // Of any other command only the arguments show, as the groups that they are.
  const isOptionFirst = text[at] === '[' && text[readOption(text, at)?.end ?? at] === '{';
  // Without a signature in `SETTINGS`, `\foo[x]{y}` loses `[x]` and shows `y`; a bracket with no
  // brace right behind it stays as text.
  return { text: '', end: readArguments(text, at, SETTINGS.get(name) ?? (isOptionFirst ? 'o' : '')).end };
}

function scan(text: string, context: TexContext): string {
  // A copy for each call, because `scan` runs again inside `piece` and a shared `lastIndex` would
  // be moved by the inner run.
  const tokens = new RegExp(TOKENS);
  let environments: ReturnType<typeof pairEnvironments> | undefined;

  function environment(start: number, at: number): Group {
    // Paired once for the whole text, at its first environment, and then looked up by the position
    // of the `\begin`.
    environments ??= pairEnvironments(text);
    const [name, close] = [readGroup(text, at), environments.get(start)];
    if (!name || !close) return { text: escapeHtml(text.slice(start, name?.end ?? at)), end: name?.end ?? at };
    return { text: environmentToHtml(name.text, text.slice(name.end, close.from), context, convert), end: close.to };
  }

  function piece({ 0: token, 1: name, index }: RegExpExecArray, at: number): Group {
    if (name === 'begin' || name === 'end') return environment(index, at);
    const style = name && SWITCHES.get(name);
    // A switch holds to the end of its group, and `text` is that group, so all the rest is
    // converted inside the style.
    if (style) return { text: wrap(convert(text.slice(skipBlanks(text, at)), context), ...style), end: text.length };
    if (name !== undefined) return command(name, text, at, context);
    if (token !== '{') return { text: LIGATURES[token] ?? PARAGRAPH_END, end: at };
    const group = readGroup(text, index);
    return group ? { text: convert(group.text, context), end: group.end } : { text: token, end: at };
  }

  let [html, at] = ['', 0];
  for (let found = tokens.exec(text); found; found = tokens.exec(text)) {
    const made = piece(found, tokens.lastIndex);
    html += escapeHtml(text.slice(at, found.index)) + made.text;
    // Handlers read past their token, so the search moves on with them; otherwise arguments would
    // be converted a second time.
    at = tokens.lastIndex = made.end;
  }
  return html + escapeHtml(text.slice(at));
}

/** TeX whose formulas and listings are placeholders already, as HTML in which the ends of paragraphs are marked. */
export function convert(text: string | undefined, context: TexContext): string {
  if (!text || context.depth >= DEEPEST) return escapeHtml(text ?? '');
  context.depth++;
  const html = scan(text, context);
  context.depth--;
  return html;
}

/** The paragraphs, headings and environments of a text. */
export const texBodyToHtml = (text: string, context: TexContext): string[] => blocksOf(convert(text, context));
