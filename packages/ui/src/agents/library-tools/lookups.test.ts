/*
 * Checks on an in-memory vault that readingSourceRef prefers an exact source name to a looser
 * match.
 */
import { MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { readingSourceRef } from './lookups.ts';

it('reads the source of exactly that name, and else one whose letters differ in case or in how they are stored', async () => {
  const fs = new MemoryFS();
  const vault = new Vault(fs, false);
  const { id: set } = await vault.createSet('Flowers');
  useAppStore.setState({ vault });
  const paths = ['Rose.md', 'rose.md', 'e\u0301t\u00e9.md'].map((name) => `sources/${name}`);
  for (const path of paths) await fs.writeText(`${set}/${path}`, '');
  await vault.reloadPaths([set]);
  // The first two differ only in case, so each must find its own file. The third has no exact
  // match.
  const asked = ['Rose.md', 'rose.md', 'ÉTÉ.md'];
  expect(asked.map((name) => readingSourceRef(set, name))).toEqual(paths);
});
