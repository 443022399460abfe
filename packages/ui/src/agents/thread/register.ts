/*
 * Registers the chat thread as a lazily loaded layer, present only while the platform offers an
 * agent.
 */
import { tx } from '@lumivane/core/i18n';
import { registerView } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';

registerView('layer', {
  id: 'chat-thread',
  label: () => tx('对话'),
  component: lazy(() => import('./ThreadLayer.tsx')),
  when: ({ platform }) => platform?.agent !== undefined,
});
