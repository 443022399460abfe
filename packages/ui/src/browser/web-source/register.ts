/*
 * Offers the web reader, loaded on demand, where the platform has guest pages.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { registerReader } from '../../library/reading/index.ts';

registerReader(
  ['web'],
  () => tx('网页'),
  () => import('./WebReader.tsx'),
  () => useAppStore.getState().platform?.guests !== undefined,
);
