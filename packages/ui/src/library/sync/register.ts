import { tx } from '@lumivane/core/i18n';
import { RefreshCw } from 'lucide-react';
import {
  registerSettingsPage,
  registerSettingsSection,
  registerStartStep,
  useAppStore,
} from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { followSource } from '../sources/index.ts';

registerSettingsPage({ id: 'sync', label: () => tx('同步与备份'), icon: RefreshCw, order: 35 });
registerSettingsSection({
  page: 'sync',
  id: 'sync',
  order: 10,
  component: lazy(() => import('./SyncSection.tsx')),
  when: ({ platform }) => platform?.shell === 'desktop',
});
registerStartStep('ready', ({ sync }) => {
  sync?.onChanged(async () => (await import('./notices.ts')).tellOfRun(sync));
  // A reader that stayed on the old path would write its ink over the other source.
  sync?.onSourceMoved((set, from, to) => {
    useAppStore.getState().vault?.sourceMoved(set, from, to);
    followSource(set, from, to);
  });
});
