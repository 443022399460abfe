import { tx } from '@lumivane/core/i18n';
import { RefreshCw } from 'lucide-react';
import { registerSettingsPage, registerSettingsSection } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';

registerSettingsPage({ id: 'sync', label: () => tx('同步与备份'), icon: RefreshCw, order: 35 });
registerSettingsSection({
  page: 'sync',
  id: 'backup',
  order: 50,
  component: lazy(() => import('./BackupSection.tsx')),
  when: ({ platform }) => platform?.shell === 'desktop',
});
