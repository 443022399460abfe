import { type ReactElement, useMemo } from 'react';
import { htmlOrSource } from './html-or-source.ts';
import { mdToHtml } from './render.ts';
import { useMarkdownHtml } from './use-html.ts';

export interface MarkdownViewProps {
  text: string;
  className?: string;
  /** Id of the set whose pictures the text names. */
  set?: string;
  /** Renders as in a conversation. */
  chat?: boolean;
}

/** A markdown document for reading. */
export function MarkdownView({ text, className, set, chat = false }: MarkdownViewProps): ReactElement {
  const html = useMemo(() => htmlOrSource(text, (source) => mdToHtml(source, { chat })), [text, chat]);
  const reference = useMarkdownHtml(html, { set });
  return <div ref={reference} className={className ? `${className} md` : 'md'} />;
}
