/*
 * Renders the examples of the CommonMark specification and compares them with the expected HTML.
 * Both sides go through the same normalising, so that only differences in what is shown count, and
 * each difference left must fall under one of the listed exceptions.
 */
import { expect, test } from 'vitest';
import { cleanHtml, mdToHtml } from './index.ts';
import { keepUnknownTags } from './unknown-tags.ts';

interface Example {
  markdown: string;
  html: string;
  number: number;
}

/**
 * Typed as a plain string, the name isn't resolved by the type checker; the cast below gives the
 * result its type.
 */
const module: string = 'commonmark-spec';
const { tests: examples } = (await import(module)) as { tests: Example[] };

/** Where this application reads a text in its own way. */
const ownWays: Record<string, RegExp> = {
  'formulas between \\[ and \\]': /\\\[.*\\\]/,
  'links to other notes': /\[\[/,
  'addresses without brackets': /https:\/\/|@bar/,
};

const blocks = /\s*(<\/?(?:p|li|ul|ol|blockquote|h\d|hr|pre|div|br|table|t[rdh])\b[^>]*>)\s*/g;

/** The HTML by what it shows: without the classes, frames and blanks in which renderers differ. */
function plain(html: string): string {
  const root = document.createElement('div');
  root.innerHTML = html;
  for (const frame of root.querySelectorAll('.md-img-wrap')) frame.replaceWith(frame.querySelector('img') as Element);
  for (const element of root.querySelectorAll('*')) {
    // The property gives the resolved address, so two spellings of one target compare as equal.
    if (element instanceof HTMLAnchorElement && element.hasAttribute('href'))
      element.setAttribute('href', element.href);
    // Decoding before encoding brings both forms together: "a b" and "a%20b" both become "a%20b".
    if (element instanceof HTMLImageElement)
      element.setAttribute('data-src', encodeURI(decodeURI(element.dataset.src ?? '')));
    element.removeAttribute('class');
    const attributes = [...element.attributes].map(({ name, value }) => [name, value] as const).sort();
    // Removing all before setting them again puts the attributes into sorted order in the
    // serialised HTML.
    for (const [name] of attributes) element.removeAttribute(name);
    for (const [name, value] of attributes) element.setAttribute(name, value);
  }
  // The capturing group keeps the code blocks as pieces of their own, so runs of blanks inside
  // them aren't folded.
  return root.innerHTML
    .split(/(<pre>[\s\S]*?<\/pre>)/)
    .map((part) => (part.startsWith('<pre>') ? part : part.replace(/\s+/g, ' ')))
    .join('')
    .replace(blocks, '$1')
    .trim();
}

test('the published examples of CommonMark render as it says, but for our own ways', () => {
  const differing = examples.filter(({ markdown, html }) => {
    // The examples write a tab as an arrow.
    const [source, expected] = [markdown, html].map((text) => text.replaceAll('→', '\t')) as [string, string];
    return plain(mdToHtml(source)) !== plain(cleanHtml(keepUnknownTags(expected)));
  });
  console.log(`${examples.length - differing.length} of ${examples.length} examples agree`);
  // An exception is recognised by the markdown alone, whatever the difference in the HTML is.
  const unexplained = differing.filter(({ markdown }) => !Object.values(ownWays).some((way) => way.test(markdown)));
  expect(unexplained).toEqual([]);
  // Even differences that are explained may number 9 at most, so a broad pattern can't hide a
  // wider failure.
  expect(differing.length).toBeLessThan(10);
});
