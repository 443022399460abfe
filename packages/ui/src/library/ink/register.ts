import { tx } from '@lumivane/core/i18n';
import { registerReader } from '../reading/index.ts';

registerReader(
  ['inkbook'],
  () => tx('手写笔记本'),
  () => import('./notebook/NotebookReader.tsx'),
);
