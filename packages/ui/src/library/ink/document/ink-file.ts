import { unreadableCopy } from '@lumivane/core/formats';
import { type InkDoc, isUnreadableInk, mergeInkDoc, rebaseInk, reconcileInk, sameInk } from '@lumivane/core/ink';
import { annotatedName, baseName, isAnnotationPath, type Vault } from '@lumivane/core/library';
import { createQueue } from '@lumivane/core/queue';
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
  /** A stroke is under way. */
  isWriting(): boolean;
}

interface Edit<T> {
  before: T;
  after: T;
  label: string;
}

/** A file of more characters than this is saved in pauses; the times are in milliseconds. */
const LARGE = 200_000;
const PAUSE = 500;
const LONGEST_WAIT = 5000;
/** The library's watch takes all changes of a file for the application's own during 3 s after it wrote there. */
const UNWATCHED = 3500;

const replay = <T extends InkDoc>(before: T, after: T, onto: T): T =>
  onto === before ? after : reconcileInk(onto, rebaseInk(before, after, onto));

/**
 * An open ink document. Edits show at once and reach the file in their order, each as a step of the library's history.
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
  /** The file as last read or written; without a text when there is none that an edit could replace. */
  private saved: { doc: T; text: string | null } | undefined;
  /** What was last written from here: it need not be parsed when it comes back, nor merged with what it was made of. */
  private lastMade: { doc: T; text: string; onto?: T } | undefined;
  private readonly pendingEdits: Edit<T>[] = [];
  /** The source's version that `saved` stands for. */
  private version = -1;
  /** When the source was added, by which a new one is known that has taken its name. */
  private added: string | undefined;
  private editedAt = 0;
  private recheck: ReturnType<typeof setTimeout> | undefined;
  private readonly inTurn = createQueue();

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

  /** The document without and with what the file has yet to take. */
  get unwritten(): { before: T; after: T } | undefined {
    const [first] = this.pendingEdits;
    return first && { before: first.before, after: this.doc! };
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
    this.editedAt = performance.now();
    this.ports.changed();
    this.ports.unsaved(() => this.inTurn(() => this.write()));
  }

  private lookAgainLater(): void {
    clearTimeout(this.recheck);
    this.recheck = setTimeout(() => this.inTurn(() => this.read(true)).catch(() => {}), UNWATCHED);
  }

  private async read(unasked = false): Promise<void> {
    const { vault, set, path } = this;
    const version = vault.sourceVersion(set, path);
    if (version === this.version && !unasked) return;
    const bytes = await vault.readSource(set, path);
    const text = bytes && new TextDecoder().decode(bytes);
    if (unasked && (text === null || text === this.saved?.text)) return;
    if (!unasked) this.lookAgainLater();
    const found = this.docOf(text);
    const known = this.isReplaced() ? undefined : this.saved?.doc;
    this.version = version;
    this.failure = undefined;
    this.unreadable = this.isUnreadable(text);
    if (!text?.trim() || this.unreadable) return this.show({ doc: known ?? found, text: null });
    if (!known || (found === this.lastMade?.doc && known === this.lastMade.onto))
      return this.show({ doc: found, text });
    const merged = (mergeInkDoc(path, known, found, true) ?? found) as T;
    // What stayed the same stays the same object, and is not drawn again.
    const doc = rebaseInk(known, merged, known);
    this.show({ doc, text });
    if (sameInk(merged, found)) return;
    // Somebody wrote an older state over the file. Should this fail, the next edit writes it all.
    const restore = async (now: string | null) => fileText(mergeInkDoc(path, doc, this.parse(now), true) ?? doc);
    await vault.mergeIntoSource(set, path, restore).catch(() => {});
  }

  /** Whether the name belongs to another source than at the last reading. */
  private isReplaced(): boolean {
    const name = baseName(this.path);
    const dates = this.vault.sets.get(this.set)?.meta.sourceAdded;
    const [former, added] = [this.added, dates?.[isAnnotationPath(name) ? annotatedName(name) : name]];
    this.added = added;
    return former !== undefined && added !== undefined && added !== former;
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
    const { saved, pendingEdits } = this;
    if (!saved || pendingEdits.length === 0) return;
    let done = { count: 0, doc: saved.doc, text: '' };
    let metOthers = false;
    const editing = (before: T, after: T) => (text: string | null, path: string) =>
      this.editText(text, path, before, after);
    await this.vault.recordSourceEdit(this.set, this.path, async () => {
      if ((saved.text?.length ?? 0) > LARGE) await this.pause();
      const { after: doc } = pendingEdits.at(-1)!;
      done = { count: pendingEdits.length, doc, text: fileText(doc) };
      return {
        before: saved.text,
        after: done.text,
        apply: (text, path) => {
          metOthers = true;
          return this.editText(text, path, saved.doc, doc);
        },
        steps: pendingEdits.map(({ before, after, label }) => ({
          label,
          merge: { apply: editing(before, after), revert: editing(after, before) },
        })),
      };
    });
    pendingEdits.splice(0, done.count);
    this.saved = done;
    this.lastMade = done;
    this.lookAgainLater();
    // The work of others is still to be read.
    if (metOthers) void this.refresh();
    else this.version++;
  }

  /** Waits for a pause in the writing, in which saving a large file holds up no stroke. */
  private async pause(): Promise<void> {
    const began = performance.now();
    const isBusy = (now: number) =>
      this.ports.isWriting()
        ? now - began < 2 * LONGEST_WAIT
        : now - began < LONGEST_WAIT && now - this.editedAt < PAUSE;
    while (isBusy(performance.now())) await new Promise((resolve) => setTimeout(resolve, PAUSE / 10));
  }

  /** A file's text with the edit made in it. What can't be read is copied aside first. */
  private async editText(text: string | null, path: string, before: T, after: T): Promise<string> {
    const unreadable = this.isUnreadable(text);
    if (unreadable) {
      const { fs } = this.vault;
      const copy = unreadableCopy(path);
      await fs.writeBinary(copy, (await fs.readBinary(path)) ?? new TextEncoder().encode(text ?? ''));
      this.ports.setAside(copy);
    }
    const onto = text?.trim() && !unreadable ? this.docOf(text) : before;
    const doc = reconcileInk(onto, rebaseInk(before, after, onto));
    this.lastMade = { doc, text: fileText(doc), onto };
    return this.lastMade.text;
  }

  private docOf(text: string | null): T {
    return text === this.lastMade?.text ? this.lastMade.doc : this.parse(text);
  }

  private isUnreadable(text: string | null): boolean {
    return text !== this.lastMade?.text && isUnreadableInk(this.path, text);
  }
}
