/*
 * Checks that a project's files are listed alike whether git answers or the folder walk does. One
 * fixture of listed and hidden files is placed in different repository layouts and compared with
 * the same expected list. A second project holds links and rules that could stall or mislead the
 * walk.
 */
import { symlinkSync } from 'node:fs';
import { expect, it } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import { gitOk } from '../../git/index.ts';
import { listProjectFiles } from './index.ts';

/**
 * The lookbehind keeps the space after 中, so `中 文.md` stays one name.
 */
const LISTED = 'build keep.log local.txt 中 文.md docs/deep/a.txt sub/root-only.txt sub/dist/in.js UP.LOG'
  .split(/(?<!中) /)
  .sort();
const HIDDEN = `a.log sub/deep/b.log root-only.txt docs/a.txt sub/build/x dist/x sub/dist/c.log sub/gen/x secret1.txt
  sub/local.txt .env node_modules/x/y.js Thumbs.db`.split(/\s+/);

function project() {
  const box = createSandbox();
  // The inner `!dist/` lets `sub/dist/in.js` back in, while `sub/dist/c.log` still falls to the
  // outer `*.log`. The range `[z-a]` is invalid and must not spoil the rules after it.
  box.write({
    ...Object.fromEntries([...LISTED, ...HIDDEN].map((file) => [`outer/p/${file}`, ''])),
    'outer/p/.gitignore':
      '# c\r\n[z-a]\n*.log\nbuild/\ndist/\n/root-only.txt\ndocs/*.txt\n!keep.log\n**/gen/**\nsecret?.txt',
    'outer/p/sub/.gitignore': 'local.txt\n!dist/',
  });
  return { box, root: box.path('outer/p') };
}

it.each([
  ['no repository', []],
  ['a repository', ['outer/p']],
  ['a repository with another inside', ['outer/p', 'outer/p/docs/deep']],
  ['a folder that a repository ignores', ['outer']],
])('lists the same files in %s', async (_, repositories) => {
  const { box, root } = project();
  // With a repository in `outer`, this rule leaves git with nothing to list, and the walk takes
  // over.
  box.write({ 'outer/.gitignore': 'p/' });
  for (const folder of repositories) await gitOk({ cwd: box.path(folder) }, ['init']);
  expect((await listProjectFiles(root)).sort()).toEqual(LISTED);
  expect(await listProjectFiles(root, 3)).toHaveLength(3);
});

it('follows links to files only, and is not held up by hostile rules', async () => {
  const box = createSandbox();
  const name = 'a'.repeat(200);
  // The long name fits the rule in very many ways until the final `b` fails, which is costly for a
  // backtracking matcher.
  box.write({ [`p/${name}`]: '', 'p/sub/b': '', 'p/.gitignore': `${'*a'.repeat(12)}*b` });
  // `folder` leads back to its own parent, `gone` leads nowhere, and reading `/dev/zero` to its
  // end would never finish.
  const links = { file: name, folder: '.', gone: 'none', 'sub/.gitignore': '/dev/zero' };
  for (const [link, target] of Object.entries(links)) symlinkSync(target, box.path('p', link));
  // Left unsorted on purpose of order: a folder's own files precede those of its subfolders.
  expect(await listProjectFiles(box.path('p'))).toEqual([name, 'file', 'sub/b']);
  expect(await listProjectFiles(box.path('none'))).toEqual([]);
});
