/*
 * Ties `tex` to a converter and a reader, imported when their functions are called.
 */
import { registerConverter } from '../documents/index.ts';

registerConverter(
  ['tex'],
  () => import('./converter.ts'),
  () => import('./TexReader.tsx'),
);
