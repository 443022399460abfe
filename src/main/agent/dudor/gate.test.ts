/*
 * Checks that the gate turns down a write once the working folder has been renamed away, and that
 * it does not make the folder anew.
 */
import { existsSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { setFolder } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { configs } from '../../guard/index.ts';
import { createGate } from './gate.ts';

it('lets Pi write nothing where a project was before it was moved', async () => {
  setFolder('userData', folderWith());
  const root = join(folderWith({ 'project/a.txt': 'one' }), 'project');
  configs.set('chat', { root, perm: 'bypass' });
  const { check } = createGate('chat', root);
  const write = (id: string) =>
    check({ id, tool: 'write', input: { path: 'src/b.txt', content: 'b' } }, new AbortController().signal);
  // The same call passes while the folder is there, so the later refusal can only come from the
  // move.
  await write('1');
  renameSync(root, `${root}-renamed`);
  await expect(write('2')).rejects.toThrow(`工作文件夹不在了：${root}`);
  expect(existsSync(root)).toBe(false);
});
