import { isFromAgent, type SetMeta } from '../formats/index.ts';
import { adoptCards } from './card-moves.ts';
import { copiesIn, type FileCopy } from './copies.ts';
import { followToSet } from './crossing.ts';
import { EditQueue } from './edit-queue.ts';
import { NotReadError, type Unread } from './errors.ts';
import { conflictsOf, edit, record } from './history.ts';
import { itemOf } from './items.ts';
import { cardsAbout, type Limits, letGo, neededByNextStep } from './letting-go.ts';
import { LibraryState } from './library-state.ts';
import { loadTexts, reloadPaths } from './loading.ts';
import { OptimisticEdits } from './optimistic-edits.ts';
import type { EditOverlay } from './overlay.ts';
import { dropLateLinks } from './partial-library.ts';
import { type Joining, Passage } from './passage.ts';
import { baseName, joinPath, setOf } from './paths.ts';
import * as pictures from './pictures.ts';
import { readSource } from './reading.ts';
import { ReadingProgress } from './reading-progress.ts';
import { finishRelocations, followSources } from './relocate.ts';
import { followRenamed } from './renamed-outside.ts';
import * as sets from './sets.ts';
import * as files from './source-files.ts';
import * as folders from './source-folders.ts';
import { sourceKindOf } from './source-kinds.ts';
import { adoptFromAgent, assertTakesFiles } from './source-list.ts';
import * as moves from './source-moves.ts';
import * as names from './source-names.ts';
import { scanSources, sourceAt } from './source-scan.ts';
import * as texts from './source-text.ts';
import { stepsAcross } from './steps-aside.ts';
import type { Origin, SetEntry, SourceEdits, SourceEntry, SourceMerge, UndoStep, VaultPatch } from './types.ts';
import { contentsOfSet, type SetContents } from './unseen.ts';
import { unwrittenIn } from './unwritten.ts';
import { writeMerged, writePatches } from './writing.ts';

/** The open library of a page, for all others: everything in it, its edits and its history. */
export class Vault extends LibraryState {
  private readonly reading = new ReadingProgress(this, (since) => this.completeReading(since));
  private readonly edits = new EditQueue((unread) => this.readMissing(unread));
  private readonly optimistic = new OptimisticEdits(this);
  private readonly fetching = new Set<string>();
  /** The user's edits that wait for their turn. */
  private readonly asked = new Set<{ mutate: (overlay: EditOverlay) => unknown }>();

  static isSourceName(name: string): boolean {
    return sourceKindOf(name) !== undefined;
  }

  protected get ahead(): EditOverlay | undefined {
    return this.optimistic.library;
  }

  /** The files that other programs have put beside the library's own, as further versions of these. */
  get copies(): FileCopy[] {
    return copiesIn(this);
  }

  /** Called with the old and the new library path of each source that gets another one. */
  get onSourceMoved(): Set<(from: string, to: string) => void> {
    return this.whereabouts.onSourceMoved;
  }

  /**
   * Reads the whole library. `outlined` is called when the sets and the names of their sources are there, and maps
   * and cards are read when it is done.
   */
  load(outlined?: () => Promise<unknown>): Promise<void> {
    return this.reading.load(outlined);
  }

  /**
   * Resolves when the set can be shown, which is read before the others, or without one when all cards are `known`. The
   * texts of sets that nobody has asked for in a while are let go again.
   */
  read(set?: string): Promise<void> {
    return set === undefined ? this.reading.begin().whole : this.reading.readSet(set);
  }

  /** Resolves when the texts of all cards are there, for a few minutes. */
  readTexts(): Promise<void> {
    return this.reading.readTexts();
  }

  private async readMissing(unread: Unread): Promise<void> {
    if (unread === 'texts') return this.readTexts();
    if ('set' in unread) return this.read(unread.set);
    await this.read();
    const before = this.changes;
    await this.parts.during(loadTexts(this, unread.cards));
    this.announce(before);
  }

  protected fetchCard(key: string): void {
    if (this.fetching.size === 0) Promise.resolve().then(() => this.fetchCards());
    this.fetching.add(key);
  }

  private fetchCards(): void {
    const paths = Array.from(this.fetching, (key) => itemOf('card', key).path);
    this.fetching.clear();
    this.reloadPaths(paths).catch(() => {});
  }

  /**
   * Lets go of texts, as long as closed sets hold more of them than a window should: of those first that nobody has asked
   * for in the longest time, and never of those that are `shown`, being edited or can be undone. Tells whether there is
   * more to do.
   */
  letGo(shown: () => ReadonlySet<string>, limits?: Limits): Promise<boolean> {
    return this.edits.take(async () => letGo(this, shown(), unwrittenIn(this, this.optimistic, []), limits));
  }

  /** Resolves when the sets and the names of their sources are there. Their maps and cards follow. */
  readOutline(): Promise<void> {
    return this.hasOutline ? Promise.resolve() : this.reading.begin().outline.promise;
  }

  /** Whether `readOutline` has nothing to wait for, for what is drawn meanwhile. */
  get hasOutline(): boolean {
    return this.parts.has('outline');
  }

  /** Whether no set or source has this library path. Nothing is missing before the outline has been read. */
  lacks(path: string): boolean {
    return this.hasOutline && !this.sets.has(path) && !this.isSource(path);
  }

  /** Whether there is no such card. None of a set is missing before that has been read. */
  lacksCard(key: string): boolean {
    const set = setOf(key);
    return this.lacks(set) || (!this.known.card(key) && (this.isRead() || this.isRead(set)));
  }

  private completeReading(since: number): Promise<void> {
    return this.edits.take(async () => {
      this.parts.reach('whole');
      await finishRelocations(this, since);
      await dropLateLinks(this);
      this.announce();
    }, true);
  }

  /** Keeps the reading of the whole library back until this resolves, while the page draws what was read first. */
  pauseReading(until: Promise<void>): void {
    this.parts.pauseUntil(until);
  }

  /** Follows changes made elsewhere once all has been read. Who reads the library later needs none of them. */
  async follow(paths: readonly string[]): Promise<void> {
    if (!this.reading.hasBegun) return;
    await this.read();
    await this.reloadPaths(paths);
  }

  /** Follows changes made elsewhere; a path may also be that of a set folder. */
  async reloadPaths(paths: readonly string[]): Promise<void> {
    const before = this.seq;
    await this.parts.during(reloadPaths(this, paths));
    if (this.seq !== before) this.announce();
  }

  /**
   * Runs the mutator over the library; its changes become one step to undo, or join the last step when `mergeWith`
   * accepts that or is its passage. Gives the mutator's result. When it throws, nothing is written. While the library is
   * being read, the edit waits for the sets that it touches. `mutate` may run more than once.
   *
   * What changes `atOnce` shows before the disk has it. When that refuses it, it stays in sight, and every later edit and
   * `settled` try it again first; this rejects only when it has no place any more. Its `mutate` does the same whenever it
   * is called: ids and times are made outside of it.
   */
  async edit<Result>(
    label: string,
    mutate: (overlay: EditOverlay) => Result,
    origin: Origin = 'user',
    mergeWith?: Joining,
    atOnce = false,
  ): Promise<Result> {
    const passage = mergeWith instanceof Passage ? mergeWith : undefined;
    if (!atOnce) {
      const asked = { mutate };
      const planned = (overlay: EditOverlay) => {
        const result = mutate(overlay);
        this.asked.delete(asked);
        return result;
      };
      if (origin === 'user') this.asked.add(asked);
      const written = this.takeTurn(() => edit(this, label, planned, origin, mergeWith), passage !== undefined);
      return written.finally(() => this.asked.delete(asked));
    }
    const { due, written } = this.optimistic.add(label, mutate, passage);
    const write = () => {
      due();
      return this.optimistic.write();
    };
    this.edits.take(write, true).catch(() => {});
    return written;
  }

  /** The user's changes of cards and maps that the disk may not have yet, each item's once. `makeAgain` takes them. */
  get unwritten(): VaultPatch[] {
    return unwrittenIn(
      this,
      this.optimistic,
      Array.from(this.asked, ({ mutate }) => mutate),
    );
  }

  /** Makes changes again that another page has left `unwritten`, merged with what was changed since, as one step to undo. */
  makeAgain(label: string, patches: VaultPatch[]): Promise<void> {
    const sets = patches.map(({ key }) => setOf(key));
    return this.takeWith(sets, () => record(this, { label, origin: 'user', patches }));
  }

  /** Writes patches without a step to undo. */
  apply(patches: readonly VaultPatch[]): Promise<void> {
    return writePatches(this, patches);
  }

  /** The step that was undone, if there was one. */
  undo(): Promise<UndoStep | undefined> {
    return this.revert(false);
  }

  redo(): Promise<UndoStep | undefined> {
    return this.revert(true);
  }

  private revert(redo: boolean): Promise<UndoStep | undefined> {
    const seen = this.seq;
    return this.takeTurn(async () => {
      if (this.isRead()) {
        const { sets, cards } = neededByNextStep(this, redo);
        this.need(sets, cards);
      }
      return names.revertAny(this, redo, seen);
    });
  }

  /** Names what the next undo (or redo) would overwrite although it was changed elsewhere since. */
  undoConflicts(redo = false): string[] {
    return conflictsOf(this, redo);
  }

  get canUndo(): boolean {
    return this.undoStack.length > 0 || this.optimistic.areWaiting;
  }

  get canRedo(): boolean {
    return this.redoStack.length > 0;
  }

  /** Runs work that changes cards or maps after all that was asked for before. It may `overtake` what waits to be read. */
  private takeTurn<Result>(work: () => Promise<Result>, overtake = false): Promise<Result> {
    const writeDue = () =>
      this.optimistic.write().catch((error) => {
        if (!(overtake && error instanceof NotReadError)) throw error;
      });
    return this.edits.take(async () => {
      if (this.optimistic.areDue) await writeDue();
      return work();
    }, overtake);
  }

  /** The same for work that needs these sets, and the place of every card. */
  private takeWith<Result>(sets: Iterable<string>, work: () => Promise<Result>): Promise<Result> {
    return this.takeTurn(async () => {
      if (!this.isRead()) throw new NotReadError({ cards: [] });
      this.need(sets);
      return work();
    });
  }

  /** The same for work after which all cards name what these sets hold anew. */
  private takeAbout<Result>(sets: readonly string[], work: () => Promise<Result>): Promise<Result> {
    const about = new Set(sets);
    return this.takeWith(about, () => {
      this.need([], cardsAbout(this, about));
      return work();
    });
  }

  private need(sets: Iterable<string>, cards: readonly string[] = []): void {
    for (const set of sets) if (!this.isRead(set)) throw new NotReadError({ set });
    if (cards.length > 0) throw new NotReadError({ cards });
  }

  createSet(name: string, more?: Partial<SetMeta>): Promise<SetEntry> {
    return sets.createSet(this, name, more);
  }

  /** What this window shows of the set now, for a later `deleteSet`. */
  contentsOfSet(set: string): SetContents {
    return contentsOfSet(this, set);
  }

  /**
   * Moves the set into the trash and gives its name there; undefined for a set that doesn't exist. Fails when the set
   * holds more than whoever deletes it has `seen`.
   */
  deleteSet(set: string, seen = this.isRead(set) ? this.contentsOfSet(set) : undefined): Promise<string | undefined> {
    return this.takeWith([set], () => sets.deleteSet(this, set, seen ?? this.contentsOfSet(set)));
  }

  /** How many steps that change other sets, too, can't be undone without this one. */
  stepsAcross(set: string): number {
    return stepsAcross(this, set);
  }

  restoreSet(trashName: string, set: string): Promise<SetEntry> {
    return this.takeWith([], () => sets.restoreSet(this, trashName, set));
  }

  /** Takes in a set folder that was put into the library by other means. */
  importSet(set: string): Promise<SetEntry> {
    return sets.importSet(this, set);
  }

  writeMeta(set: string, meta: SetMeta): Promise<void> {
    return sets.writeMeta(this, set, meta);
  }

  /** The width of the set's cards, kept as `cardWidth` in its meta; without one, the default again. */
  setCardWidth(set: string, width?: number): Promise<void> {
    return sets.setCardWidth(this, set, width);
  }

  setSourceOrder(set: string, names: readonly string[]): Promise<void> {
    return sets.setSourceOrder(this, set, names);
  }

  readAsset(set: string, path: string): Promise<Uint8Array | null> {
    return pictures.readAsset(this, set, path);
  }

  /** The path in the set of the picture that a card shows by its name. */
  findPicture(set: string, name: string): Promise<string | null> {
    return pictures.findPicture(this, set, name);
  }

  /** Stores a picture and gives its path inside the set, as `Card.image` holds it. */
  writeAsset(set: string, name: string, bytes: Uint8Array): Promise<string> {
    return pictures.writeAsset(this, set, name, bytes);
  }

  /** Copies to another set, under their names, the pictures that a text of this set shows. */
  copyPictures(set: string, text: string, target: string): Promise<void> {
    return pictures.copyPictures(this, set, text, target);
  }

  readCover(set: string): Promise<Uint8Array | null> {
    return pictures.readCover(this, set);
  }

  setCover(set: string, bytes?: Uint8Array | null, ext?: 'png' | 'jpg' | 'webp'): Promise<void> {
    return pictures.setCover(this, set, bytes ?? undefined, ext);
  }

  /** Fails with `HoldsSetsError` for a set that holds child sets. */
  assertTakesFiles(set: string): Promise<void> {
    return assertTakesFiles(this, set);
  }

  scanSources(set: string, meta: SetMeta): Promise<Pick<SetEntry, 'sources' | 'folders'>> {
    return scanSources(this.fs, set, meta);
  }

  freeSourceName(set: string, name: string): string {
    return files.freeSourceName(this, set, name);
  }

  /** What comes `fromAgent` loads nothing from the network until the user wants it. */
  importSource(
    set: string,
    name: string,
    bytes: Uint8Array,
    folder?: string,
    fromAgent?: boolean,
  ): Promise<SourceEntry> {
    return files.importSource(this, set, name, bytes, folder, fromAgent);
  }

  /**
   * As `importSource`, for a file that doesn't pass through the page: `write` puts it at the library path it is given.
   * Files of one name that come at the same time get names of their own.
   */
  addSource(
    set: string,
    name: string,
    write: (path: string) => Promise<unknown>,
    folder?: string,
    fromAgent?: boolean,
  ): Promise<SourceEntry> {
    return files.addSource(this, set, name, write, folder, fromAgent);
  }

  /** The same with several, which are written side by side. Tells of each what became of it. */
  addSources(
    set: string,
    sources: readonly files.NewSource[],
    folder?: string,
  ): Promise<PromiseSettledResult<SourceEntry>[]> {
    return files.addSources(this, set, sources, folder);
  }

  isFromAgent(set: string, path: string): boolean {
    const meta = this.sets.get(set)?.meta;
    return meta !== undefined && isFromAgent(meta, baseName(path));
  }

  /** From now on the source counts as the user's own. */
  adoptFromAgent(set: string, path: string): Promise<void> {
    return adoptFromAgent(this, set, baseName(path));
  }

  /** Registers a file that already lies in the set's sources. */
  adoptSource(set: string, name: string, folder?: string): Promise<SourceEntry> {
    return files.adoptSource(this, set, name, folder);
  }

  /** Writes over the source of that name, in whatever folder it is, or adds one. Its version rises. */
  writeSource(set: string, name: string, bytes: Uint8Array, folder?: string): Promise<SourceEntry> {
    return files.writeSource(this, set, name, bytes, folder);
  }

  /**
   * Writes edits of a source, or of its annotations, each as one step to undo. Its version rises. While `gather` waits
   * for more of them, other edits and undoing wait behind it. It waits for no library that is still being read.
   */
  recordSourceEdit(set: string, path: string, gather: () => Promise<SourceEdits>): Promise<void> {
    return this.takeTurn(async () => files.recordSourceEdit(this, set, path, await gather()), true);
  }

  /** Writes what `apply` makes of the file's text, without a step to undo. Its version rises. */
  async mergeIntoSource(set: string, path: string, apply: SourceMerge['apply']): Promise<void> {
    await writeMerged(this, joinPath(set, path), apply);
    this.announce();
  }

  /** Null when the file is missing. */
  readSource(set: string, path: string): Promise<Uint8Array | null> {
    return readSource(this, set, path);
  }

  /** Decoded, with line feeds only; null when the file is missing. With `toEdit` it throws where nobody may write. */
  readSourceText(set: string, path: string, toEdit = false): Promise<string | null> {
    return texts.readSourceText(this, set, path, toEdit);
  }

  /** Writes the text while the source still reads as `former`, null for no file; false when it doesn't. */
  replaceSourceText(set: string, path: string, text: string, former: string | null): Promise<boolean> {
    return texts.replaceSourceText(this, set, path, text, former);
  }

  /** Remembers in the set's file, as `compiled`, which PDF was made of the source of that name. */
  noteCompiled(set: string, source: string, name: string, sha256: string): Promise<void> {
    return texts.noteCompiled(this, set, source, name, sha256);
  }

  /** Rises whenever the source's content was replaced, here or elsewhere. */
  sourceVersion(set: string, path: string): number {
    return this.sourceVersions.get(joinPath(set, path)) ?? 0;
  }

  /** One step to undo, unless it only goes with something else. */
  renameSource(set: string, path: string, name: string, isStep = true): Promise<SourceEntry> {
    return this.takeAbout([set], () => names.renameSource(this, set, path, name, isStep));
  }

  /** The library path that a file has by now, as far as this window knows of its moves. */
  movedTo(file: string): string {
    return this.whereabouts.presentPath(file);
  }

  /** Where the source is now that was at this path in its set. One that others have moved is found by its name. */
  presentPath(set: string, path: string): string {
    const sources = this.sets.get(set)?.sources ?? [];
    const asked = joinPath(set, path);
    const file = this.movedTo(asked);
    if (this.isSource(asked)) {
      // Another one has taken the name since, and must not be mistaken for the first when it goes.
      if (this.isSource(file)) this.whereabouts.forgetSource(asked);
      return path;
    }
    if (!file.startsWith(`${set}/`)) return path;
    if (this.isSource(file)) return file.slice(set.length + 1);
    return sources.find(({ name }) => name === baseName(file))?.path ?? path;
  }

  /** The same for a library path. It also finds a source that this window has moved to another set. */
  presentFile(file: string): string {
    const set = setOf(file);
    const here = joinPath(set, this.presentPath(set, file.slice(set.length + 1)));
    return this.isSource(here) ? here : this.movedTo(file);
  }

  /** Goes after a source that others have renamed, where one that has come since holds this `text` of it. */
  followRenamed(file: string, text: string): Promise<boolean> {
    return followRenamed(this, file, text);
  }

  /** Resolves when the edits and moves that have begun are done. */
  settled(): Promise<void> {
    return this.takeTurn(async () => {});
  }

  /**
   * Takes note that others have moved a source, or a folder of them, and gives the old and new path of each that stays in
   * the set.
   */
  sourceMoved(set: string, from: string, to: string, target = set): Map<string, string> {
    const sources = this.sets.get(set)?.sources ?? [];
    if (target !== set) {
      const source = sources.find(({ path }) => path === from);
      const arrived = sourceAt(target, to);
      if (source && arrived && this.sets.has(target)) followToSet(this, source, arrived);
      return new Map();
    }
    const known = sources.map(({ path }) => path);
    const moved = known
      .filter((path) => path === from || path.startsWith(`${from}/`))
      .map((path) => [path, to + path.slice(from.length)] as const)
      .filter(([, now]) => !known.includes(now));
    if (moved.length > 0) followSources(this, set, new Map(moved));
    this.announce();
    return new Map(moved);
  }

  /** Into a folder, or without one to the top. */
  moveSource(set: string, path: string, folder?: string): Promise<SourceEntry> {
    return this.takeAbout([set], () => moves.moveSource(this, set, path, folder));
  }

  /** One step to undo. The cards that were cut from the source go along. */
  moveSourceToSet(...move: [set: string, path: string, target: string, folder?: string, origin?: Origin]) {
    return this.takeAbout([move[0], move[2]], () => moves.moveSourceToSet(this, ...move));
  }

  /**
   * Cards that `step` has brought into a map of another set belong to that one from now on, unless their own set still
   * shows them or has their source. That becomes part of the step.
   */
  adoptCards(keys: Iterable<string>, set: string, step: UndoStep): Promise<void> {
    const cards = [...keys];
    return this.takeAbout([...cards.map(setOf), set], () => adoptCards(this, cards, set, step));
  }

  /** Gives the file's path in the trash, for `restoreSource`. */
  deleteSource(set: string, path: string): Promise<string> {
    return this.takeWith([set], () => files.deleteSource(this, set, path));
  }

  restoreSource(set: string, trashPath: string, path: string): Promise<SourceEntry> {
    return this.takeWith([set], () => files.restoreSource(this, set, trashPath, path));
  }

  createSourceFolder(set: string, name: string, parent?: string): Promise<string> {
    return this.takeAbout([set], () => folders.createSourceFolder(this, set, name, parent));
  }

  moveSourceFolder(set: string, folder: string, parent?: string): Promise<string> {
    return this.takeAbout([set], () => folders.moveSourceFolder(this, set, folder, parent));
  }

  renameSourceFolder(set: string, folder: string, name: string): Promise<string> {
    return this.takeAbout([set], () => folders.renameSourceFolder(this, set, folder, name));
  }

  /** Dissolves the folder: what it holds moves up one level. */
  deleteSourceFolder(set: string, folder: string): Promise<void> {
    return this.takeAbout([set], () => folders.deleteSourceFolder(this, set, folder));
  }
}
