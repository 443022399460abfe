export { moveFocus } from './arrow-keys.ts';
export { deleteSourceMessage, deleteSourceWithUndo, latestSourceDeletion } from './delete-source.ts';
export { nextDeletion } from './deletion-order.ts';
export { followSource, followSources } from './follow-source.ts';
export { importReadable, isReadable, pickAndImport, refuseUnreadable } from './import-readable.ts';
export { KindIcon } from './kind-icon.tsx';
export { orderedSources, sourceSort } from './list-order.ts';
export { askAboutSource, useSourceDialog } from './source-dialog.ts';
export { sourceName } from './source-name.ts';
