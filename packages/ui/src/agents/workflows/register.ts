/*
 * Importing this module registers the switch as a chat control and the picker as a settings
 * section, each with a dynamically imported component.
 */
import { registerSettingsSection } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { registerChatView } from '../chat-places/index.ts';

registerChatView('control', { id: 'ultra', component: lazy(() => import('./UltraSwitch.tsx')) });
registerSettingsSection({
  page: 'zarize',
  id: 'UltraSection',
  component: lazy(() => import('./UltraSection.tsx')),
  order: 25,
  // While the platform is not known, the section stays hidden too.
  when: ({ platform }) => platform?.agent !== undefined,
});
