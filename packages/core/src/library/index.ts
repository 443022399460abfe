export { annotatedName, annotationPath, isAnnotationPath } from './annotations.ts';
export {
  type CardFields,
  createCard,
  createMap,
  deleteNode,
  mergeIntoParent,
  retitleMap,
  splitPart,
} from './card-edits.ts';
export { type Companions, registerCompanions } from './card-moves.ts';
export { alignParts, followPart, type PartVersions } from './card-parts.ts';
export { citesNamesake, quoteOf, withMovedSources, withSourceOf } from './citations.ts';
export type { FileCopy } from './copies.ts';
export { MOVES_FILE } from './crossing.ts';
export { HoldsSetsError, VaultError } from './errors.ts';
export { readOutline } from './first-outline.ts';
export { subjectOf } from './history.ts';
export { inParallel } from './in-parallel.ts';
export { cardIn, headIn, isUnreadableFile } from './items.ts';
export type { KnownCards } from './library-state.ts';
export {
  cardsShown,
  changeNodes,
  findNode,
  insertNodes,
  isInSubtree,
  removeNodes,
  topmostNodes,
  walkMapNodes,
  withNodesOf,
} from './map-tree.ts';
export { MemoryFS } from './memory-fs.ts';
export { mergePart } from './merge-fields.ts';
export { mergeMap3, mergeMapEdits } from './merge-maps.ts';
export { noteHistoryFolder } from './moving.ts';
export { cleanName, foldName, freeFileName, isSameName, nameWithEnding } from './names.ts';
export { addChildNode, moveNode, moveNodes, nodesToFloats, setCollapsedByDepth } from './node-edits.ts';
export { EditOverlay, type OverlayBase } from './overlay.ts';
export { Passage } from './passage.ts';
export { baseName, extOf, joinPath, parentOf, setOf, withoutStepsUp } from './paths.ts';
export { pictureFolders } from './pictures.ts';
export { mergeRuns, type Run } from './runs.ts';
export { clearedFor, renamedIn } from './set-meta.ts';
export type { NewSource } from './source-files.ts';
export { type SourceKind, sourceExtensions, sourceKindOf } from './source-kinds.ts';
export { scanSources } from './source-scan.ts';
export type { ListEntry, Origin, SetEntry, SourceEntry, UndoStep, VaultFS, VaultPatch } from './types.ts';
export type { SetContents } from './unseen.ts';
export { Vault } from './vault.ts';
