/*
 * Renders one line of light Markdown straight into a span, then wraps the query's words in `mark`
 * elements.
 */
import { useLayoutEffect, useRef } from 'react';
import { liteMarkdown } from '../../../text/markdown/index.ts';

function markWords(root: HTMLElement, words: RegExp): void {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  // The nodes are collected first because wrapping words changes the tree being walked.
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  for (const text of texts) {
    if (text.parentElement?.closest('.katex')) continue;
    // Wrapping splits the node, and `text` keeps only what stands before the match. Going from
    // last to first keeps the earlier indexes valid.
    for (const { index, 0: word } of [...text.data.matchAll(words)].reverse()) {
      const range = new Range();
      range.setStart(text, index);
      range.setEnd(text, index + word.length);
      range.surroundContents(document.createElement('mark'));
    }
  }
}

/** A text in one line with its formulas set, and the words of the query marked. */
export function Marked({ text, words, className }: { text: string; words?: RegExp | null; className: string }) {
  const line = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    line.current!.innerHTML = liteMarkdown(text, true, false);
    if (words) markWords(line.current!, words);
  }, [text, words]);
  return <span ref={line} className={className} />;
}
