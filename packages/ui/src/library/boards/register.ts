/*
 * Importing this module registers the inkcanvas reader, with its component behind a dynamic
 * import.
 */
import { tx } from '@lumivane/core/i18n';
import { registerReader } from '../reading/index.ts';

registerReader(
  ['inkcanvas'],
  () => tx('手写画布'),
  () => import('./CanvasSource.tsx'),
);
