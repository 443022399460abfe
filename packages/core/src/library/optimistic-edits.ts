import { record } from './history.ts';
import { EditOverlay } from './overlay.ts';
import type { UndoStep, VaultPatch } from './types.ts';
import { requireSeen } from './unseen.ts';
import type { Vault } from './vault.ts';

/** Changes the library, and does the same whenever it is called again: ids and times are made outside of it. */
export type RepeatableChange = (overlay: EditOverlay) => void;

interface OptimisticEdit {
  label: string;
  change: RepeatableChange;
  passage?: object;
  settle: { resolve: () => void; reject: (error: unknown) => void };
  /** Whether all that was asked for before it is done. */
  due: boolean;
  /** What is being written of it. */
  patches?: readonly VaultPatch[];
  /** Holds what a failed try has written. */
  begun?: UndoStep;
}

/** Optimistic updates: edits that everybody sees already while they wait for the disk, the oldest first. */
export class OptimisticEdits {
  private readonly vault: Vault;
  private readonly edits: OptimisticEdit[] = [];
  /** The step that holds the latest passage. */
  private last: { passage: object; step: UndoStep } | undefined;
  private latest: { rev: number; library: EditOverlay } | undefined;

  constructor(vault: Vault) {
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
    if (this.latest?.rev !== this.vault.rev) this.latest = { rev: this.vault.rev, library: this.foresee() };
    return this.latest.library;
  }

  /** Shows the change. It is written once `due` has been called for it, by that or a later call of `write`. */
  add(label: string, change: RepeatableChange, passage?: object): { due: () => void; written: Promise<void> } {
    const library = this.library ?? new EditOverlay(this.vault);
    this.latest = undefined;
    change(library);
    const { promise: written, ...settle } = Promise.withResolvers<void>();
    const edit: OptimisticEdit = { label, change, passage, settle, due: false };
    this.edits.push(edit);
    this.latest = { rev: this.vault.rev + 1, library };
    this.vault.announce();
    const due = () => {
      edit.due = true;
    };
    return { due, written };
  }

  /** Writes all that is due. Rejects at the first one that the disk refuses, which stays the next to be written. */
  async write(): Promise<void> {
    while (this.areDue) await this.writeFirst(this.edits[0] as OptimisticEdit);
  }

  private async writeFirst(edit: OptimisticEdit): Promise<void> {
    const { vault } = this;
    const overlay = new EditOverlay(vault);
    let patches: VaultPatch[];
    try {
      edit.change(overlay);
      patches = overlay.toPatches();
      await requireSeen(vault, patches);
    } catch (error) {
      // Others have changed the library so that it has no place any more.
      this.edits.shift();
      vault.announce();
      edit.settle.reject(error);
      return;
    }
    const before = vault.lastChange;
    edit.patches = patches;
    const { passage, begun } = edit;
    const joined = passage && this.last?.passage === passage ? this.last.step : undefined;
    const goesInto = (previous: UndoStep) => previous === begun || previous === joined;
    try {
      await record(vault, { label: edit.label, origin: 'user', patches }, goesInto);
      if (passage && patches.length > 0) this.last = { passage, step: vault.lastChange as UndoStep };
    } catch (error) {
      if (vault.lastChange !== before) edit.begun = vault.lastChange;
      edit.patches = undefined;
      throw error;
    }
    this.edits.shift();
    if (patches.length === 0) vault.announce();
    edit.settle.resolve();
  }

  private foresee(): EditOverlay {
    const library = new EditOverlay(this.vault);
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
