import { registerConverter } from '../documents/index.ts';

registerConverter(
  ['slides'],
  () => import('./convert.ts'),
  () => import('./SlidesReader.tsx'),
);
