import { tx } from '@lumivane/core/i18n';
import { joinPath, type Vault } from '@lumivane/core/library';
import { createQueue } from '@lumivane/core/queue';
import { createStore } from 'zustand';
import { cleanErrorText, keepSaving, noteUnsaved, type Unsaved } from '../../frame/app/index.ts';
import { saveAfter } from '../../kit/controls/index.ts';

/** How a kind of source is held while it is edited. */
export interface SourceFormat<Value> {
  /** Throws for a text that is not of this kind. */
  read(text: string): Value;
  write(value: Value): string;
  /** What two sides made of `base` at the same time, with nothing lost that either has typed. */
  merge(base: Value, mine: Value, theirs: Value): Value;
  /** What the user can copy while saving fails. */
  words(value: Value): string;
}

const PAUSE = 800;
const TRIES = 8;

const open = new WeakMap<Vault, Set<unknown>>();
let count = 0;

function openIn<Value>(vault: Vault): Set<EditedSource<Value>> {
  const sources = open.get(vault) ?? new Set();
  open.set(vault, sources);
  return sources as Set<EditedSource<Value>>;
}

/**
 * A source while it is edited: saves what is typed, takes in what other windows and programs change, and goes along when
 * the source is renamed or moved. It outlives its views for as long as something is unsaved.
 */
export class EditedSource<Value> {
  /** The value is undefined until the file is read; `failure` says why it can't be. */
  readonly store = createStore<{ value?: Value; failure?: string }>(() => ({}));
  readonly vault: Vault;
  readonly #format: SourceFormat<Value>;
  /** The file as it was last read or written. */
  #file: { text: string; value: Value } | undefined;
  #hasTyped = false;
  #key: string;
  readonly #id = `source ${++count}`;
  #holders = 0;
  #stopFollowing: (() => void) | undefined;
  readonly #inTurn = createQueue();
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** The one that all views of this window share. */
  static of<Value>(vault: Vault, set: string, path: string, format: SourceFormat<Value>): EditedSource<Value> {
    const sources = openIn<Value>(vault);
    const key = joinPath(set, path);
    const source = [...sources].find((other) => other.key === key) ?? new EditedSource(vault, set, path, format);
    sources.add(source);
    return source;
  }

  /** Whether a view of this window edits the source. */
  static isOpen(vault: Vault, set: string, path: string): boolean {
    return [...openIn(vault)].some((source) => source.#holders > 0 && source.key === joinPath(set, path));
  }

  /** Whether it holds words that are still to be saved, which bring the source back if it has been deleted. */
  static hasWords(vault: Vault, set: string, path: string): boolean {
    return [...openIn(vault)].some((source) => source.#hasTyped && source.key === joinPath(set, path));
  }

  private constructor(vault: Vault, set: string, path: string, format: SourceFormat<Value>) {
    this.vault = vault;
    this.#key = joinPath(set, path);
    this.#format = format;
  }

  /** The library path that it has now. */
  get key(): string {
    this.#key = this.vault.presentFile(this.#key);
    return this.#key;
  }

  get set(): string {
    return this.key.slice(0, this.#key.indexOf('/'));
  }

  /** Within its set. */
  get path(): string {
    return this.key.slice(this.#key.indexOf('/') + 1);
  }

  get value(): Value | undefined {
    return this.store.getState().value;
  }

  get #isChanged(): boolean {
    return this.value !== this.#file?.value;
  }

  /** Reads the file and follows it until the result is called, which also saves. */
  hold(): () => void {
    if (this.#holders++ === 0) this.#follow();
    return () => {
      if (--this.#holders === 0) this.#stopFollowing?.();
      void this.save().then(() => this.#forgetIfUnused());
    };
  }

  /** A change by the user, saved after a pause. */
  type(change: (value: Value) => Value): void {
    if (!this.update(change)) return;
    this.#hasTyped = true;
    clearTimeout(this.#timer);
    this.#timer = saveAfter(PAUSE, () => void this.save());
  }

  /** A change that goes with the next save, and is given up when the file has been deleted. Tells whether it was one. */
  update(change: (value: Value) => Value): boolean {
    const before = this.value;
    const value = before === undefined ? before : change(before);
    if (value === before) return false;
    this.store.setState({ value });
    noteUnsaved(this.#id, this.#unsaved);
    return true;
  }

  /**
   * A change by the user that the library's undo takes back, also after the editor was closed. Both sides must leave
   * alone what was written since.
   */
  async record(label: string, change: (value: Value) => Value, revert: (value: Value) => Value): Promise<void> {
    this.type(change);
    await this.save();
    if (!this.#file) return;
    const inText = (edit: (value: Value) => Value) => async (text: string | null) => {
      const { read, write } = this.#format;
      return text === null ? '' : write(edit(read(text)));
    };
    const merge = { apply: inText(change), revert: inText(revert) };
    // The file holds it already.
    const apply = async (text: string | null) => text ?? '';
    const { text } = this.#file;
    await this.vault.recordSourceEdit(this.set, this.path, async () => ({
      before: text,
      after: text,
      apply,
      steps: [{ label, merge }],
    }));
  }

  /** Tells whether the file now holds what is shown. A failure is the window's to report, and it tries again. */
  async save(): Promise<boolean> {
    clearTimeout(this.#timer);
    await keepSaving(this.#id, this.#unsaved);
    return !this.#isChanged;
  }

  readonly #unsaved: Unsaved = {
    save: () => this.#inTurn(() => this.#write()),
    text: () => (this.value === undefined ? '' : this.#format.words(this.value)),
    inFile: () =>
      this.#file && this.value !== undefined && this.#isChanged
        ? { key: this.key, before: this.#file.text, after: this.#format.write(this.value) }
        : undefined,
  };

  #follow(): void {
    let version: number | undefined;
    const look = () => {
      if (version === this.vault.sourceVersion(this.set, this.path)) return;
      version = this.vault.sourceVersion(this.set, this.path);
      this.#inTurn(() => this.#read()).catch((error) => this.store.setState({ failure: cleanErrorText(error) }));
    };
    this.#stopFollowing = this.vault.subscribe(look);
    look();
  }

  #forgetIfUnused(): void {
    if (this.#holders > 0 || this.#isChanged) return;
    this.#file = undefined;
    this.store.setState({}, true);
  }

  /** Merges in what the file holds now, and gives its text; null when it is gone. */
  async #read(): Promise<string | null> {
    const text = await this.vault.readSourceText(this.set, this.path, !this.#file);
    if (text === null && !this.#file) throw new Error(tx('找不到原文：{path}', { path: this.path }));
    if (text === null || text === this.#file?.text) return text;
    const [base, mine, theirs] = [this.#file?.value, this.value, this.#format.read(text)];
    const value =
      base === undefined || mine === undefined || mine === base ? theirs : this.#format.merge(base, mine, theirs);
    this.#file = { text, value: theirs };
    this.store.setState({ value }, true);
    return text;
  }

  async #write(): Promise<void> {
    for (let tries = 0; this.#isChanged; tries++) {
      if (tries === TRIES) throw new Error(tx('这个文件正在被别处不断改动'));
      const { key, set, path } = this;
      const former = await this.#read();
      if (former === null) await this.vault.settled();
      if (this.key !== key) continue;
      if (former === null && this.#file && (await this.vault.followRenamed(key, this.#file.text))) continue;
      const value = this.value as Value;
      const text = this.#format.write(value);
      const isNeeded = former === null ? this.#hasTyped : text !== former;
      if (isNeeded && !(await this.vault.replaceSourceText(set, path, text, former))) continue;
      this.#file = { text, value };
      this.#hasTyped &&= this.#isChanged;
      return;
    }
  }
}
