/*
 * Importing this module is what registers the outline as the `note` pane, the view switch in the
 * bar and the start step.
 */
import './set-views.css';
import { tx } from '@lumivane/core/i18n';
import { registerStartStep, registerView } from '../../frame/app/index.ts';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { registerSetPane } from '../reading/index.ts';
import { keepOnePane } from './one-pane.ts';
import { ViewSwitch } from './ViewSwitch.tsx';

registerSetPane(
  'note',
  lazy(() => import('./outline/Outline.tsx'), PaneWaiting),
);
registerView('bar', {
  id: 'view-switch',
  label: () => tx('视图'),
  component: ViewSwitch,
  // A set id that the vault doesn't have hides the switch too.
  when: ({ mode, screen, set, vault }) => mode === 'reading' && screen === 'set' && !!set && !!vault?.sets.has(set),
});
registerStartStep('start', () => keepOnePane());
