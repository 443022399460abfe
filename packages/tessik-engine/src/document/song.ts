/*
 * Keeps one song open and lets its tables change only as whole steps. Edits, merges and replays
 * write to the store, which collects the changes; on failure they are rolled back, otherwise they
 * are taken out as one list, put into the history and announced. Undo and redo take their changes
 * from the history instead. All ways end in `announce`, which raises the version and tells
 * listeners; it has to come after the history is updated, because the event carries the undo and
 * redo flags.
 */
import { dirname } from 'node:path';
import {
  type BarMap,
  barAt,
  type Command,
  type Commit,
  type Flags,
  type Foreign,
  type HistoryItem,
  mergeSongs,
  type PatchEvent,
  REFUSALS,
  type Rows,
  type SongFile,
  sameValue,
  TABLES,
  type TableName,
  type Tables,
  type Transacted,
} from '@lumivane/core/music';
import {
  type Context,
  isAgent,
  issueOf,
  type OwnedTable,
  refusal,
  type Song,
  type TransactOptions,
} from '../engine/index.ts';
import { actorOf } from './actor.ts';
import { checkCommand, runCommand } from './commands/index.ts';
import { Edit, withoutUndefined } from './edit.ts';
import { apply, History, type Step, type StoredHistory } from './history.ts';
import { withOwnPaths } from './paths.ts';
import { settle } from './settle.ts';
import { patchesOf, type RowChange, Store } from './store.ts';
import { isUsable } from './stored-rows.ts';

type Output = Commit['outputs'][number];

/**
 * What the host supplies for one song. `records` is held by reference and written to by `keep`, so
 * the host sees those changes in its own object.
 */
export interface SongOptions {
  id: string;
  path: string;
  tables: Tables;
  history?: StoredHistory | undefined;
  /** 1 unless given. */
  version?: number | undefined;
  /**
   * A function, asked anew for each message, so a change of language takes effect at once.
   */
  lang: Context['lang'];
  /**
   * Called before the listeners that joined through `onChange`; an error thrown here is logged and
   * goes no further.
   */
  emit(event: PatchEvent): void;
  log(line: string): void;
  /** Refuses what an agent may not name. */
  checkAgent(commands: readonly Command[]): void;
  /** Refuses instruments that could never sound. */
  checkInstruments(commands: readonly Command[]): void;
  /** What the file holds beside the tables. */
  records: Record<string, unknown>;
  /** Hears of each change of those. */
  kept?(name: string): void;
  /**
   * The part that may take time. It stands apart from `transact`, which must not wait.
   */
  intake(song: Song, commands: readonly Command[], signal?: AbortSignal): Promise<Command[]>;
}

/** What one version of the song has brought, so that it can be done anew. */
export interface Done extends Pick<PatchEvent, 'kind' | 'patches'> {
  /**
   * Used for replayed edits only; a replayed undo or redo gets the step's own label or the default
   * one.
   */
  label: string;
  actor: string;
}

/** An open song: its tables, its history and who listens to them. */
export class OpenSong implements Song {
  readonly id: string;
  readonly path: string;
  readonly history = new History();
  private readonly store: Store;
  private readonly options: SongOptions;
  private readonly listeners = new Set<(change: PatchEvent) => void>();
  private readonly closing = new Set<() => void>();
  private readonly finishing = new Set<() => Promise<unknown>>();
  /**
   * Events not yet told to everybody. While it holds something, an `announce` further up the stack
   * is still working through it.
   */
  private readonly news: PatchEvent[] = [];
  private revision: number;

  constructor(options: SongOptions) {
    this.options = options;
    this.id = options.id;
    this.path = options.path;
    this.revision = options.version ?? 1;
    this.store = new Store(options.tables);
    // A stored history that can't be read costs the undo steps, not the song: the error is logged
    // and opening goes on. The store comes first because reading needs its rows.
    try {
      if (options.history) this.history.read(options.history, this.store);
    } catch (error) {
      options.log(`history of ${options.path}: ${error}`);
    }
  }

  get folder(): string {
    return dirname(this.path);
  }

  get version(): number {
    return this.revision;
  }

  get tables(): Tables {
    return this.store.tables;
  }

  get bars(): BarMap {
    return this.store.time.bars;
  }

  get flags(): Flags {
    return { canUndo: this.history.canUndo, canRedo: this.history.canRedo };
  }

  rowsOf<T extends OwnedTable>(table: T, owner: string): Rows[T][] {
    return this.store.rowsOf(table, owner);
  }

  record(name: string): unknown {
    // Own keys only, so a name like `toString` gives undefined and not something inherited.
    return Object.hasOwn(this.options.records, name) ? this.options.records[name] : undefined;
  }

  /**
   * Outside the tables: no new version, no undo step and no event, only the call to `kept`.
   */
  keep(name: string, record: object): void {
    this.options.records[name] = record;
    this.options.kept?.(name);
  }

  async withSound(
    commands: Command[],
    { actor = 'human', signal }: { actor?: string; signal?: AbortSignal } = {},
  ): Promise<Command[]> {
    // Checked before the wait, so a malformed command starts no work. `transact` checks again what
    // comes out of here.
    for (const command of commands) checkCommand(command);
    if (isAgent(actor)) this.options.checkAgent(commands);
    return this.options.intake(this, commands, signal);
  }

  /**
   * All commands count or none. There is no await between the check of the version and the commit,
   * so no other edit can slip in between.
   */
  transact(given: Command[], { actor = 'human', label, expectedVersion }: TransactOptions = {}): Transacted {
    if (expectedVersion !== undefined && expectedVersion !== this.revision)
      throw refusal(
        REFUSALS.versionConflict,
        `工程已经是第 ${this.revision} 版`,
        `The project is at version ${this.revision}`,
      );
    const commands = withoutUndefined(given);
    // All checks come before the first write, so a bad last command is found while the store is
    // still untouched.
    for (const command of commands) checkCommand(command);
    if (isAgent(actor)) this.options.checkAgent(commands);
    this.options.checkInstruments(commands);
    const edit = new Edit(this.store);
    const outputs: Output[] = [];
    try {
      // Each command sees what those before it wrote. The output is taken right after each one, so
      // `outputs[i]` belongs to `commands[i]`.
      for (const command of commands) {
        runCommand(edit, withOwnPaths(command, this.folder));
        outputs.push(this.store.takeOutput());
      }
      // Inside the try, so a refusal by one of the song's rules also undoes the commands.
      settle(edit);
    } catch (error) {
      this.store.rollBack();
      throw error;
    }
    const changes = this.store.takeChanges();
    // Commands that changed nothing leave no history step, no event and no new version.
    if (changes.length === 0) return { commit: null, version: this.revision, ...this.flags };

    const lang = this.options.lang();
    const issues = edit.remarks.map((remark) => issueOf(remark, lang));
    const step: Step = { label: label || this.defaultLabel(), actor, time: Date.now(), changes };
    this.history.add(step, (table, id) => this.store.get(table, id));
    // Read before `announce`, which raises the revision.
    const baseVersion = this.revision;
    this.announce(changes, 'redo', 'edit', actor, issues);
    const commit: Commit = {
      version: this.revision,
      baseVersion,
      kind: 'edit',
      actor: actorOf(actor),
      label: step.label,
      group: actorOf(actor).user,
      resync: false,
      issues,
      outputs,
    };
    return { commit, version: this.revision, ...this.flags };
  }

  /**
   * Takes in what another device or program has made of the song since `base`. While nothing here `isOwn` since then,
   * all of theirs counts. Gives what now stands beside the tables, and whether all of theirs is in the song; nothing when
   * the two don't go together.
   */
  join(
    base: SongFile,
    theirs: SongFile,
    { foreign, isOwn }: { foreign: Foreign; isOwn: boolean },
  ): { foreign: Foreign; isWhole: boolean } | undefined {
    // A three-way merge: what both sides have made of `base`. `foreign` is what stands beside the
    // tables here.
    const merged = mergeSongs(base, { tables: this.tables, foreign }, theirs);
    if (!merged) return undefined;
    try {
      for (const table of TABLES) {
        const rows = merged.song.tables[table];
        for (const id of Object.keys(this.tables[table])) if (!(id in rows)) this.store.remove(table, id);
        // Compared by identity, so rows that the merge passed on as the same object don't show up
        // as changes.
        for (const [id, row] of Object.entries(rows))
          if (row !== this.store.get(table, id)) this.store.put(table, id, row);
      }
      // Two sides that each kept the rules can break them together, such as by clips in the same
      // bar. With nothing of our own there is no such mix, and theirs is taken as it stands.
      if (isOwn) settle(new Edit(this.store));
    } catch (error) {
      // A broken rule ends like a failed merge: the song stays as it was and the caller gets
      // undefined.
      this.store.rollBack();
      this.options.log(`${this.path}: ${error}`);
      return undefined;
    }
    const changes = this.store.takeChanges();
    if (changes.length > 0) {
      const label = this.options.lang() === 'zh' ? '别处的修改' : 'Changes from elsewhere';
      const step: Step = { label, actor: 'human', time: Date.now(), changes };
      this.history.addBeneath(step, (table, id) => this.store.get(table, id));
      this.announce(changes, 'redo', 'edit', 'human');
    }
    // Conflicts only count when there was something of our own to conflict with.
    return { foreign: merged.song.foreign, isWhole: !isOwn || merged.conflicts === 0 };
  }

  /** Does anew what was done before an engine died. Throws, and changes nothing, when that would leave no song. */
  redoDone({ kind, patches, label, actor }: Done): void {
    // An undo or redo is best replayed as one, which keeps the history in step. That is done only
    // when the next step would give the very same patches, worked out through `withoutListening`
    // just as `travel` does. Otherwise the patches are applied below as an ordinary edit.
    if (kind !== 'edit') {
      const step = this.history.next(kind);
      const changes = step?.changes.map((change) => this.withoutListening(change, kind));
      // The file may have come from elsewhere, without the steps that led there.
      if (changes && sameValue(patchesOf(changes, kind), patches)) return void this.travel(kind, actor);
    }
    const rowOf = (table: TableName, id: string) => this.store.get(table, id);
    for (const [key, row] of apply(patches, rowOf)) {
      // Split at the first slash: `notes/n1` gives `notes` and `n1`.
      const [table, id] = [key.slice(0, key.indexOf('/')) as TableName, key.slice(key.indexOf('/') + 1)];
      if (row) this.store.put(table, id, row as Rows[typeof table]);
      else this.store.remove(table, id);
    }
    // Looked at once all patches are in, since a row may refer to another that a later patch
    // brings.
    const broken = patches.find(({ table, id }) => !isUsable(table, id, rowOf(table, id), rowOf));
    if (broken) {
      this.store.rollBack();
      throw new Error(`${kind} breaks ${broken.table}/${broken.id}`);
    }
    const changes = this.store.takeChanges();
    const name = kind === 'edit' ? label : this.defaultLabel();
    this.history.add({ label: name, actor, time: Date.now(), changes }, rowOf);
    // Goes out as an edit even if it was an undo, because the history has just gained a new step
    // for it.
    this.announce(changes, 'redo', 'edit', actor);
  }

  undo(actor = 'human'): Flags {
    return this.travel('undo', actor);
  }

  redo(actor = 'human'): Flags {
    return this.travel('redo', actor);
  }

  items(): HistoryItem[] {
    return this.history.items();
  }

  onChange(listener: (change: PatchEvent) => void): () => void {
    this.listeners.add(listener);
    // The caller gets back the function that ends the subscription.
    return () => this.listeners.delete(listener);
  }

  onClose(listener: () => void): void {
    this.closing.add(listener);
  }

  beforeClose(finish: () => Promise<unknown>): void {
    this.finishing.add(finish);
  }

  async finish(): Promise<void> {
    // All are started together, and one that rejects doesn't keep the others from finishing.
    await Promise.allSettled([...this.finishing].map((finish) => finish()));
  }

  /** Tells everybody who holds something of the song. */
  end(): void {
    // Both sets are emptied afterwards, so a second call tells nobody twice.
    for (const listener of this.closing) listener();
    this.closing.clear();
    this.listeners.clear();
  }

  /**
   * With nothing to undo or redo there is no step: the version stays and just the flags come back.
   */
  private travel(way: 'undo' | 'redo', actor: string): Flags {
    const step = way === 'undo' ? this.history.undo() : this.history.redo();
    if (step) {
      const changes = step.changes.map((change) => this.withoutListening(change, way));
      this.store.apply(changes, way);
      this.announce(changes, way, way, actor);
    }
    return this.flags;
  }

  /** Undo and redo open no microphone: whoever wore headphones then may sit before loudspeakers now. */
  private withoutListening(change: RowChange, way: 'undo' | 'redo'): RowChange {
    const { table, id } = change;
    if (table !== 'tracks') return change;
    // The row as it is now, not as the step recorded it, so the patch starts from what is really
    // there.
    const from = this.store.get('tracks', id);
    let to = (way === 'undo' ? change.before : change.after) as Rows['tracks'] | undefined;
    const isHeard = (track: typeof to) => (track?.record?.monitor ?? 'off') !== 'off';
    // Only switching on is held back. From `off`, an undo that leads to `direct` loses the
    // `monitor` field, which reads as off; from `fx` it goes to `direct` as recorded.
    if (to && isHeard(to) && !isHeard(from)) {
      // Copies, so the row kept in the history isn't altered.
      const { monitor: _, ...record } = to.record!;
      to = { ...to, record };
    }
    // Back into the order of the step: for an undo the goal is the `before`. A side without a row
    // is left out, which marks a made or deleted track.
    const [before, after] = way === 'undo' ? [to, from] : [from, to];
    return { table, id, ...(before && { before }), ...(after && { after }) };
  }

  private announce(
    changes: readonly RowChange[],
    way: 'undo' | 'redo',
    kind: PatchEvent['kind'],
    actor: string,
    issues: PatchEvent['issues'] = [],
  ): void {
    const barsOf = this.barsOfSound(changes);
    const event: PatchEvent = {
      ev: 'patch',
      project: this.id,
      version: this.revision + 1,
      baseVersion: this.revision,
      patches: patchesOf(changes, way),
      ...(barsOf && { barsOf }),
      kind,
      actor: actorOf(actor),
      ...(issues.length > 0 && { issues }),
      ...this.flags,
    };
    // Raised before anybody is told, so a listener that asks for the version gets the new one.
    this.revision++;
    this.news.push(event);
    // Whoever edits the song from a listener is heard after this one.
    if (this.news.length > 1) return;
    // An event leaves the queue only after all have heard it. If a listener of version 6 makes an
    // edit, version 7 finds the queue occupied, is just added and goes out once 6 has reached
    // everyone.
    for (; this.news.length > 0; this.news.shift()) this.tell(this.news[0]);
  }

  /** The change is made, whatever those make of it who hear of it. */
  private tell(event: PatchEvent): void {
    // The list is copied first, so a listener that joins during the call hears from the next event
    // on.
    for (const listener of [this.options.emit, ...this.listeners])
      try {
        listener(event);
      } catch (error) {
        this.options.log(`version ${event.version}: ${error instanceof Error ? error.stack : String(error)}`);
      }
  }

  /** Where the touched audio clips sound, before and after. */
  private barsOfSound(changes: readonly RowChange[]): PatchEvent['barsOf'] {
    // Made only to measure where sound ends; nothing is written through it.
    const edit = new Edit(this.store);
    const bars = changes
      .filter((change) => change.table === 'audioClips')
      .map(({ id, before, after }): [string, [number, number]] => {
        // A new clip has only the row after, a deleted one only the row before. With both, one
        // range spans them: a move from bars 2 to 3 to bars 6 to 7 gives 2 to 7, the bars between
        // included.
        const rows = [before, after].filter((row) => row !== undefined) as Rows['audioClips'][];
        const first = Math.min(...rows.map((row) => row.startTick));
        const end = Math.max(...rows.map((row) => edit.endOfSound(row)));
        return [`audioClips/${id}`, [barAt(this.bars, first).bar, barAt(this.bars, end - 1).bar]];
      });
    // Undefined and not an empty object, so `announce` leaves the field out.
    return bars.length > 0 ? Object.fromEntries(bars) : undefined;
  }

  private defaultLabel(): string {
    return this.options.lang() === 'zh' ? '编辑' : 'Edit';
  }
}
