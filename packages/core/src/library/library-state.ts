import type { Card, CardHead, MindMap } from '../formats/index.ts';
import { Heads } from './heads.ts';
import { cardsShown } from './map-tree.ts';
import type { EditOverlay } from './overlay.ts';
import { joinPath, setOf } from './paths.ts';
import { ReadParts } from './read-parts.ts';
import { TextReader } from './reading.ts';
import { StepStacks } from './step-stacks.ts';
import { Turns } from './turns.ts';
import type { SetEntry, UndoStep, VaultFS, VaultPatch } from './types.ts';
import { Whereabouts } from './whereabouts.ts';

/** What the engine knows of the files of cards and maps. Only `items.ts` changes it. */
class ItemFiles {
  /** Each map's file as last read or written, for the merge. */
  readonly mapDisk = new Map<string, string>();
  /** The texts of cards' files that another program has written, by their paths, as far as known. Kept for an undo. */
  readonly foreignCards = new Map<string, string>();
  /** Cards and maps in whose files the id of another one stands, by their paths, with the path of that one. */
  readonly copyOf = new Map<string, string>();
  /** What was deleted, by its path: another window may still put it to use. */
  readonly buried = new Map<string, Card | MindMap>();
}

/** All cards, also those whose texts are not in memory. */
export interface KnownCards {
  card(key: string): CardHead | undefined;
  allCards(): CardHead[];
  cardsOf(set: string): CardHead[];
}

/**
 * What an open library holds. Everything in this folder works on it, and `Vault` is its face to others. Sets, cards, maps
 * and nodes never change in place, so an object that is still the same says that nothing changed.
 */
export abstract class LibraryState {
  readonly fs: VaultFS;
  /** Whether files that other windows changed are merged before they are written. */
  readonly mergeOnWrite: boolean;
  /** Changed by `set-meta.ts`. */
  readonly sets = new Map<string, SetEntry>();
  /** Changed, as `heads` and `maps`, by `items.ts`. */
  readonly cards = new Map<string, Card>();
  /** Of the cards whose texts were let go. */
  readonly heads = new Heads();
  readonly maps = new Map<string, MindMap>();
  readonly files = new ItemFiles();
  readonly steps = new StepStacks();
  readonly whereabouts = new Whereabouts();
  readonly parts = new ReadParts();
  readonly turns = new Turns();
  /** The keys of cards with words that this window has yet to save. Their editors say so. */
  readonly beingWritten = new Set<string>();
  /** Called when changes begin to be written, with what tells the share that is; it gives what is called at their end. */
  readonly onWriting = new Set<(share: () => number) => () => void>();
  /** What `history.ts` has on its way to the disk. */
  readonly underWay = new Set<readonly VaultPatch[]>();

  private now = 0;
  private returned = 0;
  private revision = 0;
  private knownRevision = 0;
  private readonly touched = new Map<string, number>();
  private readonly versions = new Map<string, number>();
  private lastVersion = 0;
  private readonly unreadableFiles = new Set<string>();
  private readonly missedFiles = new Set<string>();
  private readonly unshown = new Map<string, Card | MindMap | undefined>();
  private readonly reader: TextReader;
  private readonly headReader: TextReader<CardHead>;
  private readonly subscribers = new Set<() => void>();
  private shown: { rev: number; cards: ReadonlySet<string> } | undefined;

  constructor(fs: VaultFS, mergeOnWrite = false) {
    this.fs = fs;
    this.mergeOnWrite = mergeOnWrite;
    this.reader = new TextReader(fs);
    const readTexts = async (paths: string[]) => (await fs.readHeads?.(paths)) ?? [];
    this.headReader = new TextReader({ readTexts, readText: async (path) => (await readTexts([path]))[0] ?? null });
  }

  readonly known: KnownCards = {
    card: (key) => this.cardHere(key) ?? this.heads.get(key),
    allCards: () => (this.heads.size > 0 ? [...this.allCards(), ...this.heads.values()] : this.allCards()),
    cardsOf: (set) => [...this.allCards().filter((card) => card.set === set), ...this.heads.of(set).values()],
  };

  /** The library as it will be when all is written that shows already; undefined when that is how it is. */
  protected abstract get ahead(): EditOverlay | undefined;

  /** Has a card read whose text was let go. */
  protected abstract fetchCard(key: string): void;

  /** Follows changes made elsewhere; a path may also be that of a set folder. */
  abstract reloadPaths(paths: readonly string[]): Promise<void>;

  /** Goes after a source that others have renamed, where one that has come since holds this `text` of it. */
  abstract followRenamed(file: string, text: string): Promise<boolean>;

  // These show what an edit `atOnce` has changed already; `cards` and `maps` hold what is written.
  card(key: string): Card | undefined {
    const card = this.cardHere(key);
    // Whoever shows it does so a moment later.
    if (!card && this.heads.has(key)) this.fetchCard(key);
    return card;
  }

  private cardHere(key: string): Card | undefined {
    const { ahead } = this;
    return ahead ? ahead.card(key) : this.cards.get(key);
  }

  map(key: string): MindMap | undefined {
    const { ahead } = this;
    return ahead ? ahead.map(key) : this.maps.get(key);
  }

  allCards(): Card[] {
    return this.ahead?.allCards() ?? [...this.cards.values()];
  }

  allMaps(): MindMap[] {
    return this.ahead?.allMaps() ?? [...this.maps.values()];
  }

  /** The set's maps, the oldest first. */
  mapsOf(set: string): MindMap[] {
    const age = ({ root, id }: MindMap) => `${this.known.card(root.card)?.created ?? '~'} ${id}`;
    const own: MindMap[] = [];
    // Views ask often, and a large library has thousands.
    for (const map of this.ahead?.allMaps() ?? this.maps.values()) if (map.set === set) own.push(map);
    return own.sort((a, b) => (age(a) < age(b) ? -1 : 1));
  }

  /** The keys of the cards that a map shows. */
  referenced(): ReadonlySet<string> {
    if (this.shown?.rev !== this.rev) {
      const cards = new Set<string>();
      for (const map of this.allMaps()) for (const card of cardsShown(map)) cards.add(card);
      this.shown = { rev: this.rev, cards };
    }
    return this.shown.cards;
  }

  /** The key by which a card is known now that had this one when it was last looked at. */
  presentCard(key: string): string {
    const tried = new Set<string>();
    for (let now: string | undefined = key; now && !tried.has(now); now = this.whereabouts.otherKey(now)) {
      if (this.known.card(now)) return now;
      tried.add(now);
    }
    return key;
  }

  isSource(file: string): boolean {
    const set = setOf(file);
    return this.sets.get(set)?.sources.some(({ path }) => joinPath(set, path) === file) ?? false;
  }

  /** Whether `read` has nothing to wait for, for what is drawn meanwhile. */
  isRead(set?: string): boolean {
    return set === undefined ? this.parts.has('whole') : this.parts.hasSet(set);
  }

  readText(path: string): Promise<string | null> {
    return this.reader.read(path);
  }

  /** Null where the card has to be read whole. */
  async readHead(path: string): Promise<CardHead | null> {
    return this.fs.readHeads ? this.headReader.read(path) : null;
  }

  /** Calls back after each change; returns the function that ends it. */
  subscribe(changed: () => void): () => void {
    this.subscribers.add(changed);
    return () => this.subscribers.delete(changed);
  }

  /** By path, what views still show of cards and maps that others have just changed. */
  get shownBefore(): ReadonlyMap<string, Card | MindMap | undefined> {
    return this.unshown;
  }

  keepShown(path: string, item: Card | MindMap | undefined): void {
    if (!this.unshown.has(path)) this.unshown.set(path, item);
  }

  /** `since`, by `changes`, says what there is to announce where it may be no more than texts that were read again. */
  announce(since?: number): void {
    this.unshown.clear();
    this.revision++;
    if (this.changes !== since) this.knownRevision++;
    for (const changed of [...this.subscribers]) changed();
  }

  /** Changes with everything that views show. */
  get rev(): number {
    return this.revision;
  }

  /** Changes with all that is `known`, and not when texts that were let go are read again. */
  get knownRev(): number {
    return this.knownRevision;
  }

  /** Counts the changes of what is `known`. */
  get changes(): number {
    return this.now - this.returned;
  }

  /** Counts the changes that matter to an undo. */
  get seq(): number {
    return this.now;
  }

  nextSeq(): number {
    return ++this.now;
  }

  /** When, by `seq`, items were last changed by others. */
  get touchedAt(): ReadonlyMap<string, number> {
    return this.touched;
  }

  /** Remembers that an item was changed by others. */
  touch(key: string): void {
    this.touched.set(key, this.nextSeq());
  }

  /** The text of a card is there again, and nothing else about the card is new. */
  touchText(key: string): void {
    this.touch(key);
    this.returned++;
  }

  /** It has come back as it was, which is no change by others. */
  untouch(key: string, at: number | undefined): void {
    if (at === undefined) this.touched.delete(key);
    else this.touched.set(key, at);
  }

  /** Rises with each change of a source, by library path. */
  get sourceVersions(): ReadonlyMap<string, number> {
    return this.versions;
  }

  /** Also when it leaves its path: the next one there has another version than any before. */
  noteSourceChange(file: string): void {
    this.versions.set(file, ++this.lastVersion);
  }

  /** Its views need no other one for its new place. */
  carrySourceVersion(from: string, to: string): void {
    const version = this.versions.get(from);
    if (version !== undefined) this.versions.set(to, version);
    this.noteSourceChange(from);
  }

  /** Set files, maps and cards that are there and can't be read as such, by their paths. */
  get unreadable(): ReadonlySet<string> {
    return this.unreadableFiles;
  }

  noteReadable(path: string, readable: boolean): void {
    if (readable !== this.unreadableFiles.has(path)) return;
    if (readable) this.unreadableFiles.delete(path);
    else this.unreadableFiles.add(path);
    this.nextSeq();
  }

  /** Files that could not be read when they changed; the next reload tries them again. */
  get missed(): ReadonlySet<string> {
    return this.missedFiles;
  }

  noteMissed(path: string, isMissed = true): void {
    if (isMissed) this.missedFiles.add(path);
    else this.missedFiles.delete(path);
  }

  /** The next step to undo is the last. */
  get undoStack(): readonly UndoStep[] {
    return this.steps.undo;
  }

  get redoStack(): readonly UndoStep[] {
    return this.steps.redo;
  }

  /** Drops the next step to undo (or redo) without applying it. */
  skipStep(redo = false): void {
    this.steps.drop(redo);
    this.announce();
  }

  /** The step that the next undo takes back. It is another one after every edit, undo and redo. */
  get lastChange(): UndoStep | undefined {
    return this.undoStack.at(-1);
  }

  /** When, by `seq`, a step was last written. */
  get stepAt(): StepStacks['writtenAt'] {
    return this.steps.writtenAt;
  }
}
