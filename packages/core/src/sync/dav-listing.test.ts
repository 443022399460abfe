/*
 * Checks how WebDAV listings are read, first by the parser alone, then through a `Dav` whose
 * request function returns a canned 207 reply, so no server is needed.
 */
import { expect, it } from 'vitest';
import { Dav } from './dav.ts';
import { parseDavListing } from './dav-listing.ts';

it.each(['D:', 'lp-1:', ''])('reads a listing with the prefix "%s"', (prefix) => {
  // Entities are decoded in one pass, so `&amp;lt;` becomes `&lt;` and not `<`, while `%20` stays
  // encoded. The last response has no href and is dropped.
  const text = `<multistatus xmlns="DAV:">
    <response a="b"><href>/x/</href><resourcetype><Collection/></resourcetype></response>
    <RESPONSE><href> /x/a&amp;lt;%20b </href><resourcetype /><getcontentlength>12</getcontentlength>
      <getlastmodified>Thu, 01 Jan 1970 00:00:05 GMT</getlastmodified><getetag>W/&quot;t&quot;</getetag></RESPONSE>
    <response><getetag>without an href</getetag></response></multistatus>`;
  // `$&` puts back the matched `<` or `</`, so the prefix lands in opening and closing tags alike.
  expect(parseDavListing(text.replace(/<\/?/g, `$&${prefix}`))).toEqual([
    { href: '/x/', dir: true, size: 0, mtime: 0, etag: '' },
    { href: '/x/a&lt;%20b', dir: false, size: 12, mtime: 5000, etag: '"t"' },
  ]);
});

it.each([
  ['403 Forbidden', 'rejects'],
  ['500 Internal Server Error', 'rejects'],
  ['404 Not Found', []],
])('takes what a listing tells only with %s neither for a file nor for a deleted folder', async (status, expected) => {
  const own = '<response><href>/f/</href><resourcetype><collection/></resourcetype></response>';
  const child = `<response><href>/f/set/</href><status>HTTP/1.1 ${status}</status></response>`;
  // Without the closing multistatus tag the listing would count as cut short, and the 404 case
  // would reject too.
  const body = new TextEncoder().encode(`<multistatus>${own}${child}</multistatus>`);
  const dav = new Dav(async () => ({ status: 207, headers: {}, body }), {
    url: 'http://x',
    user: '',
    password: '',
    folder: 'f',
  });
  expect(
    await dav.walk().then(
      (files) => [...files.keys()],
      () => 'rejects',
    ),
  ).toEqual(expected);
});
