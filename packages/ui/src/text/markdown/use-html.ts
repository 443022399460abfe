import { type RefObject, useLayoutEffect, useRef } from 'react';
import { connectMarkdown, type MarkdownPlace } from './connect.ts';

/** Shows rendered markdown in the element that gets the reference; `fitted` may follow its size and gives a stop function. */
export function useMarkdownHtml(
  html: string,
  { set, webImages }: MarkdownPlace,
  fitted?: (element: HTMLElement) => () => void,
): RefObject<HTMLDivElement | null> {
  const reference = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (reference.current) reference.current.innerHTML = html;
  }, [html]);
  useLayoutEffect(
    () => (reference.current && html ? connectMarkdown(reference.current, { set, webImages }) : undefined),
    [html, set, webImages],
  );
  useLayoutEffect(() => (reference.current && html ? fitted?.(reference.current) : undefined), [html, fitted]);
  return reference;
}
