import { expect, it } from 'vitest';
import { lockedPage } from './locked-page.ts';

it.each([
  '<link rel="preconnect" href="http://words.evil.test">',
  '<meta http-equiv="refresh" content="0; url=http://words.evil.test">',
  '<svg><foreignObject><link rel=dns-prefetch href=//words.evil.test></foreignObject></svg>',
  '<svg></p><style><a id="</style><link rel=preconnect href=//words.evil.test>">',
  '<script type=SpeculationRules>{"prefetch":[{"urls":["//words.evil.test"]}]}</script>',
])('keeps a page from asking anybody: %s', (asks) => {
  const locked = lockedPage(
    `<title>Beds</title><style>p { color: red }</style>${asks}<p>Hello</p>`,
    "default-src 'none'",
  );
  const page = new DOMParser().parseFromString(locked, 'text/html');
  expect(page.querySelectorAll('link, script')).toHaveLength(0);
  const rules = Array.from(page.querySelectorAll('meta'), ({ content }) => content);
  expect(rules).toEqual(["default-src 'none'", 'off']);
  expect(page.querySelector('style')?.textContent).toContain('red');
});
