/*
 * Checks that all three parsers give the same entries for the same bookmarks. Each fixture holds
 * one address outside any named folder, one in News and one in Reading/Tech, plus a javascript:
 * link that has to be dropped.
 */
import { expect, it } from 'vitest';
import { parseBookmarkHtml, parseChromiumBookmarks, parseSafariBookmarks } from './bookmark-import.ts';

/**
 * The empty default name makes the parser use the address as the title, as the first expected
 * entry shows.
 */
const link = (url: string, name = '') => ({ type: 'url', url, name });
const folder = (name: string, ...children: object[]) => ({ type: 'folder', name, children });
/**
 * Puts other before the bar, although the bar's entries are expected first: the parser sets the
 * order of the roots, not the file.
 */
const chromium = JSON.stringify({
  roots: {
    other: folder('Reading', folder('Tech', link('https://c.test/', 'C&D'))),
    bookmark_bar: folder(
      '书签栏',
      link('https://a.test/'),
      link('javascript:x()'),
      folder('News', link('https://b.test/', 'B')),
    ),
  },
});

/**
 * The DT and P tags stay unclosed, so the HTML parser has to complete the nesting. The blanks
 * around B test the trimming, and &amp; tests the decoding.
 */
const html = `<!DOCTYPE NETSCAPE-Bookmark-file-1><H1>Bookmarks</H1><DL><p>
<DT><H3 PERSONAL_TOOLBAR_FOLDER="true">Bar</H3><DL><p><DT><A HREF="https://a.test/"></A><DT><A HREF="javascript:x()">x</A>
  <DT><H3>News</H3><DL><p><DT><A HREF="https://b.test/"> B </A></DL><p></DL><p>
<DT><H3>Reading</H3><DL><p><DT><H3>Tech</H3><DL><p><DT><A HREF="https://c.test/">C&amp;D</A></DL><p></DL><p></DL>`;

const pair = (key: string, text: string) => `<key>${key}</key><string>${text}</string>`;
/**
 * The Sync entry has a value that is no string, array or dict. It must not shift the pairs of keys
 * and values after it.
 */
const leaf = (url: string, title = '') =>
  `<dict><key>Sync</key><true/>${pair('WebBookmarkType', 'WebBookmarkTypeLeaf')}${pair('URLString', url)}<key>URIDictionary</key><dict>${pair('title', title)}</dict></dict>`;
const list = (title: string, ...children: string[]) =>
  `<dict>${pair('WebBookmarkType', 'WebBookmarkTypeList')}${pair('Title', title)}<key>Children</key><array>${children.join('')}</array></dict>`;
/**
 * The untitled root, the bar and the menu must not appear in a folder's path, and the reading
 * list's address must be missing from the result.
 */
const safari = `<?xml version="1.0"?><plist>${list(
  '',
  list('BookmarksMenu', leaf('https://a.test/'), leaf('javascript:x()')),
  list('BookmarksBar', list('News', leaf('https://b.test/', 'B'))),
  list('com.apple.ReadingList', leaf('https://later.test/')),
  list('Reading', list('Tech', leaf('https://c.test/', 'C&amp;D'))),
)}</plist>`;

it.each([
  [parseChromiumBookmarks, chromium],
  [parseBookmarkHtml, html],
  [parseSafariBookmarks, safari],
])('%o finds the web addresses with their folders', (parse, text) => {
  expect(parse(text)).toEqual([
    { url: 'https://a.test/', title: 'https://a.test/' },
    { url: 'https://b.test/', title: 'B', folder: 'News' },
    { url: 'https://c.test/', title: 'C&D', folder: 'Reading/Tech' },
  ]);
});
