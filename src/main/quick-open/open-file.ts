import { constants } from 'node:fs';
import { access, realpath, stat } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { tx } from '@lumivane/core/i18n';
import { mergeTexts } from '@lumivane/core/text';
import { compareAndSwap, readRegular } from '../regular-files/index.ts';
import { inOrder, type Writing } from '../save/index.ts';
import { type TextFile, textFile, withText } from '../text-file/index.ts';
import { isQuickText } from './kinds.ts';

/** A file that changed this lately may still be being written. */
const SETTLED = 200;

const withPlainLineEnds = (text: string) => text.replace(/\r\n?/g, '\n');
const sameBytes = (one: Uint8Array, other: Uint8Array) => Buffer.compare(one, other) === 0;
const codeOf = (error: unknown) => (error as { code?: string }).code ?? '';

function plainly(error: unknown): never {
  const code = codeOf(error);
  if (['EACCES', 'EPERM', 'EROFS'].includes(code)) throw new Error(tx('没有这个文件的权限'), { cause: error });
  if (['ENOSPC', 'EDQUOT'].includes(code)) throw new Error(tx('磁盘满了'), { cause: error });
  if (code === 'ENOENT') throw new Error(tx('文件不在原来的位置了'), { cause: error });
  throw error;
}

const unlessMissing = (error: unknown): null => {
  if (codeOf(error) === 'ENOENT') return null;
  throw error;
};

/** A file while a window shows it. `changed` hears what others made of it: its text, or null for files that are none. */
export class OpenFile {
  readonly path: string;
  readonly #changed: (text: string | null) => void;
  /** The text file as this window last read, wrote or heard of it. */
  #known: TextFile | null = null;
  #time = 0;

  constructor(path: string, changed: (text: string | null) => void) {
    this.path = path;
    this.#changed = changed;
    void this.#inTurn(() => this.#noteTime());
  }

  size(): Promise<number> {
    return this.#inTurn(async () => (await stat(this.path)).size);
  }

  read(): Promise<string> {
    return this.#inTurn(async () => {
      await this.#noteTime();
      this.#known = await this.#onDisk();
      return this.#known.text;
    });
  }

  /**
   * Saves the text in the file's own encoding. Where the file no longer holds the `former` text, from which this one was
   * made, what others did stays and is told.
   */
  write(text: string, former?: string): Promise<void> {
    return this.#inTurn((writing) =>
      compareAndSwap(this.path, async (beforeReplacing) => {
        const found = await this.#settledOnDisk();
        const file = found ?? this.#known ?? textFile(new Uint8Array());
        const [mine, theirs] = [text, file.text].map(withPlainLineEnds) as [string, string];
        const base = withPlainLineEnds(former ?? this.#known?.text ?? file.text);
        const merged = theirs === base ? mine : mergeTexts(base, mine, theirs);
        const bytes = withText(file, merged);
        if (!found || !sameBytes(bytes, found.bytes)) await this.#save(writing, bytes, beforeReplacing);
        // The time stays unnoted: it may be that of others who wrote just after this, and `look` has yet to find them.
        const known = textFile(bytes, file.encoding);
        this.#known = withPlainLineEnds(known.text) === merged ? known : textFile(bytes);
        if (theirs !== base) this.#changed(this.#known.text);
      }),
    );
  }

  /** With `former` only while the file still holds that text; false when it doesn't. */
  writeBytes(bytes: Uint8Array, former?: string): Promise<boolean> {
    return this.#inTurn((writing) =>
      compareAndSwap(this.path, async (beforeReplacing) => {
        if (former !== undefined) {
          const found = await readRegular(this.path).catch(unlessMissing);
          if (!found || new TextDecoder().decode(found) !== former) {
            // The page reads it next, and others may still be writing.
            await sleep(SETTLED);
            return false;
          }
        }
        await this.#save(writing, bytes, beforeReplacing);
        if (isQuickText(this.path)) {
          this.#known = textFile(bytes);
          return true;
        }
        await this.#noteTime();
        const now = await readRegular(this.path).catch(() => bytes);
        if (!sameBytes(now, bytes)) this.#changed(null);
        return true;
      }),
    );
  }

  /** Finds out whether others changed the file. */
  look(): Promise<void> {
    return this.#inTurn(async () => {
      const before = this.#time;
      // It is missing for a moment while another one takes its place.
      if (!(await this.#noteTime()) || this.#time === before) return;
      if (!isQuickText(this.path)) return this.#changed(null);
      const found = await this.#onDisk();
      if (found === this.#known) return;
      this.#known = found;
      this.#changed(found.text);
    });
  }

  #inTurn<T>(job: (writing: Writing) => Promise<T>): Promise<T> {
    return inOrder([this.path], (writing) => job(writing).catch(plainly));
  }

  async #noteTime(): Promise<boolean> {
    const info = await stat(this.path).catch(() => null);
    if (info) this.#time = info.mtimeMs;
    return info !== null;
  }

  async #onDisk(): Promise<TextFile> {
    const bytes = await readRegular(this.path);
    return this.#known && sameBytes(bytes, this.#known.bytes) ? this.#known : textFile(bytes);
  }

  /** Null when the file was deleted. */
  async #settledOnDisk(): Promise<TextFile | null> {
    const found = await this.#onDisk().catch(unlessMissing);
    if (!found || found === this.#known) return found;
    const changed = (await stat(this.path).catch(unlessMissing))?.mtimeMs ?? 0;
    if (Date.now() - changed > SETTLED) return found;
    await sleep(SETTLED);
    return this.#onDisk().catch(unlessMissing);
  }

  async #save(writing: Writing, bytes: Uint8Array, beforeReplacing: () => void): Promise<void> {
    // A link stays one, and what is protected stays as it is, although another file could take its place.
    const place = (await realpath(this.path).catch(unlessMissing)) ?? this.path;
    await access(place, constants.W_OK).catch(unlessMissing);
    await writing.save(place, bytes, { beforeReplacing });
  }
}
