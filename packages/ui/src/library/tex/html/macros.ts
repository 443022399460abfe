import type { Macro } from './context.ts';
import { readArguments } from './groups.ts';

const DEEPEST = 40;
/** In characters looked at: for one use of a macro, and for all of them in a text. */
const WORK_PER_USE = 500_000;
const WORK = 20_000_000;
/** How many characters macros may add, beyond a few times the text's own length. */
const GROWTH = 200_000;
/** What looking at a text costs however short it is. */
const STEP = 50;

const NAMES = /\\(?:begin|end)\{[^{}]*\}|\\[a-zA-Z]+|\\./g;

class Runaway extends Error {}

/** Two pieces of TeX, kept apart where the letters of the second would lengthen a command's name. */
const glue = (left: string, right: string): string =>
  /^[a-zA-Z]/.test(right) && /\\[a-zA-Z]+$/.test(left.slice(-60)) ? ` ${right}` : right;

function joined(pieces: string[]): string {
  const filled = pieces.filter(Boolean);
  return filled.map((piece, index) => glue(filled[index - 1] ?? '', piece)).join('');
}

/**
 * The text with its macros written out, so that a formula that is excerpted from it stands by itself. A macro is not
 * expanded inside itself, and one that grows beyond bounds is left as it is written.
 */
export function expandMacros(source: string, defined: ReadonlyMap<string, Macro>): string {
  const macros = new Map(defined);
  const active = new Set<string>();
  let [work, limit, depth] = [0, 0, 0];
  let room = GROWTH + 3 * source.length;

  function charge(length: number): void {
    work += length + STEP;
    if (work > limit || depth > DEEPEST) throw new Runaway();
  }

  function use(name: string, macro: Macro, text: string, at: number): { text: string; end: number } {
    if (macro.isPrimitive) return { text: macro.body, end: at };
    // One that only names another takes that one's arguments.
    const { body, count, fallback } = (macro.count === 0 && macros.get(macro.body.trim())) || macro;
    const signature = fallback === undefined ? 'm'.repeat(count) : 'o'.padEnd(count, 'm');
    const { args, end } = readArguments(text, at, signature);
    const values = args.map((value, index) => inner(value ?? (index === 0 ? fallback : undefined) ?? ''));
    const pieces = body
      .split(/(?<!\\)#(\d)/)
      .map((piece, index) => (index % 2 ? (values[Number(piece) - 1] ?? '') : piece));
    charge(pieces.reduce((sum, piece) => sum + piece.length + 1, 0));
    active.add(name);
    const expanded = inner(joined(pieces));
    active.delete(name);
    return { text: expanded, end };
  }

  function outermost(...[name, macro, text, at]: Parameters<typeof use>): ReturnType<typeof use> {
    limit = Math.min(WORK, work + WORK_PER_USE);
    try {
      const used = use(name, macro, text, at);
      room -= used.text.length - (used.end - at);
      if (room >= 0) return used;
    } catch (error) {
      if (!(error instanceof Runaway)) throw error;
    }
    macros.delete(name);
    active.clear();
    depth = 0;
    return { text: name, end: at };
  }

  function expand(text: string, apply: typeof use): string {
    const pieces: string[] = [];
    let at = 0;
    for (const { 0: name, index } of text.matchAll(NAMES)) {
      const macro = macros.get(name);
      if (!macro || index < at || active.has(name)) continue;
      const used = apply(name, macro, text, index + name.length);
      pieces.push(text.slice(at, index), used.text);
      at = used.end;
    }
    return joined([...pieces, text.slice(at)]);
  }

  function inner(text: string): string {
    depth++;
    charge(text.length);
    const expanded = expand(text, use);
    depth--;
    return expanded;
  }

  return expand(source, outermost);
}
