import { tx } from '@lumivane/core/i18n';
import { makeDocSection, sanitizeSection } from './sanitize-section.ts';
import type { DocSection, SourceDoc } from './source-doc.ts';

export interface DocPart {
  title: string;
  html: string;
}

const mayShow = (address: string): string | null => (/^(?:https?|data|blob):/i.test(address) ? address : null);

/**
 * A document with a section for each part. `urls` are object addresses that the parts' pictures use; the document frees
 * them. With `keepStyle` the parts keep their own look. A part's title and HTML are read when they are first needed.
 */
export function docFromParts(parts: readonly DocPart[], urls: readonly string[] = [], keepStyle = false): SourceDoc {
  const build = (html: string, index: number): HTMLElement => {
    const { body } = new DOMParser().parseFromString(`<body>${html}</body>`, 'text/html');
    sanitizeSection(body, index, mayShow, () => null, keepStyle);
    return makeDocSection(index, body);
  };
  const sections = parts.map((part, index): DocSection => {
    let el: HTMLElement | undefined;
    return {
      get title() {
        return part.title;
      },
      get el() {
        el ??= build(part.html, index);
        return el;
      },
    };
  });
  if (sections.length === 0) sections.push({ title: tx('（空）'), el: makeDocSection(0) });
  return {
    sections,
    toc: sections.map((entry, section) => ({
      get title() {
        return entry.title;
      },
      section,
      children: [],
    })),
    dispose() {
      for (const url of urls) URL.revokeObjectURL(url);
    },
  };
}

/** Begins a section that the document's own program doesn't show. Its words are no part of the text. */
export const hiddenMark = (label: string): string => `<div class="doc-hidden" title="${label}"></div>`;
