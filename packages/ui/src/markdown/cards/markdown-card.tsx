import { type ReactElement, useCallback, useLayoutEffect, useMemo, useRef } from 'react';
import { htmlOrSource } from '../html-or-source.ts';
import { useMarkdownHtml } from '../use-html.ts';
import { cardMdToHtml } from './card-html.ts';
import { keepFitting, needsFitting } from './fit.ts';
import { liteMarkdown } from './lite.ts';

export interface MarkdownCardProps {
  text: string;
  className?: string;
  /** Id of the set whose pictures the text names. */
  set?: string;
  /** How small a wide display formula may get. */
  fitMin?: number;
}

/** The text of a card, a note or another small block. */
export function MarkdownCard({ text, className, set, fitMin = 0.55 }: MarkdownCardProps): ReactElement {
  const html = useMemo(() => htmlOrSource(text, cardMdToHtml), [text]);
  const fits = !needsFitting(html);
  const fit = useCallback((card: HTMLElement) => keepFitting(card, fitMin), [fitMin]);
  const reference = useMarkdownHtml(html, { set }, fits ? undefined : fit);
  return <div ref={reference} className={className ? `${className} md-card` : 'md-card'} />;
}

export interface InlineMarkdownProps {
  text: string;
  className?: string;
}

/** A one-line text such as a title, with its marks, code and formulas. */
export function InlineMarkdown({ text, className }: InlineMarkdownProps): ReactElement {
  const html = useMemo(() => liteMarkdown(text, true), [text]);
  const reference = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    if (reference.current) reference.current.innerHTML = html;
  }, [html]);
  return <span ref={reference} className={className} />;
}
