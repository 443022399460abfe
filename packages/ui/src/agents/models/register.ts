/*
 * Registers the AI page and its section as a side effect of being imported; the section's
 * component is loaded through a dynamic import.
 */
import { tx } from '@lumivane/core/i18n';
import { Sparkles } from 'lucide-react';
import { registerSettingsPage, registerSettingsSection } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';

registerSettingsPage({ id: 'ai', label: () => tx('AI 模型'), icon: Sparkles, order: 10 });
registerSettingsSection({
  page: 'ai',
  id: 'ModelSettings',
  component: lazy(() => import('./ModelSettings.tsx')),
  // Without a model service on the platform the section is left out.
  when: ({ platform }) => Boolean(platform?.ai),
});
