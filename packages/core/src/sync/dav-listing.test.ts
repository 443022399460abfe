import { expect, it } from 'vitest';
import { parseDavListing } from './dav-listing.ts';

it.each(['D:', 'lp-1:', ''])('reads a listing with the prefix "%s"', (prefix) => {
  const text = `<multistatus xmlns="DAV:">
    <response a="b"><href>/x/</href><resourcetype><Collection/></resourcetype></response>
    <RESPONSE><href> /x/a&amp;lt;%20b </href><resourcetype /><getcontentlength>12</getcontentlength>
      <getlastmodified>Thu, 01 Jan 1970 00:00:05 GMT</getlastmodified><getetag>W/&quot;t&quot;</getetag></RESPONSE>
    <response><getetag>without an href</getetag></response></multistatus>`;
  expect(parseDavListing(text.replace(/<\/?/g, `$&${prefix}`))).toEqual([
    { href: '/x/', dir: true, size: 0, mtime: 0, etag: '' },
    { href: '/x/a&lt;%20b', dir: false, size: 12, mtime: 5000, etag: '"t"' },
  ]);
});
