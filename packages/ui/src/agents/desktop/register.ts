/*
 * Runs on import: it registers a settings page, its one section and a layer view. The section and
 * the view load their components lazily and apply only where the platform has a `desktop`.
 */
import { tx } from '@lumivane/core/i18n';
import { MonitorCog } from 'lucide-react';
import { registerSettingsPage, registerSettingsSection, registerView } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';

registerSettingsPage({ id: 'desktop', label: () => tx('电脑操作'), icon: MonitorCog, order: 17 });
registerSettingsSection({
  page: 'desktop',
  id: 'desktop',
  order: 0,
  component: lazy(() => import('./ComputerSettings.tsx')),
  when: ({ platform }) => platform?.desktop !== undefined,
});
registerView('layer', {
  id: 'work-screen',
  label: () => tx('工作屏'),
  component: lazy(() => import('./picture/WorkScreenPip.tsx')),
  when: ({ platform }) => platform?.desktop !== undefined,
});
