/*
 * Importing this module adds a lazily loaded section to the reading settings, conditional on the
 * platform having `ai`.
 */
import { registerSettingsSection } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';

registerSettingsSection({
  page: 'reading',
  id: 'OcrSection',
  order: 30,
  component: lazy(async () => ({ default: (await import('./OcrSection.tsx')).OcrSection })),
  when: ({ platform }) => Boolean(platform?.ai),
});
