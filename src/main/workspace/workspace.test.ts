/*
 * Checks the path rules against real folders and links on disk. The cases share one saved
 * configuration, so those that depend on a library or workspace save their own first.
 */
import { rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setLang } from '@lumivane/core/i18n';
import { setFolder } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { saveConfig } from '../config/index.ts';
import { dirsExist } from './folder-checks.ts';
import { inWorkspace, realOf, workspaceRoot, wsWritable } from './paths.ts';
import { readWorkspaceImage, wsFiles } from './references.ts';

setLang('en');
setFolder('userData', folderWith());

it('confines paths to the root', () => {
  const root = folderWith();
  // Only a `~` that stands alone or before a slash means the home folder, so `~x` is an ordinary
  // name.
  expect(['', '.', 'a/../b', join(root, 'c'), '~x'].map((path) => inWorkspace(path, root))).toEqual(
    ['', '', 'b', 'c', '~x'].map((path) => join(root, path)),
  );
  // `${root}-old/a` begins with the root's own spelling, and is refused only because the
  // comparison includes the separator.
  for (const path of ['..', `${root}-old/a`, '/etc/passwd', '~', '~/.bashrc']) {
    expect(() => inWorkspace(path, root)).toThrow(`Path is outside the workspace: ${path}`);
  }
});

it('follows broken links, and gives up on a circle', () => {
  const [root, outside] = [folderWith(), folderWith()];
  symlinkSync(join(outside, 'new'), join(root, 'broken'));
  symlinkSync('circle', join(root, 'circle'));
  // `b` and `a` are set aside until the link itself can be read, then put back behind its target.
  expect(realOf(join(root, 'broken/a/b'))).toBe(join(outside, 'new/a/b'));
  // After eight links the name counts as one that does not exist, and is joined to its real
  // parent.
  expect(realOf(join(root, 'circle'))).toBe(join(root, 'circle'));
});

it("lets nobody write into the bots' folders, by whatever way", () => {
  const library = folderWith({ '.bots/a/rules': '' });
  saveConfig({ vaultPath: library });
  symlinkSync('.bots/a', join(library, 'link'));
  for (const path of ['.bots/a/rules', '.bots-local/new', 'link/rules']) {
    expect(() => wsWritable(path, library)).toThrow('Bot folders');
  }
  expect(wsWritable('.bots-notes', library)).toBe(join(library, '.bots-notes'));
});

it('offers the files and pictures of the chosen workspace, and nothing beyond it', async () => {
  const root = folderWith({ 'a/b.png': 'png', 'c.txt': '', '.hidden/d': '', 'node_modules/e': '' });
  symlinkSync(join(folderWith({ secret: 'key' }), 'secret'), join(root, 'out.png'));
  saveConfig({ workspacePath: root });
  // A link is not a directory entry, so `out.png` is listed, yet reading it below gives null
  // because it leads out.
  expect((await wsFiles()).sort()).toEqual(['a/b.png', 'c.txt', 'out.png']);
  const read = await Promise.all(['a/b.png', 'out.png', 'c.txt', '../x.png'].map(readWorkspaceImage));
  expect(read).toEqual([Buffer.from('png'), null, null, null]);
  const file = join(root, 'c.txt');
  // `a` does exist in the root but is relative, hence false; 3 is no string and gets no key.
  expect(await dirsExist([root, file, 'a', 3])).toEqual({ [root]: true, [file]: false, a: false });
  rmSync(root, { recursive: true });
  expect(workspaceRoot()).toBeNull();
});
