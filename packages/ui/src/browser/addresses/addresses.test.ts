import { expect, it } from 'vitest';
import { addressOrSearch } from './addresses.ts';

const search = (words: string) => `https://www.bing.com/search?q=${encodeURIComponent(words)}`;

it.each([
  [' example.com ', 'https://example.com/'],
  ['HTTP://Example.com/a b', 'http://example.com/a%20b'],
  ['example.com/路?q=1', 'https://example.com/%E8%B7%AF?q=1'],
  ['localhost:8080/x', 'http://localhost:8080/x'],
  ['192.168.1.1', 'http://192.168.1.1/'],
  ['[::1]:3000', 'http://[::1]:3000/'],
  ['3.14', search('3.14')],
  ['what is example.com', search('what is example.com')],
  ['site:example.com', search('site:example.com')],
  ['me@example.com', search('me@example.com')],
  ['me:secret@example.com/a', 'https://me:secret@example.com/a'],
  ['me:secret@nas:5000', 'http://me:secret@nas:5000/'],
  ['mailto:me@example.com', null],
  ['data: a history', search('data: a history')],
  ['file:///home/me/secret.txt', null],
  ['javascript:alert(1)', null],
  ['chrome://settings', null],
])('takes %s for %s', (typed, wanted) => expect(addressOrSearch(typed)).toBe(wanted));
