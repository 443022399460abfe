import { NotReadError } from './errors.ts';
import { record } from './history.ts';
import type { LibraryState } from './library-state.ts';
import { EditOverlay } from './overlay.ts';
import { plan } from './partial-library.ts';
import { Passage } from './passage.ts';
import type { VaultPatch } from './types.ts';
import { requireSeen } from './unseen.ts';

interface OptimisticEdit {
  label: string;
  change: (overlay: EditOverlay) => unknown;
  /** A try that has failed on the way has begun its step. */
  passage: Passage;
  settle: { resolve: (result: unknown) => void; reject: (error: unknown) => void };
  /** Whether all that was asked for before it is done. */
  due: boolean;
  /** What is being written of it. */
  patches?: readonly VaultPatch[];
}

/** Optimistic updates: edits that everybody sees already while they wait for the disk, the oldest first. */
export class OptimisticEdits {
  private readonly vault: LibraryState;
  private readonly edits: OptimisticEdit[] = [];
  private latest: { rev: number; library: EditOverlay } | undefined;

  constructor(vault: LibraryState) {
    this.vault = vault;
  }

  get areWaiting(): boolean {
    return this.edits.length > 0;
  }

  /** Whether a write has failed and must be done before anything else. */
  get areDue(): boolean {
    return this.edits[0]?.due === true;
  }

  /** The library as it will be when all is written; undefined when that is how it is. */
  get library(): EditOverlay | undefined {
    if (!this.areWaiting) return undefined;
    if (this.latest?.rev !== this.vault.rev)
      this.latest = { rev: this.vault.rev, library: this.layOver(new EditOverlay(this.vault)) };
    return this.latest.library;
  }

  /** Shows the change. It is written once `due` has been called for it, by that or a later call of `write`. */
  add<Result>(
    label: string,
    change: (overlay: EditOverlay) => Result,
    passage = new Passage(),
  ): { due: () => void; written: Promise<Result> } {
    const library = this.library ?? new EditOverlay(this.vault);
    this.latest = undefined;
    change(library);
    const { promise, ...settle } = Promise.withResolvers<unknown>();
    const edit: OptimisticEdit = { label, change, passage, settle, due: false };
    this.edits.push(edit);
    this.latest = { rev: this.vault.rev + 1, library };
    this.vault.announce();
    const due = () => {
      edit.due = true;
    };
    return { due, written: promise as Promise<Result> };
  }

  /** Writes all that is due. Rejects at the first one that can't be written yet, which stays the next to be written. */
  async write(): Promise<void> {
    while (this.areDue) await this.writeFirst(this.edits[0] as OptimisticEdit);
  }

  private async writeFirst(edit: OptimisticEdit): Promise<void> {
    const { vault } = this;
    let planned: { result: unknown; patches: VaultPatch[] };
    try {
      planned = plan(vault, edit.change);
      await requireSeen(vault, planned.patches);
    } catch (error) {
      if (error instanceof NotReadError) throw error;
      // Others have changed the library so that it has no place any more.
      this.edits.shift();
      vault.announce();
      edit.settle.reject(error);
      return;
    }
    const { result, patches } = planned;
    edit.patches = patches;
    try {
      await record(vault, { label: edit.label, origin: 'user', patches }, edit.passage);
    } catch (error) {
      edit.patches = undefined;
      throw error;
    }
    this.edits.shift();
    if (patches.length === 0) vault.announce();
    edit.settle.resolve(result);
  }

  /** Makes them all in `library`, and gives that. */
  layOver(library: EditOverlay): EditOverlay {
    for (const { change, patches } of this.edits) {
      if (patches) library.put(patches);
      else {
        try {
          change(library);
        } catch {
          // It will be dropped when its turn comes.
        }
      }
    }
    return library;
  }
}
