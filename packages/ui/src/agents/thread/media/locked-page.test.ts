/*
 * Feeds `lockedPage` markup that would make a browser connect somewhere, among it nested,
 * misnested and template content, and checks both the resulting text and its parsed form. Every
 * case is set between a harmless style and a paragraph.
 */
import { expect, it } from 'vitest';
import { lockedPage } from './locked-page.ts';

it.each([
  '<link rel="preconnect" href="http://words.evil.test">',
  '<meta http-equiv="refresh" content="0; url=http://words.evil.test">',
  '<svg><foreignObject><link rel=dns-prefetch href=//words.evil.test></foreignObject></svg>',
  '<svg></p><style><a id="</style><link rel=preconnect href=//words.evil.test>">',
  '<noscript><iframe src=//words.evil.test></iframe></noscript>',
  '<iframe srcdoc="<link rel=preconnect href=//words.evil.test>"></iframe>',
  '<p><template shadowrootmode=open><iframe src=//words.evil.test></iframe></template></p>',
  '<script type=SpeculationRules>{"prefetch":[{"urls":["//words.evil.test"]}]}</script>',
])('keeps a page from asking anybody: %s', (asks) => {
  const locked = lockedPage(
    `<title>Beds</title><style>p { color: red }</style>${asks}<p>Hello</p>`,
    "default-src 'none'",
  );
  const page = new DOMParser().parseFromString(locked, 'text/html');
  // Checked on the raw text, because a tag hidden in an attribute or a style could become an
  // element when parsed again.
  expect(locked).not.toMatch(/<(?:link|script|iframe)/);
  const rules = Array.from(page.querySelectorAll('meta'), ({ content }) => content);
  // Exactly the two tags that `lockedPage` adds, policy first; a `refresh` of the page's own would
  // show up here as a third.
  expect(rules).toEqual(["default-src 'none'", 'off']);
  expect(page.querySelector('style')?.textContent).toContain('red');
});
