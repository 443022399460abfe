import { tx } from '@lumivane/core/i18n';
import { type ReactElement, useCallback, useLayoutEffect, useMemo, useRef } from 'react';
import { loadImages, type MarkdownPlace } from '../connect.ts';
import { htmlOrSource } from '../html-or-source.ts';
import { useMarkdownHtml } from '../use-html.ts';
import { cardMdToHtml } from './card-html.ts';
import { keepFitting, needsFitting } from './fit.ts';
import { liteMarkdown } from './lite.ts';

export interface MarkdownCardProps extends MarkdownPlace {
  text: string;
  className?: string;
  /** How small a wide display formula may get. */
  fitMin?: number;
}

/** Rendered texts, up to this many characters of HTML. */
const mostKept = 20_000_000;
const rendered = new Map<string, string>();
let kept = 0;

/** Maps measure each card before they show it and show it again after scrolling: the same text is rendered once. */
function cardHtml(text: string): string {
  const known = rendered.get(text);
  if (known !== undefined) return known;
  const html = htmlOrSource(text, cardMdToHtml);
  if (html.includes('tex-wait')) return html;
  rendered.set(text, html);
  kept += html.length;
  for (const [oldest, { length }] of rendered) {
    if (kept <= mostKept) break;
    rendered.delete(oldest);
    kept -= length;
  }
  return html;
}

/** Characters that a card shows; more would hold up its whole map. Its editor shows all. */
const mostShown = 20_000;
const shownPart = (text: string): string =>
  text.length <= mostShown
    ? text
    : `${text.slice(0, mostShown).toWellFormed()}\n\n${tx('……（后面还有，编辑时能看到全文）')}`;

/** The text of a card, a note or another small block. */
export function MarkdownCard({ text, className, fitMin = 0.55, ...place }: MarkdownCardProps): ReactElement {
  const html = useMemo(() => cardHtml(shownPart(text)), [text]);
  const fit = useCallback((card: HTMLElement) => keepFitting(card, fitMin), [fitMin]);
  const reference = useMarkdownHtml(html, place, needsFitting(html) ? fit : undefined);
  return <div ref={reference} className={className ? `${className} md-card` : 'md-card'} />;
}

export interface InlineMarkdownProps extends MarkdownPlace {
  text: string;
  /** A text that is no Markdown, and has formulas only. */
  plain?: boolean;
  className?: string;
}

/** A one-line text such as a title, with its marks, code and formulas. */
export function InlineMarkdown({ text, plain = false, className, set, webImages }: InlineMarkdownProps): ReactElement {
  const html = useMemo(() => liteMarkdown(shownPart(text), true, !plain), [text, plain]);
  const reference = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    if (!reference.current) return;
    reference.current.innerHTML = html;
    loadImages(reference.current, { set, webImages });
  }, [html, set, webImages]);
  return <span ref={reference} className={className} />;
}
