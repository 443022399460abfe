/*
 * Loading this module has effects: it brings in the styles, registers a start step that installs
 * undo for deleted sources, and adds the source list to the sidebar.
 */
import './sources.css';
import { tx } from '@lumivane/core/i18n';
import { registerStartStep, registerView } from '../app/index.ts';
import { installSourceDeleteUndo } from './delete-source.ts';
import { SourcesSidebar } from './SourcesSidebar.tsx';

export { moveFocus } from './arrow-keys.ts';
export { deleteSourceMessage, deleteSourceWithUndo, latestSourceDeletion } from './delete-source.ts';
export { nextDeletion } from './deletion-order.ts';
export { importReadable, isReadable, pickAndImport, refuseUnreadable } from './import-readable.ts';
export { KindIcon } from './kind-icon.tsx';
export { orderedSources, sourceSort } from './list-order.ts';
export { askAboutSource, useSourceDialog } from './source-dialog.ts';
export { sourceName } from './source-name.ts';

registerStartStep('start', () => installSourceDeleteUndo());
registerView('sidebar', {
  id: 'sources',
  label: () => tx('原文'),
  component: SourcesSidebar,
  // An id alone is not enough: the vault must still hold that set, or the list would show for
  // nothing.
  when: ({ mode, screen, set, vault }) => mode === 'reading' && screen === 'set' && !!set && !!vault?.sets.has(set),
});
