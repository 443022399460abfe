import { newId } from '@lumivane/core/formats';
import { getLang, tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { escapeHtml, loadPrintFonts } from '../../kit/typeset/index.ts';
import { cardFontFaces } from '../card-fonts/index.ts';
import type { ExportJob } from './job.ts';
import paper from './paper.css?inline';
import { inlineBlobImages } from './pictures.ts';

const RELATIVE = /url\((["']?)(?!["']|data:|blob:|https?:|file:|[/#])([^"')]+)\1\)/gi;

const isDark = (rule: CSSRule): boolean =>
  rule instanceof CSSMediaRule && /prefers-color-scheme:\s*dark/.test(rule.conditionText);

function rulesOf(sheet: CSSStyleSheet): string[] {
  const { href } = sheet;
  try {
    const texts = [...sheet.cssRules].filter((rule) => !isDark(rule)).map(({ cssText }) => cssText);
    return href ? texts.map((text) => text.replace(RELATIVE, (_, __, file) => `url("${new URL(file, href)}")`)) : texts;
  } catch {
    return [];
  }
}

/** The page's style rules, without those for the dark. */
export const captureCss = (): string => [...document.styleSheets].flatMap(rulesOf).join('\n');

/** The user's card colours and fonts, but not the colours of a theme. */
function rootVariables(): string {
  const { style } = document.documentElement;
  const own = [...style].filter((name) => /^--(?:c-|card-|hl-)/.test(name));
  return own.map((name) => `${name}:${style.getPropertyValue(name)}`).join(';');
}

export interface PrintedPage {
  title: string;
  /** In pixels. Gives one page of that size in place of A4 pages. */
  size?: { width: number; height: number };
  /** As many pages of that size as the element takes. */
  isDivided?: boolean;
  /** Style rules beside the page's own. */
  rules?: string;
}

/** The longest side of a page that readers of PDFs accept, in pixels. */
const LONGEST = 19_200;

/** Prints an element as it would look in a light window. Its pictures are put into it: pass a copy of what shows. */
export async function pageToPdf(element: HTMLElement, page: PrintedPage, job: ExportJob): Promise<Uint8Array> {
  const exporter = useAppStore.getState().platform?.exporter;
  if (!exporter) throw new Error(tx('只有桌面应用能生成 PDF'));
  await inlineBlobImages(element);
  const { title, size, isDivided, rules = '' } = page;
  // Nobody can unfold a text on paper. What has a size of its own was laid out with its texts folded.
  if (!size) for (const text of element.querySelectorAll('details:not(.md-svg-src)')) text.setAttribute('open', '');
  // Scaled as a picture, since text that is laid out smaller would break its lines elsewhere.
  const scale = size ? Math.min(1, LONGEST / Math.max(size.width, size.height)) : 1;
  const sheet = size && { width: Math.ceil(size.width * scale), height: Math.ceil(size.height * scale) };
  const css = [
    captureCss(),
    element.querySelector('.katex') ? (await loadPrintFonts()).mathPrintCss() : '',
    element.querySelector('.md-card, .card-title') ? await cardFontFaces() : '',
    paper,
    sheet && !isDivided
      ? `body{width:${sheet.width}px;height:${sheet.height}px;contain:strict}body>*{transform-origin:0 0;scale:${scale}}`
      : '',
    rules,
  ].join('\n');
  const root = `lang="${getLang()}" data-ui="standard" data-mode="light" style="${escapeHtml(rootVariables())}"`;
  // What a document brought along runs nothing here either.
  const policy = `<meta http-equiv="Content-Security-Policy" content="script-src 'none'; frame-src 'none'; object-src 'none'">`;
  const head = `<meta charset="utf-8">${policy}<title>${escapeHtml(title)}</title><style>${css.replaceAll('</', '<\\/')}</style>`;
  const html = `<!doctype html><html ${root}><head>${head}</head><body>${element.outerHTML}</body></html>`;

  job.signal.throwIfAborted();
  const id = newId();
  const cancel = () => void exporter.cancel(id);
  job.signal.addEventListener('abort', cancel);
  try {
    return await exporter.pdf(html, { ...sheet, id });
  } finally {
    job.signal.removeEventListener('abort', cancel);
  }
}
