/*
 * Registers converter, reader and merging for `ipynb`, each imported only when its callback is
 * called.
 */
import { registerMerge } from '../../frame/app/index.ts';
import { registerConverter } from '../documents/index.ts';

registerConverter(
  ['ipynb'],
  () => import('./converter.ts'),
  () => import('./NotebookReader.tsx'),
);

registerMerge('ipynb', async () => (await import('./edits.ts')).mergeNotebookFiles);
