/*
 * On import, registers a reader for `inkbook` that loads when needed, and a start step that hands
 * the vault and folder path to `restoreInk` if local storage holds a matching key.
 */
import { tx } from '@lumivane/core/i18n';
import { registerStartStep, useAppStore, useLibraryFolder } from '../../frame/app/index.ts';
import { registerReader } from '../reading/index.ts';

registerReader(
  ['inkbook'],
  () => tx('手写笔记本'),
  () => import('./notebook/NotebookReader.tsx'),
);

registerStartStep('ready', ({ viaRemote }) => {
  if (!viaRemote || !Object.keys(localStorage).some((name) => name.startsWith('kq:unwritten-ink:'))) return undefined;
  const restore = async () => {
    const { vault } = useAppStore.getState();
    // The module loads while the vault is read, and restoring waits for both.
    const [{ restoreInk }] = await Promise.all([import('./document/unwritten-ink.ts'), vault?.read()]);
    if (vault) await restoreInk(vault, useLibraryFolder.getState().path);
  };
  // Not awaited, so the start goes on meanwhile and a failure ends as a warning.
  restore().catch(console.warn);
  return undefined;
});
