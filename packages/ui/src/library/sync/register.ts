/*
 * Runs for its side effects: it registers the settings page with its section and, at the ready
 * step, listens for sync changes.
 */
import { tx } from '@lumivane/core/i18n';
import { RefreshCw } from 'lucide-react';
import { registerSettingsPage, registerSettingsSection, registerStartStep } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';

registerSettingsPage({ id: 'sync', label: () => tx('同步与备份'), icon: RefreshCw, order: 35 });
registerSettingsSection({
  page: 'sync',
  id: 'sync',
  order: 10,
  component: lazy(() => import('./SyncSection.tsx')),
  // Only the desktop shell gets this section.
  when: ({ platform }) => platform?.shell === 'desktop',
});
// The notices module loads at the first change.
registerStartStep('ready', ({ sync }) => sync?.onChanged(async () => (await import('./notices.ts')).tellOfRun(sync)));
