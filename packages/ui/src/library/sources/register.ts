import './sources.css';
import { tx } from '@lumivane/core/i18n';
import { registerStartStep, registerView } from '../../frame/app/index.ts';
import { installSourceDeleteUndo } from './delete-source.ts';
import { SourcesSidebar } from './SourcesSidebar.tsx';

registerStartStep('start', () => installSourceDeleteUndo());
registerView('sidebar', {
  id: 'sources',
  label: () => tx('原文'),
  component: SourcesSidebar,
  when: ({ mode, screen, set, vault }) => mode === 'reading' && screen === 'set' && !!set && !!vault?.sets.has(set),
});
