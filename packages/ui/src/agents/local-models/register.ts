/*
 * Importing this module is enough to register the local model settings, the chat bar view and a
 * start step that shows the service's notices as toasts.
 */
import { registerSettingsSection, registerStartStep, useAppStore } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { registerChatView } from '../chat-places/index.ts';

registerSettingsSection({
  page: 'ai',
  id: 'LocalModelSettings',
  component: lazy(() => import('./LocalModelSettings.tsx')),
  // No settings section where the platform has no local service.
  when: ({ platform }) => Boolean(platform?.local),
  order: 30,
});
registerChatView('bar', { id: 'local-model', component: lazy(() => import('./ChatLocalModel.tsx')) });
registerStartStep('later', ({ local }) => local?.onNotice((text) => useAppStore.getState().showToast(text)));
