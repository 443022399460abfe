/*
 * Checks that sources which merely resemble loading, or hold an embedded image or a clickable
 * link, come back from `withoutAddresses` unchanged.
 */
import { expect, it } from 'vitest';
import { withoutAddresses } from './without-addresses.ts';

it.each([
  'flowchart TD\n  src(Source) --> url(Address) --> C["see https://a.example (or url)"]',
  'classDiagram\n  class A {\n    +getUrl(id) String\n  }',
  'flowchart TD\n  A@{ img: "data:image/png;base64,AA==", label: "C:\\\\temp" }',
  'flowchart TD\n  click A "https://a.example"',
])('leaves %j as it is', (source) => {
  expect(withoutAddresses(source)).toBe(source);
});
