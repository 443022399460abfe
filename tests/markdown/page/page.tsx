import '@lumivane/ui/appearance';
import * as markdown from '@lumivane/ui/markdown';
import * as typeset from '@lumivane/ui/typeset';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';

const root = createRoot(document.querySelector('main') as HTMLElement);

const page = {
  ...markdown,
  ...typeset,
  show: (text: string, chat = false) => root.render(createElement(markdown.MarkdownView, { text, chat })),
  showCard: (text: string) => root.render(createElement(markdown.MarkdownCard, { text })),
};

export type MarkdownPage = typeof page;
Object.assign(window, { page });
