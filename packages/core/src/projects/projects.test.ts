import { expect, it } from 'vitest';
import { cloneUrlAllowed, projectFolderName, redactInText, repositoryName } from './index.ts';

it.each(['https://host/a.git', 'SSH://git@host:22/a', 'git@host.org:me/a.git'])('clones %s', (url) =>
  expect(cloneUrlAllowed(url)).toBe(true),
);

it.each([
  ...['--upload-pack=touch x', '-u@host:a', 'ext::sh', 'ssh://-oProxyCommand=x/a', 'ssh://me@-o/a', 'git@host:-a'],
  ...['git://host/a', 'me/a', 'https://host/', 'https://host/a b', 'file:///a', '/a', 7],
])('refuses %s', (url) => expect(cloneUrlAllowed(url)).toBe(false));

it('takes credentials out of an error, and leaves an SSH user', () => {
  const url = 'https://me:p@ss@host/a';
  expect(redactInText(`${url} HTTP://token@other/b ssh://git:word@host/c`, url)).toBe(
    'https://host/a HTTP://other/b ssh://git@host/c',
  );
  expect(redactInText('https://me:to/ken@host/a https://host:81/@me/a', url)).toBe(
    'https://host/a https://host:81/@me/a',
  );
});

it.each([
  ['Hello World', 'hello-world'],
  ['我的笔记', '我的笔记'],
  ['--bare ../x', 'bare-..-x'],
  ['..', 'project'],
])('%s gets the folder %s', (name, folder) => expect(projectFolderName(name)).toBe(folder));

it.each([
  ['https://host/me/a.git/', 'a'],
  ['git@host:a.git', 'a'],
  ['https://host/me/..', 'repository'],
])('%s is called %s', (url, name) => expect(repositoryName(url)).toBe(name));
