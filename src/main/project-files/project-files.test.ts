/*
 * Checks previews, access to project folders, listings, snapshots, branches and watches, mostly on
 * real files in temporary folders. folderWith builds a tree for a test and removes it afterwards,
 * and the function it returns turns relative names into absolute paths. Registered roots, preview
 * tokens and branch caches live in the modules and outlast a test, so the tests rely on fresh
 * folder names to stay apart. The watch test alone replaces the clock and the watcher.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { branchesOf, branchOf } from './branches.ts';
import { countUnlisted, listDir } from './listing.ts';
import { previewFileOf, previewUrlOf } from './previews.ts';
import { allowProjectRoot, projectFileAllowed, projectFileAllowedIn } from './roots.ts';
import { ENTERED_FOLDERS } from './skip.ts';
import { HEAD_KEY, sameSourceChanges, TREE_HEAD, treeSnapshot } from './snapshot.ts';
import { createProjectWatches } from './watch.ts';

// Runs after a failed test too, so fake time cannot leak into the next one.
afterEach(() => void vi.useRealTimers());

/** A fresh folder with these files and links; gives the absolute form of a path in it. */
function folderWith(files: string[], links: Record<string, string> = {}) {
  // The system's temporary folder may itself be reached through a link; previews compare real
  // paths, so the root is made real first.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'project-')));
  onTestFinished(() => rmSync(root, { recursive: true }));
  for (const file of files) {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), 'hello');
  }
  // A relative target counts from the link's own folder: `p/site/up.png` with `../top.png` leads
  // to `p/top.png`.
  for (const [link, target] of Object.entries(links)) symlinkSync(target, join(root, link));
  return (path = '') => join(root, path);
}

test('a preview reads its own folder and nothing else', () => {
  const at = folderWith(
    [
      'out.html',
      'p/top.png',
      ...['a b.html', 'js/x.js', '.env', '.hidden/x.js', 'key.pem', 'notes.txt'].map((name) => `p/site/${name}`),
    ],
    { 'p/site/up.png': '../top.png', 'p/out.html': '../out.html' },
  );
  allowProjectRoot(at('p'));
  // In order: outside the project, a link that leads outside, not a web page, a relative path, and
  // not a string.
  const refused = [at('out.html'), at('p/out.html'), at('p/top.png'), 'p/site/a b.html', 7];
  expect(refused.map((path) => previewUrlOf(path, true))).toEqual(refused.map(() => null));

  const [strict, loose, again] = [true, false, true].map((mode) => previewUrlOf(at('p/site/a b.html'), mode) ?? '');
  expect(strict).toMatch(/^kq-pv:\/\/[\da-f]{24}\/a%20b\.html$/);
  // The same folder in the same mode gets its token again.
  expect(again).toBe(strict);
  const paths = [
    'js/x.js',
    'notes.txt',
    '.env',
    '.hidden/x.js',
    'key.pem',
    'up.png',
    '%2E%2E/top.png',
    '..%2Ftop.png',
    '%',
    '%00',
  ];
  // Only the page's name is replaced, so each path is tried under the same token.
  const served = (page: string) => paths.filter((path) => previewFileOf(page.replace('a%20b.html', path)));
  // The strict mode drops `notes.txt`. The rest fail in both modes: `key.pem` has no known type,
  // `up.png` really lies in the parent folder, `..%2Ftop.png` starts with a dot once decoded, and
  // a lone `%` cannot be decoded.
  expect([served(strict), served(loose)]).toEqual([['js/x.js'], ['js/x.js', 'notes.txt']]);
});

test('the oldest preview ends with the 201st', () => {
  // A folder for each page, because pages in one folder would share a token and never reach the
  // limit of 200.
  const pages = Array.from({ length: 201 }, (_, index) => `${index}/a.html`);
  const at = folderWith(pages);
  allowProjectRoot(at());
  const urls = pages.map((page) => previewUrlOf(at(page), true) ?? '');
  expect(urls.filter((url) => !previewFileOf(url))).toEqual([urls[0]]);
});

test('the library admits its listed projects and one quick conversation at a time', () => {
  const at = folderWith(['lib/.vibe/projects.json']);
  // Entries without an absolute path have to be passed over without losing the good one after
  // them.
  writeFileSync(at('lib/.vibe/projects.json'), JSON.stringify([null, { path: 'rel' }, { path: at('listed') }]));
  const paths = ['lib/.vibe/files/a/x.png', 'listed/x', 'listed2/x', 'lib/set/x', 'lib/.vibe/files', 'listed/../x'];
  // Joined by hand, since `join` would fold `listed/../x` before the check sees it. `listed2` only
  // begins like a listed project, and `lib/.vibe/files` itself names no conversation.
  expect(paths.filter((path) => projectFileAllowedIn(at('lib'), `${at()}/${path}`))).toEqual(paths.slice(0, 2));
  // The check above registered conversation `a` alone, and projectFileAllowed does not consult the
  // library.
  expect(['a', 'b'].map((name) => projectFileAllowed(at(`lib/.vibe/files/${name}/y`)))).toEqual([true, false]);
});

test('a listing has folders first, numbers by value, and nothing hidden, generated or linked', async () => {
  const at = folderWith(['f10', 'f2', 'z/a', '.env', 'node_modules/a', 'a.swp', 'dist/a'], { link: 'f2' });
  // Files hold the five bytes of "hello" and folders report 0. The link is missing because its
  // directory entry is neither a file nor a folder.
  expect((await listDir(at()))?.map(({ name, size }) => `${name} ${size}`)).toEqual(['dist 0', 'z 0', 'f2 5', 'f10 5']);
  // The first request climbs out of its root, and the second names a file as the root.
  expect([await listDir(at('z'), '..'), await listDir(at('f2'))]).toEqual([null, null]);
});

test('of a huge folder the first entries are listed, and the others counted', async () => {
  // Rows are made from 4100 down to 1, so creation order cannot pass for sorted order.
  const at = folderWith([...Array.from({ length: 4100 }, (_, n) => `row${4100 - n}`), 'src/a', 'tests/a']);
  const names = (await listDir(at()))?.map(({ name }) => name) ?? [];
  // The 2,000 places go to the two folders and then to rows 1 to 1998.
  expect([names.length, ...names.slice(0, 4), names.at(-1)]).toEqual([2000, 'src', 'tests', 'row1', 'row2', 'row1998']);
  // 4,100 rows and 2 folders make 4,102 entries, less the 2,000 listed. A small folder and one
  // outside its root both count 0.
  expect([await countUnlisted(at()), await countUnlisted(at('src')), await countUnlisted(at('src'), '..')]).toEqual([
    2102, 0, 0,
  ]);
});

test('two snapshots differ in exactly what changed', async () => {
  const skipped = [
    'node_modules/a',
    '.git/a',
    'dist/a',
    'x/__pycache__/a',
    'Library/Mail/a',
    'Pictures/My.PhotosLibrary/a',
  ];
  const at = folderWith(
    ['outside', ...['a.txt', '.env', 'x/y/deep', 'x/笔 记', '__proto__', ...skipped].map((name) => `p/${name}`)],
    {
      'p/to-a': 'a.txt',
      'p/to-out': '../outside',
      'p/to-x': 'x',
      'p/broken': 'none',
    },
  );
  const before = (await treeSnapshot(at('p'))) ?? {};
  // A file called `__proto__` has to come out as an ordinary key. Of the links, only the one to a
  // file inside the project appears.
  expect(Object.keys(before).sort()).toEqual(['.env', '__proto__', 'a.txt', 'to-a', 'x/y/deep', 'x/笔 记']);
  for (const file of ['a.txt', 'x/new', 'node_modules/b']) writeFileSync(at(`p/${file}`), 'changed');
  rmSync(at('p/x/y/deep'));
  // Changes the time and not the content, which has to be enough to count as a change.
  utimesSync(at('p/.env'), 1, 1);
  const after = (await treeSnapshot(at('p'))) ?? {};
  const changed = Object.keys({ ...before, ...after }).filter((path) => before[path] !== after[path]);
  // `to-a` is here because its target changed; `node_modules/b` stays out although it is new.
  expect(changed.sort()).toEqual(['.env', 'a.txt', 'to-a', 'x/new', 'x/y/deep']);
  // Too many files, no time left and a missing folder each give null instead of a partial
  // snapshot.
  const givenUp = [
    treeSnapshot(at('p'), { max: 2 }),
    treeSnapshot(at('p'), { budgetMs: -1 }),
    treeSnapshot(at('none')),
  ];
  expect(await Promise.all(givenUp)).toEqual([null, null, null]);
});

test('both sides of a comparison come from one source', async () => {
  const [git, tree, none] = [{ [HEAD_KEY]: 'abc' }, { a: '1:1' }, null].map(
    (map) => async () => map as Record<string, string> | null,
  );
  // A snapshot taken from the tree carries TREE_HEAD, which tells a later comparison where it came
  // from.
  const snapshot = { a: '1:1', [HEAD_KEY]: TREE_HEAD };
  expect(await sameSourceChanges(undefined, git, tree)).toEqual(await git());
  expect(await sameSourceChanges(undefined, none, tree)).toEqual(snapshot);
  // The earlier side came from the tree, so the tree is used again although git could answer.
  expect(await sameSourceChanges(TREE_HEAD, git, tree)).toEqual(snapshot);
  // The earlier side did not come from the tree and git has no answer, so there is nothing to
  // compare, even with a tree at hand.
  expect(await sameSourceChanges('', none, tree)).toBeNull();
});

test('the branch follows what real git does', async () => {
  const at = folderWith(['outer/inner/src/a']);
  // The name and address are passed along so that a commit works without any git settings. The
  // line is split at spaces, so no argument may contain one.
  const git = (folder: string, line: string) =>
    execFileSync('git', `-c user.name=n -c user.email=e ${line}`.split(' '), { cwd: at(folder), encoding: 'utf8' });
  const source = at('outer/inner/src');
  expect(await branchOf(source)).toBeNull();
  git('outer', 'init -qb main');
  git('outer/inner', 'init -qb feature/x');
  // Still the remembered miss from before the two repositories were made, as ten seconds have not
  // passed.
  expect(await branchOf(source)).toBeNull();
  // `true` forgets the miss. The number is dropped, while the relative path stays with null.
  expect(await branchesOf([source, 'relative', 3], true)).toEqual({ [source]: 'feature/x', relative: null });
  rmSync(at('outer/inner/.git'), { recursive: true });
  // The inner HEAD is gone, so the second search climbs on to the outer repository.
  expect(await branchOf(source)).toBe('main');
  git('outer', 'commit -q --allow-empty -m one');
  git('outer', 'worktree add -q --detach ../linked');
  expect(await branchOf(at('linked'))).toBe(git('outer', 'rev-parse HEAD').slice(0, 7));
});

test('a watch gathers changes, outlasts its turn briefly, and follows the conversation to another project', () => {
  vi.useFakeTimers();
  const open = new Map<string, (path: string) => void>();
  const hold = createProjectWatches((root, changed) => {
    // `open` holds exactly the watches not yet closed, and lets the test report changes by hand.
    open.set(root, changed);
    return { close: () => open.delete(root) };
  });
  const told: string[][] = [];
  const stop = hold(
    's',
    '/p',
    (paths) => told.push(paths),
    () => JSON.parse('not json'),
  );
  // The repeated `a` is told once, and the last three are not told at all.
  for (const path of ['a', 'b', 'a', '.git/index', 'node_modules/x/y', 'a.tmp']) open.get('/p')?.(path);
  stop();
  vi.advanceTimersByTime(1400);
  // Told after `stop`, and although the callback throws on its bad JSON.
  expect(told).toEqual([['/p/a', '/p/b']]);

  const stopSecond = hold('s', '/p', () => {});
  vi.advanceTimersByTime(5000);
  // A new turn on the same project came in time, so the first turn's end no longer closes the
  // watch.
  expect([...open.keys()]).toEqual(['/p']);
  stopSecond();
  // Moving to `/q` closes `/p` at once, even though this turn ends immediately; `/q` then closes
  // within 1,500 ms.
  hold('s', '/q', () => {})();
  expect([...open.keys()]).toEqual(['/q']);
  vi.advanceTimersByTime(1500);
  expect(open.size).toBe(0);
  // The pattern matches folders to enter, so a skipped name has to be refused at any depth.
  expect(['src/venv2', 'a/node_modules', '.git/x', 'a/.cache'].filter((path) => ENTERED_FOLDERS.test(path))).toEqual([
    'src/venv2',
  ]);
});
