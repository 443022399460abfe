import type { QuickFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { joinPath, MemoryFS } from '@lumivane/core/library';
import { decodeText } from '@lumivane/core/text';
import { toPageAddress } from '../../../kit/platform/index.ts';

/** The one set of a library that holds a single file. */
export const QUICK_SET = 'quick-open';

export interface QuickWrites {
  /** With `former` only while the file still holds that text; false when it doesn't. */
  bytes(bytes: Uint8Array, former?: string): Promise<unknown>;
  /** In the file's own encoding; what others have changed since `former` stays. */
  text(text: string, former?: string): Promise<unknown>;
}

/** A library in memory in which one file, the only source of one set, is a real one. */
export class QuickFileFS extends MemoryFS {
  readonly src: string;
  readonly file: QuickFile;
  readonly write: QuickWrites | undefined;
  readonly isReadOnly: boolean;
  readonly compares = true;

  constructor(src: string, file: QuickFile, write?: QuickWrites) {
    super();
    this.src = src;
    this.file = file;
    this.write = write;
    this.isReadOnly = !write;
    const now = new Date().toISOString();
    const agents = file.fromAgent && { sourceAdded: { [file.name]: now }, agentSources: { [now]: 'ai' } };
    const set = { name: file.name, created: now, opened: now, ...agents };
    this.files.set(joinPath(QUICK_SET, '.set.json'), JSON.stringify(set));
    this.files.set(src, new Uint8Array());
    for (const folder of ['', 'cards', 'maps']) this.dirs.add(joinPath(QUICK_SET, folder));
  }

  override async readBinary(path: string): Promise<Uint8Array | null> {
    if (path !== this.src) return super.readBinary(path);
    const answer = await fetch(toPageAddress(this.file.url)).catch(() => null);
    if (!answer?.ok) throw new Error(tx('读不出这个文件'));
    return new Uint8Array(await answer.arrayBuffer());
  }

  override async readText(path: string): Promise<string | null> {
    if (path !== this.src) return super.readText(path);
    return decodeText((await this.readBinary(path)) as Uint8Array);
  }

  override async writeBinary(path: string, bytes: Uint8Array): Promise<unknown> {
    if (path !== this.src) return super.writeBinary(path, bytes);
    if (!this.write) throw new Error(tx('没能保存'));
    return this.write.bytes(bytes);
  }

  async replaceText(path: string, text: string, former: string | null): Promise<boolean> {
    if (path !== this.src || !this.write) throw new Error(tx('没能保存'));
    await this.write.text(text, former ?? undefined);
    return true;
  }

  override async writeText(path: string, text: string, expected?: string | null): Promise<unknown> {
    if (path !== this.src) return super.writeText(path, text, expected);
    if (!this.write) throw new Error(tx('没能保存'));
    // There is a file.
    return expected !== null && this.write.bytes(new TextEncoder().encode(text), expected);
  }

  override async remove(path: string, expected?: string): Promise<unknown> {
    return path === this.src || super.remove(path, expected);
  }

  override async rename(from: string, to: string): Promise<void> {
    if (this.src !== from && !this.src.startsWith(`${from}/`)) await super.rename(from, to);
  }
}
