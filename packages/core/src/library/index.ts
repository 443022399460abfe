export { HoldsSetsError, VaultError } from './errors.ts';
export { MemoryFS } from './memory-fs.ts';
export { EditOverlay, type OverlayBase } from './overlay.ts';
export { baseName, extOf, joinPath, parentOf } from './paths.ts';
export { type SourceKind, sourceExtensions, sourceKindOf } from './source-kinds.ts';
export type { Origin, SetEntry, SourceEntry, UndoStep, VaultFS, VaultPatch } from './types.ts';
export { Vault } from './vault.ts';
