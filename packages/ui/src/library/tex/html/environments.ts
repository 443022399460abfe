/*
 * Turns one environment, given its name and the text between its `\begin` and `\end`, into HTML,
 * and returns a block placeholder for it. Wrappers that show nothing are passed straight through;
 * for the rest `render` reads the arguments and picks a writer by name. The writers cut the body
 * into items, rows or entries and run the pieces through the `convert` they are given. Shared
 * state lies in the context: `current`, the number a label takes, and `float` have to be set
 * before the body is converted.
 */
import { algorithmToHtml, bracedAlgorithmToHtml } from './algorithm.ts';
import { type Convert, leftOut } from './commands.ts';
import type { TexContext, Theorem } from './context.ts';
import { readArguments, readGroup, readOption, replaceCommand, splitOutside } from './groups.ts';
import { attribute, block, blocksOf, oneLine, setLabel } from './markers.ts';
import { beginAppendix, nextNumber } from './numbering.ts';
import { ENVIRONMENT_ARGUMENTS, USUAL_THEOREMS } from './vocabulary.ts';

const paragraphs = (html: string): string => blocksOf(html).join('');

/** A list's items, split at `\item`. */
export function texListToHtml(body: string, tag: 'ul' | 'ol' | 'dl', context: TexContext, convert: Convert): string {
  // The lookahead keeps `\itemsep` from splitting, and items of an inner list stay in their piece,
  // as `splitOutside` skips inner environments.
  const [before, ...items] = splitOutside(body, /\\item(?![a-zA-Z])(?:<[^<>\n]*>)?/);
  let count = 0;
  const lead = paragraphs(convert(before, context));
  const html = items.map((item) => {
    const option = readOption(item, 0);
    const label = oneLine(convert(option?.text, context));
    // An item with its own label takes no number: in `\item a \item[x] b \item c`, a is 1 and c is
    // 2. It is set before the text is converted, for a label in there.
    if (tag === 'ol' && !option) context.current = String(++count);
    const text = convert(item.slice(option?.end), context);
    if (tag === 'dl') return `<dt>${label}</dt><dd>${paragraphs(text)}</dd>`;
    if (!option) return `<li>${paragraphs(text)}</li>`;
    return `<li class="tex-labeled"><span class="tex-itemlabel">${label}</span> <div>${paragraphs(text)}</div></li>`;
  });
  return `${lead}<${tag}>${html.join('')}</${tag}>`;
}

const RULES =
  /\\(?:hline|(?:top|mid|bottom)rule|addlinespace|end(?:first)?head|end(?:last)?foot)(?![a-zA-Z])(?:\[[^\]]*\])?|\\(?:cline|cmidrule(?:\([a-z]*\))?)\s*\{[^{}]*\}/g;

/**
 * Rules are removed before the split, so that a `\hline` behind the last row end leaves a blank
 * row, which is dropped. An escaped `\&` splits no cell, since `splitOutside` takes it as one
 * token.
 */
export function texTabularToHtml(body: string, context: TexContext, convert: Convert): string {
  const cell = (text: string) => {
    const columns = /^\s*\\multicolumn\s*\{(\d+)\}/.exec(text)?.[1];
    return `<td${columns ? ` colspan="${columns}"` : ''}>${oneLine(convert(text, context))}</td>`;
  };
  const rows = splitOutside(body.replace(RULES, ''), /\\(?:\\\*?|tabularnewline)(?:\[[^\]\n]*\])?/)
    .filter((row) => row.trim())
    .map((row) => `<tr>${splitOutside(row, /&/).map(cell).join('')}</tr>`);
  return `<div class="md-tbl"><table class="tex-table">${rows.join('')}</table></div>`;
}

function theorem(
  { label, counter, star }: Theorem,
  note: string | undefined,
  body: string,
  context: TexContext,
  convert: Convert,
): string {
  let name = oneLine(convert(label, context));
  if (!star) {
    // Comes before the body is converted, so that a label inside takes this number and not the one
    // from outside.
    context.current = nextNumber(counter, context);
    name += ` ${context.current}`;
  }
  const head = `<strong>${name}</strong>${note ? ` (${oneLine(convert(note, context))})` : ''}. `;
  return `<div class="tex-theorem">${paragraphs(head + convert(body.trim(), context))}</div>`;
}

function bibliography(body: string, context: TexContext, convert: Convert): string {
  const items = splitOutside(body, /\\bibitem(?![a-zA-Z])/)
    .slice(1)
    .map((item) => {
      const { args, end } = readArguments(item, 0, 'om');
      const [label, key = ''] = args;
      // A given label does not count: entries without one, with `[AB99]` and again without one
      // become 1, AB99 and 2.
      const number = label ? attribute(label.replace(/\\[a-zA-Z]+|[{}\\]/g, '')) : String(++context.counters.bib);
      // `finish` looks citations up under the same `cite:` prefix, once the whole text is
      // converted, so they may stand ahead of this list.
      setLabel(context, `cite:${key.trim()}`, number);
      const text = oneLine(convert(item.slice(end), context));
      return `<li class="tex-labeled" id="tex-cite:${attribute(key)}"><span class="tex-itemlabel">[${number}]</span> <div>${text}</div></li>`;
    });
  return `<div class="tex-caption">${context.names.references}</div><ul>${items.join('')}</ul>`;
}

/**
 * A theorem declared in the source wins. Otherwise `lemma*`, if `lemma` is a usual one, gets the
 * label `Lemma` and, for its star, no number.
 */
function theoremOf(name: string, { theorems }: TexContext): Theorem | undefined {
  const plain = name.replace('*', '');
  const usual = { label: plain.replace(/^./, (first) => first.toUpperCase()), counter: plain, star: plain !== name };
  return theorems.get(name) ?? (USUAL_THEOREMS.has(plain) ? usual : undefined);
}

/**
 * The first test that matches decides, so a declared theorem overrides even a name that is handled
 * further down. A name that matches none ends as a div around its converted body.
 */
function render(name: string, content: string, context: TexContext, convert: Convert): string {
  const { args, end } = readArguments(content, 0, ENVIRONMENT_ARGUMENTS.get(name) ?? 'o');
  const [option] = args;
  const body = content.slice(end);
  // A function, because some branches set `context.float` first and the body must be converted
  // after that.
  const text = () => paragraphs(convert(body, context));
  const known = theoremOf(name, context);
  if (known) return theorem(known, option, body, context, convert);
  if (/itemize|compactitem|^(?:triv)?list$/.test(name)) return texListToHtml(body, 'ul', context, convert);
  if (/enumerate|compactenum/.test(name)) return texListToHtml(body, 'ol', context, convert);
  if (name === 'description') return texListToHtml(body, 'dl', context, convert);
  // It has its caption inside, where others have it beside them.
  if (name === 'longtable') context.float = 'tab';
  if (/tabular|^longtable$/.test(name)) return texTabularToHtml(body, context, convert);
  if (name === 'algorithmic') return algorithmToHtml(body, context, convert);
  if (/^algorithm(?:2e)?\*?$/.test(name)) {
    context.float = 'alg';
    if (body.includes('{algorithmic}') || !body.includes('\\;')) return `<div>${text()}</div>`;
    let caption = '';
    // Lifts the caption out of the steps, to be converted and placed ahead of them.
    const steps = replaceCommand(body, /caption/, 'om', (_, words) => {
      caption = `\\caption{${words}}`;
      return '';
    });
    return `<div>${paragraphs(convert(caption, context))}${bracedAlgorithmToHtml(steps, context, convert)}</div>`;
  }
  if (/^(?:frame|(?:alert|example)?block)$/.test(name) && body.startsWith('{')) {
    const title = readGroup(body, 0);
    const rest = convert(body.slice(title?.end), context);
    return `<div><p><strong>${oneLine(convert(title?.text, context))}</strong></p>${paragraphs(rest)}</div>`;
  }
  if (name === 'thebibliography') return bibliography(body, context, convert);
  if (/^(?:wrap|sideways)?(?:figure|table)\*?$/.test(name)) {
    context.float = name.includes('figure') ? 'fig' : 'tab';
    return `<figure class="tex-figure">${text()}</figure>`;
  }
  // Drops the kind set by the figure around it; `environmentToHtml` puts that back afterwards, for
  // a caption of the whole.
  if (/^sub(?:figure|table)$/.test(name)) context.float = undefined;
  if (name === 'proof') {
    const head = `<em>${option ? oneLine(convert(option, context)) : context.names.proof}.</em> `;
    return `<div class="tex-proof">${paragraphs(`${head}${convert(body.trim(), context)} ∎`)}</div>`;
  }
  if (name === 'abstract')
    return `<div class="tex-abstract"><div class="tex-caption">${context.names.abstract}</div>${text()}</div>`;
  if (/^(?:quote|quotation|verse)$/.test(name)) return `<blockquote>${text()}</blockquote>`;
  if (/picture$|^tikzcd$/.test(name)) return `<p>${leftOut(attribute(name))}</p>`;
  return `<div${/^(?:center|flushright)$/.test(name) ? ` class="tex-${name}"` : ''}>${text()}</div>`;
}

/** An environment with all that stands between its `\begin` and `\end`. */
export function environmentToHtml(name: string, content: string, context: TexContext, convert: Convert): string {
  // The pass over the formulas has begun the appendix for its own numbers, and `texToHtml` has
  // reset that since, so it begins again here.
  if (name === 'appendices') beginAppendix(context);
  // These go around whole documents, and change nothing that shows here.
  if (/^(?:CJK\*?|sloppypar|subequations|appendices)$/.test(name))
    return convert(content.slice(readArguments(content, 0, ENVIRONMENT_ARGUMENTS.get(name) ?? '').end), context);
  // Put back after the environment, so that a label behind its `\end` refers to what was current
  // before it. The counters are not, and go on.
  const { current, float } = context;
  const html = render(name, content, context, convert);
  Object.assign(context, { current, float });
  return block(context, html);
}
