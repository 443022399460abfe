import { registerConverter } from '../documents/index.ts';

registerConverter(
  ['ipynb'],
  () => import('./converter.ts'),
  () => import('./NotebookReader.tsx'),
);
