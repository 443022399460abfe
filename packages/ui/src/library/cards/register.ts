import { registerSettingsSection } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { hasFeature } from '../../settings/index.ts';

registerSettingsSection({
  page: 'reading',
  id: 'OcrSection',
  order: 30,
  component: lazy(async () => ({ default: (await import('./OcrSection.tsx')).OcrSection })),
  when: () => hasFeature('text recognition'),
});
