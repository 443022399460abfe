/*
 * Registers the slides converter; its converter and reader modules load on demand.
 */
import { registerConverter } from '../documents/index.ts';
import { viewOf } from './slides-view.ts';

registerConverter(
  ['slides'],
  () => import('./convert.ts'),
  () => import('./SlidesReader.tsx'),
  viewOf,
);
