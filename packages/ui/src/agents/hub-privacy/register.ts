import { registerSettingsSection } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';

registerSettingsSection({
  page: 'corvash',
  id: 'privacy',
  order: 70,
  component: lazy(() => import('./PrivacySection.tsx')),
  // Only the computer's own windows may change these.
  when: ({ platform }) => platform?.agent !== undefined && !platform.viaRemote,
});
