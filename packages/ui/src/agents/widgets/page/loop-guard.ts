/*
 * Puts a call of the guard into the loops of a page's inline scripts. `injectLoopGuard` parses the
 * HTML into a document, hands each inline script of a JavaScript type to `guardScriptLoops` and
 * writes the result back. The loops are found in acorn's syntax tree, but the edits go into the
 * source text, so all else in a script stays as written. HTML in which no script changed comes
 * back as it was given.
 */
import type { Node, parse } from 'acorn';

const GUARD = '__gwLoopGuard();';
const LOOP = /^(?:For|ForIn|ForOf|While|DoWhile)Statement$/;
const SCRIPT_TYPE = /^(?:|module|(?:text|application)\/(?:java|ecma)script)$/;

function syntaxTree(source: string, parser: typeof parse, isModule: boolean): Node | undefined {
  try {
    return parser(source, { ecmaVersion: 'latest', sourceType: isModule ? 'module' : 'script', allowHashBang: true });
  } catch {
    // Top-level `await` and `import` parse only as a module, so a failed script gets that second
    // try. A module gets none, which also ends the recursion.
    return isModule ? undefined : syntaxTree(source, parser, true);
  }
}

/** The script with a call of the host's guard at the top of every loop body. One that does not parse is left alone. */
export function guardScriptLoops(source: string, parser: typeof parse, isModule: boolean): string {
  const insertions: [at: number, text: string][] = [];
  const pending: unknown[] = [syntaxTree(source, parser, isModule)];
  while (pending.length > 0) {
    const node = pending.pop() as (Node & { body: Node }) | null | undefined;
    if (typeof node !== 'object' || node === null) continue;
    if (LOOP.test(node.type)) {
      const { type, start, end } = node.body;
      // A block takes the call after its brace. A lone statement needs braces of its own, or the
      // call would become the whole body: `while(a)b;` turns into `while(a){__gwLoopGuard();b;}`.
      if (type === 'BlockStatement') insertions.push([start + 1, GUARD]);
      else insertions.push([start, `{${GUARD}`], [end, '}']);
    }
    // This also pushes strings, numbers and arrays. The check above drops the primitives, and an
    // array has no `type` that matches but passes its entries on.
    for (const child of Object.values(node)) pending.push(child);
  }
  let guarded = '';
  let copied = 0;
  // The stack yields loops out of source order, while the copying below only moves forward.
  for (const [at, text] of insertions.sort(([a], [b]) => a - b)) {
    guarded += source.slice(copied, at) + text;
    copied = at;
  }
  return guarded + source.slice(copied);
}

export async function injectLoopGuard(html: string): Promise<string> {
  if (!/<script/i.test(html) || !/\b(?:for|while|do)\b/.test(html)) return html;
  const acorn = await import('acorn');
  const page = new DOMParser().parseFromString(html, 'text/html');
  let changed = false;
  for (const script of page.querySelectorAll('script:not([src])')) {
    const type = (script.getAttribute('type') ?? '').trim().toLowerCase();
    if (!SCRIPT_TYPE.test(type)) continue;
    const guarded = guardScriptLoops(script.textContent, acorn.parse, type === 'module');
    changed ||= guarded !== script.textContent;
    script.textContent = guarded;
  }
  // `outerHTML` leaves out the doctype, and without one the page would be laid out in quirks mode.
  return changed ? `<!doctype html>${page.documentElement.outerHTML}` : html;
}
