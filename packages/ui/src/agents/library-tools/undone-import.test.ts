/*
 * Checks against an in-memory library that undoing an import trashes the imported files but spares
 * one written in since.
 */
import { MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { fileStep, revertFileStep } from './file-steps.ts';
import { trashUnchanged } from './tools/source-actions.ts';

/** A file's time changes with its length. */
class TimedFS extends MemoryFS {
  /**
   * The length stands in for the change time, so a rewrite shows only if it changes the length:
   * owls has 4 characters, the later text 16.
   */
  override async list(folder: string) {
    const entries = await super.list(folder);
    return entries.map((entry) => ({ ...entry, mtime: this.files.get(`${folder}/${entry.name}`)?.length }));
  }
}

it('takes back an import, but for the files that have been written in since', async () => {
  const vault = new Vault(new TimedFS(), false);
  const { id: set } = await vault.createSet('Birds');
  useAppStore.setState({ vault });
  const names = () => vault.sets.get(set)!.sources.map(({ name }) => name);
  const imports = ['jays', 'owls', 'wrens'].map((name) => async () => {
    await vault.addSource(set, `${name}.md`, (path) => vault.fs.writeText(path, name));
    return trashUnchanged(vault.sets.get(set)!.sources.at(-1)!);
  });
  await fileStep('Import', imports);
  await revertFileStep(false);
  expect(names()).toEqual([]);
  // Brings the three files back, so that the next undo starts from a full import.
  await revertFileStep(true);

  await vault.fs.writeText(`${set}/sources/owls.md`, 'Owls hunt by ear');
  await expect(revertFileStep(false)).rejects.toThrow('owls.md');
  // The refusal for owls.md does not keep the other two from being taken back.
  expect(names()).toEqual(['owls.md']);
});
