/*
 * Checks, with tables of pasted text and expected results, how a clone address and a GitHub owner
 * and repository are read from what users paste.
 */
import { expect, it } from 'vitest';
import { normalizeCloneUrl, parseGithubRepo } from './index.ts';

// Options, quotes and page paths fall away, and known hosts get one uniform form. Text that fits
// no known form comes back unchanged, and a command without an address gives an empty string.
it.each([
  ['git clone --depth 1 -b main https://example.org/a/b.git target', 'https://example.org/a/b.git'],
  ['`git clone -- "git@example.org:a/b.git"`', 'git@example.org:a/b.git'],
  ['git clone --depth=1 github.com/a/b', 'https://github.com/a/b.git'],
  ['git clone --depth 1', ''],
  ['www.GitLab.com/a/b.git/', 'https://gitlab.com/a/b.git'],
  ['github.com/a/b#readme', 'https://github.com/a/b.git'],
  ['http://www.github.com/a/b.git/tree/main?x=1#readme', 'https://github.com/a/b.git'],
  ['https://github.com/a/b#readme', 'https://github.com/a/b.git'],
  ['https://gitlab.com/group/sub/b', 'https://gitlab.com/group/sub/b'],
  ['gitlab.org/a/b', 'gitlab.org/a/b'],
  ['-x', '-x'],
])('%s clones %s', (pasted, address) => {
  expect(normalizeCloneUrl(pasted)).toBe(address);
});

// Stricter than above: without a valid owner and name there is no result.
it.each([
  ['git clone git@github.com:a/b.git', 'a/b'],
  ['https://www.github.com/a/b.c/?tab=readme', 'a/b.c'],
  ['"a/b/"', 'a/b'],
  ['https://github.com/a/b/tree/main', 'a/b'],
  ['a/..', undefined],
  ['a', undefined],
  ['-a/b', undefined],
  ['a/b c', undefined],
])('%s names %s', (pasted, name) => {
  const found = parseGithubRepo(pasted);
  expect(found ? `${found.owner}/${found.repo}` : undefined).toBe(name);
});
