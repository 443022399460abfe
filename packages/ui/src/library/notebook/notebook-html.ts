import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { plainTerminalText } from '@lumivane/core/text';
import { escapeHtml } from '../../kit/typeset/index.ts';
import { mdToHtml } from '../../text/markdown/index.ts';
import { requireText } from '../documents/index.ts';
import { joined, type Notebook, type NotebookCell, type OutputFile, parseNotebook } from './notebook-file.ts';

const REMOVED = 'script, style, link, iframe, object, embed, form, input, button, select, textarea, meta, base';
const PICTURES = ['image/png', 'image/jpeg', 'image/gif', 'image/svg+xml'];

/** The notebook in a file's text. For a file that is none, the error says so in the user's words. */
export function readNotebook(text: string): Notebook {
  const trimmed = requireText(text).trim();
  try {
    const notebook = parseNotebook(trimmed);
    if (!trimmed || (trimmed.startsWith('{') && /"(?:cells|worksheets)"\s*:\s*\[/.test(trimmed))) return notebook;
  } catch (error) {
    throw new Error(tx('这不是完整的笔记本文件：{reason}', { reason: (error as Error).message }));
  }
  throw new Error(tx('这个文件里没有笔记本的单元格，扩展名可能写错了。'));
}

export function languageOf({ metadata: { language_info: info, kernelspec } }: Notebook): string {
  const names = [isRecord(info) && info.name, isRecord(kernelspec) && kernelspec.language];
  return (names.find((name): name is string => typeof name === 'string' && name !== '') ?? 'python').toLowerCase();
}

/** An HTML output without what could run, load or borrow the page's look. */
export function sanitizeNotebookHtml(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const element of body.querySelectorAll(REMOVED)) Element.prototype.remove.call(element);
  for (const element of body.querySelectorAll('*'))
    for (const { name, value } of [...element.attributes]) {
      const isAddress = name === 'href' || name === 'src';
      const stays = isAddress
        ? /^(?:https?:|data:image\/)/i.test(value)
        : !/^(?:on|data-|(?:style|class|id)$)/i.test(name);
      if (!stays) element.removeAttribute(name);
    }
  return body.innerHTML;
}

/** The address of the first picture among the forms of a value. */
function pictureOf(data: Record<string, unknown>): string | undefined {
  const type = PICTURES.find((name) => joined(data[name]));
  if (!type) return undefined;
  const content = joined(data[type]);
  if (type !== 'image/svg+xml') return `data:${type};base64,${content.replace(/[^\w+/=]/g, '')}`;
  const encoded = encodeURIComponent(content.toWellFormed()).replace(
    /[()']/g,
    (sign) => `%${sign.charCodeAt(0).toString(16)}`,
  );
  return `data:${type};charset=utf-8,${encoded}`;
}

/** Code and marked formulas come first, so that an environment inside them is passed over. */
const ENVIRONMENT =
  /```.*?```|`[^`\n]+`|\$\$.*?\$\$|\\\[.*?\\\]|\$(?=\s*\\begin)[^$]*\$|\$[^$\n]+\$|^ {0,3}\\begin\{([a-z]+\*?)\}.*?\\end\{\1\}/gims;

/** In notebooks an environment such as `align` is a formula without dollar signs around it, and may have labels. */
function withMarkedMath(text: string): string {
  if (!text.includes('\\begin{')) return text;
  return text.replace(ENVIRONMENT, (found, name) => {
    if (found.startsWith('`')) return found;
    const tex = found.replace(/\s*\\label\{[^{}]*\}/g, '').replaceAll('{eqnarray', '{align');
    return name ? `\n$$\n${tex.trim()}\n$$\n` : tex;
  });
}

/** The lines of tables are no longer than this; longer ones are running text. */
const LONGEST_ROW = 240;

function plain(name: string, written: string): string {
  const text = plainTerminalText(written);
  const hasRows = text.split('\n').every(({ length }) => length <= LONGEST_ROW);
  // A line feed right after the tag is dropped by the parser, and the text may begin with one of its own.
  return `<pre class="${hasRows ? `${name} nb-rows` : name}">\n${escapeHtml(text)}</pre>`;
}

/** Charts that only a script would draw leave an empty page, and their words say more. */
const showsSomething = (html: string): boolean =>
  /<(?:img|svg|hr)\b/i.test(html) || /\S/.test(html.replace(/<[^>]*>/g, ''));

/** An output in the richest form that can be shown; empty when it has none. */
export function notebookOutputHtml(output: OutputFile, formulasWait = false): string {
  const { output_type, text, traceback, ename, evalue, data } = output;
  if (output_type === 'stream') return plain('nb-stream', joined(text));
  if (output_type === 'error')
    return plain(
      'nb-error',
      Array.isArray(traceback) && traceback.length > 0 ? traceback.join('\n') : `${ename}: ${evalue}`,
    );
  if (!isRecord(data)) return '';
  const picture = pictureOf(data);
  const [html, markdown, latex, words] = ['html', 'markdown', 'latex', 'plain'].map((form) =>
    joined(data[`text/${form}`]),
  );
  if (picture) return `<img class="nb-img" alt="" src="${picture}">`;
  const page = html ? sanitizeNotebookHtml(html) : '';
  if (showsSomething(page)) return `<div class="nb-html">${page}</div>`;
  if (markdown || latex) {
    const shown = mdToHtml(withMarkedMath(markdown || latex || ''), { formulasWait });
    return `<div class="nb-md">${shown}</div>`;
  }
  return words ? plain('nb-stream', words) : '';
}

/** A markdown cell's text, with the pictures that are attached to it in their places. */
export function markdownOf({ source, other }: NotebookCell): string {
  const attachments = other?.attachments;
  const marked = withMarkedMath(source);
  if (!isRecord(attachments)) return marked;
  return Object.entries(attachments).reduce((text, [name, data]) => {
    const picture = isRecord(data) && pictureOf(data);
    if (!picture) return text;
    return [name, encodeURI(name.toWellFormed())].reduce(
      (now, written) => now.replaceAll(`attachment:${written}`, picture),
      text,
    );
  }, marked);
}

function cellHtml(cell: NotebookCell, language: string): string {
  const { cell_type, source, execution_count, outputs } = cell;
  if (cell_type === 'markdown') {
    const shown = mdToHtml(markdownOf(cell), { formulasWait: true });
    return `<div class="nb-cell nb-markdown">${shown}</div>`;
  }
  if (cell_type === 'raw') return `<div class="nb-cell"><pre class="nb-stream">${escapeHtml(source)}</pre></div>`;
  const prompt = `<div class="nb-prompt" aria-hidden="true">[${execution_count ?? ' '}]</div>`;
  const code = `<pre data-lang="${escapeHtml(language)}"><code>${escapeHtml(source)}</code></pre>`;
  const shown = outputs.map((output) => notebookOutputHtml(output, true)).join('');
  return `<div class="nb-cell nb-code">${prompt}<div class="nb-body">${code}${shown && `<div class="nb-outputs">${shown}</div>`}</div></div>`;
}

/** Each cell with its outputs, still to be cleaned, and with formulas that wait. */
export function* notebookToHtml(text: string): Generator<string, void> {
  const notebook = readNotebook(text);
  const language = languageOf(notebook);
  for (const cell of notebook.cells) yield cellHtml(cell, language);
}
