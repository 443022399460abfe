/*
 * Hooks practice into the app: card moves, sidebar section, overlay and a step at start. Views and
 * stores are imported on first need, which keeps them out of the initial load.
 */
import { tx } from '@lumivane/core/i18n';
import { registerCompanions } from '@lumivane/core/library';
import { registerStartStep, registerView } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { registerSidebarSection } from '../sources/index.ts';

registerCompanions(async (...moved) => (await import('@lumivane/core/practice')).practiceOfMovedCards(...moved));
registerSidebarSection({
  id: 'practice',
  label: () => tx('练习'),
  component: lazy(() => import('./PracticeSidebar.tsx')),
});
registerView('layer', {
  id: 'practice',
  label: () => tx('练习'),
  component: lazy(() => import('./PracticeView.tsx')),
  // Needs an open set that the vault still has.
  when: ({ practice, mode, set, vault }) => practice !== null && mode === 'reading' && !!set && !!vault?.sets.has(set),
});

registerStartStep('ready', ({ viaRemote }) => {
  // The prefix must stay the same as the one `keepEvents` writes under, or kept answers are never
  // found.
  const isKept = Object.keys(localStorage).some((name) => name.startsWith('kq:unwritten-practice:'));
  if (viaRemote && isKept)
    import('./practice-store.ts').then(({ restorePractice }) => restorePractice()).catch(console.warn);
  return undefined;
});
