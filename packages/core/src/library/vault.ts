import type { Card, MindMap, SetMeta } from '../formats/index.ts';
import type { EditOverlay } from './overlay.ts';
import { sourceKindOf } from './source-kinds.ts';
import type { Origin, SetEntry, SourceEntry, UndoStep, VaultFS, VaultPatch } from './types.ts';

const unfinished = (): never => {
  throw new Error('The library engine is being written.');
};

/** The open library: everything in it, its edits and its history. */
export class Vault {
  readonly fs: VaultFS;
  readonly mergeOnWrite: boolean;
  readonly sets = new Map<string, SetEntry>();
  readonly cards = new Map<string, Card>();
  readonly maps = new Map<string, MindMap>();
  /** Changes with everything that views show. */
  rev = 0;

  constructor(fs: VaultFS, mergeOnWrite: boolean) {
    this.fs = fs;
    this.mergeOnWrite = mergeOnWrite;
  }

  static isSourceName(name: string): boolean {
    return sourceKindOf(name) !== undefined;
  }

  card(key: string): Card | undefined {
    return this.cards.get(key);
  }
  map(key: string): MindMap | undefined {
    return this.maps.get(key);
  }
  allCards(): Card[] {
    return [...this.cards.values()];
  }
  allMaps(): MindMap[] {
    return [...this.maps.values()];
  }
  mapsOf(_set: string): MindMap[] {
    return unfinished();
  }
  /** The keys of the cards that a map shows. */
  referenced(): ReadonlySet<string> {
    return unfinished();
  }

  load(): Promise<void> {
    return unfinished();
  }
  loadSet(_set: string, _meta: SetMeta): Promise<void> {
    return unfinished();
  }
  /** Follows changes made elsewhere; a path may also be a set folder. */
  reloadPaths(_paths: string[]): Promise<void> {
    return unfinished();
  }
  /** Calls back after each change; returns the unsubscribe function. */
  subscribe(_changed: () => void): () => void {
    return unfinished();
  }

  edit<Result>(
    _label: string,
    _mutate: (overlay: EditOverlay) => Result,
    _origin: Origin = 'user',
    _mergeWith?: (previous: UndoStep) => boolean,
  ): Promise<Result> {
    return unfinished();
  }
  apply(_patches: VaultPatch[]): Promise<void> {
    return unfinished();
  }
  /** The step that was undone; undefined when there was none. */
  undo(): Promise<UndoStep | undefined> {
    return unfinished();
  }
  redo(): Promise<UndoStep | undefined> {
    return unfinished();
  }
  /** Names what the next undo (or redo) would overwrite although it was changed elsewhere since. */
  undoConflicts(_redo = false): string[] {
    return unfinished();
  }
  /** Drops the next step to undo (or redo) without applying it. */
  skipStep(_redo = false): void {}
  /** The step that the next undo reverts; it changes with every edit, undo and redo. */
  get lastChange(): UndoStep | undefined {
    return unfinished();
  }
  get canUndo(): boolean {
    return unfinished();
  }
  get canRedo(): boolean {
    return unfinished();
  }

  createSet(_name: string, _more?: Partial<SetMeta>): Promise<SetEntry> {
    return unfinished();
  }
  /** The set's name in the trash; undefined for a set that doesn't exist. */
  deleteSet(_set: string): Promise<string | undefined> {
    return unfinished();
  }
  restoreSet(_trashName: string, _set: string): Promise<SetEntry> {
    return unfinished();
  }
  /** Takes in a set folder that was written straight into the library. */
  importSet(_set: string): Promise<SetEntry> {
    return unfinished();
  }
  writeMeta(_set: string, _meta: SetMeta): Promise<void> {
    return unfinished();
  }
  /** The card width of the whole set; without a width, the default again. */
  setCardWidth(_set: string, _width?: number): Promise<void> {
    return unfinished();
  }
  readAsset(_set: string, _path: string): Promise<Uint8Array | null> {
    return unfinished();
  }
  /** Stores a picture under a free name; returns its path relative to the set, as `Card.image` holds it. */
  writeAsset(_set: string, _name: string, _bytes: Uint8Array): Promise<string> {
    return unfinished();
  }
  readCover(_set: string): Promise<Uint8Array | null> {
    return unfinished();
  }
  setCover(_set: string, _bytes?: Uint8Array, _ext?: 'png' | 'jpg' | 'webp'): Promise<void> {
    return unfinished();
  }

  /** Fails with `HoldsSetsError` for a set that holds child sets. */
  assertTakesFiles(_set: string): Promise<void> {
    return unfinished();
  }
  freeSourceName(_set: string, _name: string): string {
    return unfinished();
  }
  importSource(_set: string, _name: string, _bytes: Uint8Array, _folder?: string): Promise<SourceEntry> {
    return unfinished();
  }
  adoptSource(_set: string, _name: string, _folder?: string): Promise<SourceEntry> {
    return unfinished();
  }
  writeSource(_set: string, _name: string, _bytes: Uint8Array, _folder?: string): Promise<SourceEntry> {
    return unfinished();
  }
  /** Records a source's new bytes as one undoable step and writes them. */
  recordSourceEdit(
    _set: string,
    _path: string,
    _before: Uint8Array,
    _after: Uint8Array,
    _label: string,
  ): Promise<void> {
    return unfinished();
  }
  readSource(_set: string, _path: string): Promise<Uint8Array | null> {
    return unfinished();
  }
  /** Rises each time the source's content is replaced. */
  sourceVersion(_set: string, _path: string): number {
    return unfinished();
  }
  renameSource(_set: string, _path: string, _name: string): Promise<SourceEntry> {
    return unfinished();
  }
  moveSource(_set: string, _path: string, _folder?: string): Promise<SourceEntry> {
    return unfinished();
  }
  moveSourceToSet(_set: string, _path: string, _target: string): Promise<SourceEntry> {
    return unfinished();
  }
  setSourceOrder(_set: string, _names: string[]): Promise<void> {
    return unfinished();
  }
  /** The file's path in the trash. */
  deleteSource(_set: string, _path: string): Promise<string> {
    return unfinished();
  }
  restoreSource(_set: string, _trashPath: string, _path: string): Promise<SourceEntry> {
    return unfinished();
  }
  createSourceFolder(_set: string, _name: string, _parent?: string): Promise<string> {
    return unfinished();
  }
  moveSourceFolder(_set: string, _folder: string, _parent?: string): Promise<string> {
    return unfinished();
  }
  renameSourceFolder(_set: string, _folder: string, _name: string): Promise<string> {
    return unfinished();
  }
  deleteSourceFolder(_set: string, _folder: string): Promise<void> {
    return unfinished();
  }
}
