import { tx } from '@lumivane/core/i18n';
import type { Vault } from '@lumivane/core/library';
import { createQueue } from '@lumivane/core/queue';
import { mergeTexts } from '@lumivane/core/text';
import { keepSaving, noteUnsaved, type Unsaved } from '../../../frame/app/index.ts';
import { saveAfter } from '../../../kit/controls/index.ts';
import { saveNoteVersion } from './versions.ts';

const PAUSE = 500;
/** Who never pauses is saved all the same. */
const MOST_UNSAVED = 1000;
/** A version at every save would soon push out the useful ones. */
const VERSION_INTERVAL = 5 * 60_000;
const MOST_ATTEMPTS = 8;

let count = 0;

/** The set and the path in it of a note's reference. */
const placeOf = (ref: string): [set: string, path: string] => {
  const end = ref.indexOf('/');
  return [ref.slice(0, end), ref.slice(end + 1)];
};

/** In the file's own encoding, in which it is also written. Null for a file that is gone. */
export const readNote = (vault: Vault, ref: string): Promise<string | null> => vault.readSourceText(...placeOf(ref));

/**
 * A note's text in this window. It saves itself after a short pause, and never over what was written elsewhere: the
 * file is replaced only while it holds the text that the draft builds on, and otherwise both are merged. When the note is
 * renamed, its draft goes along.
 */
export class NoteDraft {
  value: string;
  /** Where the user is typing while the note gets another view. */
  cursor: number | undefined;
  readonly #vault: Vault;
  readonly #id = `note ${++count}`;
  #ref: string;
  readonly #listeners = new Set<() => void>();
  #base: string;
  /** Reading and writing take turns. */
  readonly #inTurn = createQueue();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #typedSince: number | undefined;
  #versionAt = Number.NEGATIVE_INFINITY;

  constructor(vault: Vault, ref: string, stored: string) {
    this.#vault = vault;
    this.#ref = ref;
    this.value = stored;
    this.#base = stored;
  }

  /** The note's present reference. */
  get ref(): string {
    this.#ref = this.#vault.presentFile(this.#ref);
    return this.#ref;
  }

  get saved(): boolean {
    return this.value === this.#base;
  }

  /** Calls back whenever `value` or `saved` may be another. */
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** `shown` is the text that the editor held before; a merged one reaches it a moment late. */
  type(text: string, shown = this.value): void {
    this.value = mergeTexts(shown, text, this.value);
    this.#typedSince ??= Date.now();
    clearTimeout(this.#timer);
    const pause = Math.min(PAUSE, this.#typedSince + MOST_UNSAVED - Date.now());
    this.#timer = saveAfter(pause, () => void this.save());
    noteUnsaved(this.#id, this.#words);
    this.#changed();
  }

  /** Never rejects: the window tells of a failure, and tries again. */
  save(): Promise<void> {
    return keepSaving(this.#id, this.#words);
  }

  /** Takes in what the file holds now. */
  follow(): Promise<void> {
    return this.#inTurn(async () => {
      const stored = await readNote(this.#vault, this.ref).catch(() => null);
      if (stored !== null && stored !== this.#base) await this.#takeIn(stored);
    });
  }

  /** Saves the text and keeps it as a version. Rejects when the version could not be written. */
  async keepVersion(): Promise<void> {
    if (!this.saved) await this.save();
    await saveNoteVersion(this.#vault.fs, this.ref, this.value);
  }

  /** The text that gives way stays as a version. */
  async restore(text: string): Promise<void> {
    await this.keepVersion();
    this.type(text);
    await this.save();
  }

  readonly #words: Unsaved = {
    save: () => this.#inTurn(() => this.#write()),
    text: () => this.value,
    inFile: () => (this.saved ? undefined : { key: this.ref, before: this.#base, after: this.value }),
  };

  #changed(): void {
    for (const listener of [...this.#listeners]) listener();
  }

  async #versionWhenDue(text: string): Promise<void> {
    if (Date.now() - this.#versionAt < VERSION_INTERVAL) return;
    this.#versionAt = Date.now();
    await saveNoteVersion(this.#vault.fs, this.ref, text).catch(() => {});
  }

  async #takeIn(stored: string): Promise<void> {
    const replaced = this.#base;
    this.value = mergeTexts(replaced, this.value, stored);
    this.#base = stored;
    this.#changed();
    await this.#versionWhenDue(replaced);
  }

  async #write(): Promise<void> {
    clearTimeout(this.#timer);
    this.#typedSince = undefined;
    let expected: string | null = this.#base;
    for (let attempt = 0; !this.saved; attempt++) {
      if (attempt === MOST_ATTEMPTS) throw new Error(tx('读不出这个文件'));
      const { ref } = this;
      const [replaced, text] = [this.#base, this.value];
      if (await this.#vault.replaceSourceText(...placeOf(ref), text, expected)) {
        this.#base = text;
        this.#changed();
        return this.#versionWhenDue(replaced);
      }
      expected = await readNote(this.#vault, ref);
      if (expected !== null) {
        await this.#takeIn(expected);
        continue;
      }
      // It may be getting another name just now, and must not come back under this one.
      await this.#vault.settled();
      if (this.ref !== ref || (await this.#vault.followRenamed(ref, replaced))) expected = this.#base;
    }
  }
}

const drafts = new WeakMap<Vault, Set<NoteDraft>>();

function draftsIn(vault: Vault): Set<NoteDraft> {
  const all = drafts.get(vault) ?? new Set();
  drafts.set(vault, all);
  return all;
}

export const openDraft = (vault: Vault, ref: string): NoteDraft | undefined =>
  [...draftsIn(vault)].find((draft) => draft.ref === ref);

export function forgetDraft(vault: Vault, ref: string): void {
  for (const draft of draftsIn(vault)) if (draft.ref === ref) draftsIn(vault).delete(draft);
}

/** The window's one draft of a note, with what its file holds now. None for a note that can't be read. */
export async function loadDraft(vault: Vault, ref: string): Promise<NoteDraft | undefined> {
  const known = openDraft(vault, ref);
  if (known) return known.follow().then(() => known);
  const stored = await readNote(vault, ref).catch(() => null);
  if (stored === null) return undefined;
  const draft = openDraft(vault, ref) ?? new NoteDraft(vault, ref, stored);
  draftsIn(vault).add(draft);
  return draft;
}
