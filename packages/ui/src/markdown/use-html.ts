import { type RefObject, useLayoutEffect, useRef } from 'react';
import { holdsJapanese, tagHanLang } from './cards/han-lang.ts';
import { connectMarkdown, type MarkdownPlace } from './connect.ts';

/** Shows rendered markdown in the element that gets the reference; `fitted` may follow its size and gives a stop function. */
export function useMarkdownHtml(
  html: string,
  { set }: MarkdownPlace,
  fitted?: (element: HTMLElement) => () => void,
): RefObject<HTMLDivElement | null> {
  const reference = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = reference.current;
    if (!element) return;
    element.innerHTML = html;
    if (holdsJapanese(html)) tagHanLang(element);
  }, [html]);
  useLayoutEffect(
    () => (reference.current && html ? connectMarkdown(reference.current, { set }) : undefined),
    [html, set],
  );
  useLayoutEffect(() => (reference.current && html ? fitted?.(reference.current) : undefined), [html, fitted]);
  return reference;
}
