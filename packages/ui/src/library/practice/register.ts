import { tx } from '@lumivane/core/i18n';
import { registerView } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { registerSidebarSection } from '../sources/index.ts';

registerSidebarSection({
  id: 'practice',
  label: () => tx('练习'),
  component: lazy(() => import('./PracticeSidebar.tsx')),
});
registerView('layer', {
  id: 'practice',
  label: () => tx('练习'),
  component: lazy(() => import('./PracticeView.tsx')),
  when: ({ practice, mode, set, vault }) => practice !== null && mode === 'reading' && !!set && !!vault?.sets.has(set),
});
