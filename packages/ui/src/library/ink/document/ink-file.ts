import { unreadableCopy } from '@lumivane/core/formats';
import { type InkDoc, isUnreadableInk, mergeInkDoc, rebaseInk, reconcileInk, sameInk } from '@lumivane/core/ink';
import type { Vault } from '@lumivane/core/library';
import { fileText } from './file-text.ts';

/** Makes a document of a file's text, null for no file. Never fails. */
export type ParseInk<T> = (text: string | null) => T;

export interface InkFilePorts {
  /** Something shown has changed. */
  changed(): void;
  /** There are edits to save; `save` rejects while that fails, and may be called again. */
  unsaved(save: () => Promise<void>): void;
  /** What could not be read was copied to this library path. */
  setAside(path: string): void;
}

interface Edit<T> {
  before: T;
  after: T;
  label: string;
}

const encode = (text: string): Uint8Array => new TextEncoder().encode(text);
const replay = <T extends InkDoc>(before: T, after: T, onto: T): T =>
  onto === before ? after : reconcileInk(onto, rebaseInk(before, after, onto));

/**
 * An open ink document. Edits show at once and reach the file one by one, each as a step of the library's history.
 * Edits and their undoing are made in whatever the file holds by then, so other windows lose nothing by them.
 */
export class InkFile<T extends InkDoc> {
  /** Null until it was read. */
  doc: T | null = null;
  /** Why it could not be read. */
  failure: unknown;
  /** The file holds something that is no ink document. */
  unreadable = false;

  private readonly vault: Vault;
  private readonly set: string;
  private readonly path: string;
  private readonly parse: ParseInk<T>;
  private readonly ports: InkFilePorts;
  /** The file as last read or written; without bytes when there is none that an edit could replace. */
  private saved: { doc: T; bytes: Uint8Array | null } | undefined;
  private readonly pendingEdits: Edit<T>[] = [];
  /** The source's version that `saved` stands for. */
  private version = -1;
  private queue: Promise<unknown> = Promise.resolve();

  constructor(vault: Vault, set: string, path: string, parse: ParseInk<T>, ports: InkFilePorts) {
    this.vault = vault;
    this.set = set;
    this.path = path;
    this.parse = parse;
    this.ports = ports;
  }

  get isSaved(): boolean {
    return this.pendingEdits.length === 0;
  }

  /** Reads the file when its version has moved by anything but the edits made here. */
  refresh(): Promise<void> {
    return this.inTurn(() => this.read()).catch((error) => {
      this.failure = error;
      this.ports.changed();
    });
  }

  update(change: (doc: T) => T, label: string): void {
    const before = this.doc;
    const changed = before && change(before);
    if (!before || !changed || changed === before) return;
    this.doc = reconcileInk(before, changed);
    this.pendingEdits.push({ before, after: this.doc, label });
    this.ports.changed();
    this.ports.unsaved(() => this.inTurn(() => this.write()));
  }

  private inTurn(job: () => Promise<void>): Promise<void> {
    const done = this.queue.then(job);
    this.queue = done.catch(() => {});
    return done;
  }

  private async read(): Promise<void> {
    const { vault, set, path } = this;
    const version = vault.sourceVersion(set, path);
    if (version === this.version) return;
    const bytes = await vault.readSource(set, path);
    const text = bytes && new TextDecoder().decode(bytes);
    const found = this.parse(text);
    const known = this.saved?.doc;
    this.version = version;
    this.failure = undefined;
    this.unreadable = isUnreadableInk(path, text);
    if (!text?.trim() || this.unreadable) return this.show({ doc: known ?? found, bytes: null });
    if (!known) return this.show({ doc: found, bytes });
    const merged = (mergeInkDoc(path, known, found, true) ?? found) as T;
    // What stayed the same stays the same object, and is not drawn again.
    const doc = rebaseInk(known, merged, known);
    this.show({ doc, bytes });
    if (sameInk(merged, found)) return;
    // Somebody wrote an older state over the file. Should this fail, the next edit writes it all.
    const restore = async (now: string | null) => fileText(mergeInkDoc(path, doc, this.parse(now), true) ?? doc);
    await vault.mergeIntoSource(set, path, restore).catch(() => {});
  }

  private show(saved: NonNullable<typeof this.saved>): void {
    this.saved = saved;
    let doc = saved.doc;
    for (const edit of this.pendingEdits) {
      const after = replay(edit.before, edit.after, doc);
      Object.assign(edit, { before: doc, after });
      doc = after;
    }
    this.doc = doc;
    this.ports.changed();
  }

  private async write(): Promise<void> {
    for (let edit = this.pendingEdits[0]; edit && this.saved; edit = this.pendingEdits[0]) {
      const { before, after, label } = edit;
      const bytes = encode(fileText(after));
      let written = bytes;
      const apply = async (text: string | null, path: string) => {
        const merged = await this.editText(text, path, before, after);
        written = encode(merged);
        return merged;
      };
      const revert = (text: string | null, path: string) => this.editText(text, path, after, before);
      await this.vault.recordSourceEdit(this.set, this.path, this.saved.bytes, bytes, label, { apply, revert });
      this.pendingEdits.shift();
      this.saved = { doc: after, bytes };
      // When it met the work of others, that is still to be read.
      if (written === bytes) this.version++;
      else void this.refresh();
    }
  }

  /** A file's text with the edit made in it. What can't be read is copied aside first. */
  private async editText(text: string | null, path: string, before: T, after: T): Promise<string> {
    const unreadable = isUnreadableInk(path, text);
    if (unreadable) {
      const { fs } = this.vault;
      const copy = unreadableCopy(path);
      await fs.writeBinary(copy, (await fs.readBinary(path)) ?? encode(text ?? ''));
      this.ports.setAside(copy);
    }
    const onto = text?.trim() && !unreadable ? this.parse(text) : before;
    return fileText(reconcileInk(onto, rebaseInk(before, after, onto)));
  }
}
