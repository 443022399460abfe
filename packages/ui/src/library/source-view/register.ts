/*
 * Connects source reading to the app when this module is imported, through calls that run for
 * their side effects. They add the pane for sources, a reader for web links where the platform has
 * no `guests`, the syncing of panes with the open source, and the split button.
 */
import './source-view.css';
import { tx } from '@lumivane/core/i18n';
import { registerStartStep, registerView, useAppStore } from '../../frame/app/index.ts';
import { registerReader, registerSetPane } from '../reading/index.ts';
import { followApp } from './follow-app.ts';
import { SourcePane } from './SourcePane.tsx';
import { SplitButton } from './SplitButton.tsx';

registerSetPane('source', SourcePane);
registerReader(
  ['web'],
  () => tx('网页'),
  () => import('./WebLinkReader.tsx'),
  () => !useAppStore.getState().platform?.guests,
);
registerStartStep('start', () => followApp());
registerView('bar', {
  id: 'split-reading',
  label: () => tx('分屏'),
  component: SplitButton,
  when: ({ mode, screen, set, view }) =>
    mode === 'reading' && screen === 'set' && set !== null && (view === 'read' || view === 'split'),
  // It is not always there, and the view switch should keep its place.
  order: -10,
});
