/*
 * Wires the sources feature into the app when it is imported: start steps install the undo of
 * deletions and listen for moved files, and the sidebar view is registered. Moves come in two
 * ways, from the vault as whole paths and from the start step's argument as set and paths, and
 * both lead to followSource.
 */
import './sources.css';
import { tx } from '@lumivane/core/i18n';
import { setOf } from '@lumivane/core/library';
import { registerStartStep, registerView, useAppStore } from '../../frame/app/index.ts';
import { moveSourceMemory } from '../reading/index.ts';
import { installSourceDeleteUndo } from './delete-source.ts';
import { followSource } from './follow-source.ts';
import { SourcesSidebar } from './SourcesSidebar.tsx';

registerStartStep('start', () => installSourceDeleteUndo());
/** Also when an undo has moved it. */
function followFile(from: string, to: string): void {
  // For 's/sources/a.md' in set 's', the slice leaves 'sources/a.md', the form that followSource
  // takes. A file that leaves its set only takes its reading memory along.
  const set = setOf(from);
  if (to.startsWith(`${set}/`)) followSource(set, from.slice(set.length + 1), to.slice(set.length + 1));
  else moveSourceMemory(from, to);
}
registerStartStep('start', () => useAppStore.subscribe(({ vault }) => void vault?.onSourceMoved.add(followFile)));
// A view that stayed on the old path would write there, and over whatever has that name by then.
registerStartStep('start', ({ onSourceMoved }) =>
  onSourceMoved?.((set, from, to, target) => {
    const moved = useAppStore.getState().vault?.sourceMoved(set, from, to, target) ?? [];
    for (const [before, now] of moved) followSource(set, before, now);
  }),
);
registerView('sidebar', {
  id: 'sources',
  label: () => tx('原文'),
  component: SourcesSidebar,
  when: ({ mode, screen, set, vault }) => mode === 'reading' && screen === 'set' && !!set && !!vault?.sets.has(set),
});
