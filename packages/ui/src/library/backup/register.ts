/*
 * Adds the backup section to the desktop's sync settings and checks for failures at each backup
 * change; both modules load on demand.
 */
import { registerSettingsSection, registerStartStep } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';

registerSettingsSection({
  page: 'sync',
  id: 'backup',
  order: 50,
  component: lazy(() => import('./BackupSection.tsx')),
  when: ({ platform }) => platform?.shell === 'desktop',
});
registerStartStep('ready', ({ backup }) =>
  backup?.onChanged(async () => (await import('./notices.ts')).tellOfFailure(backup)),
);
