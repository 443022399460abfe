/*
 * Ties PDF sources to their reader, loaded by dynamic import.
 */
import { tx } from '@lumivane/core/i18n';
import { registerReader } from '../reading/index.ts';

registerReader(
  ['pdf'],
  () => tx('阅读器'),
  () => import('./reader/PdfReader.tsx'),
);
