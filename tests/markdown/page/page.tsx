/*
 * Mounts one React root in the main element and hangs a set of functions on window, for a test to
 * call from outside. The show functions share that root, so each call replaces what the last one
 * rendered.
 */
import '@lumivane/ui/kit/appearance';
import * as typeset from '@lumivane/ui/kit/typeset';
import * as markdown from '@lumivane/ui/text/markdown';
import { marked } from 'marked';
import { createElement, type ReactElement } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';

const root = createRoot(document.querySelector('main') as HTMLElement);

/**
 * React would otherwise render later; flushed, the DOM is complete on return and a timed job
 * includes the rendering.
 */
const show = (view: ReactElement) => flushSync(() => root.render(view));

/** Milliseconds that a job usually takes. */
function median(times: number, job: () => void): number {
  const measured = Array.from({ length: times }, () => {
    const start = performance.now();
    job();
    return performance.now() - start;
  });
  // Of 5 sorted times this takes index 2, of 4 the upper middle one, also index 2.
  return measured.sort((a, b) => a - b)[times >> 1] as number;
}

const tools = {
  ...markdown,
  ...typeset,
  median,
  plainParse: (text: string) => marked.parse(text, { async: false }),
  show: (text: string) => show(createElement(markdown.MarkdownView, { text })),
  showChat: (text: string, growing = false) =>
    show(createElement(markdown.MarkdownView, { text, chat: true, growing })),
  showCard: (text: string) => show(createElement(markdown.MarkdownCard, { text })),
  showTitle: (text: string) => show(createElement(markdown.InlineMarkdown, { text })),
};

declare global {
  interface Window {
    markdown: typeof tools;
  }
}
window.markdown = tools;
