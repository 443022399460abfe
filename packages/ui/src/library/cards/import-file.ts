import type { FileBeside } from '@lumivane/core/channels';
import { getLang, tx } from '@lumivane/core/i18n';
import { joinPath, type NewSource, parentOf, type SourceEntry, type Vault, VaultError } from '@lumivane/core/library';
import { useAppStore } from '../../frame/app/index.ts';

/** A file that the user picked or dropped: its bytes, a blob, or its place on the computer. */
export interface ImportFile {
  name: string;
  data?: Uint8Array;
  blob?: Blob;
  path?: string;
  /** An agent may have written it. */
  fromAgent?: boolean;
  /** What it shows, by the places where it looks for them. */
  pictures?: FileBeside[];
}

/** More would hide the window behind a message. */
const MOST_NAMES = 3;

/** Names files in a message, or the first of many. */
export function firstNames(files: readonly string[]): string {
  const shown = files.length > MOST_NAMES ? [...files.slice(0, MOST_NAMES), '…'] : files;
  return new Intl.ListFormat(getLang(), { style: 'narrow' }).format(shown);
}

/** Puts a source's pictures where it looks for them. One of the same name that is there already stays. */
async function addPictures(vault: Vault, { set, path }: SourceEntry, pictures: readonly FileBeside[]): Promise<void> {
  const different: string[] = [];
  for (const picture of pictures) {
    const place = joinPath(set, parentOf(path), picture.path);
    const there = await vault.fs.readBinary(place);
    // Null may also stand for one that can't be read just now.
    const isTaken = there !== null || (await vault.fs.writeBinary(place, picture.data, true)) === false;
    const isSame = there?.length === picture.data.length && there.every((byte, at) => byte === picture.data[at]);
    if (isTaken && !isSame) different.push(picture.path);
  }
  if (different.length === 0) return;
  const names = firstNames(different);
  useAppStore.getState().showToast(tx('已有同名的图片，没有换成新的：{names}', { names }));
}

/** The user has stopped the import before this file was whole. */
export class StoppedImport extends VaultError {}

/** A page that held a long film would run out of memory. */
const MOST_IN_PAGE = 32 * 1024 * 1024;

function newSource(vault: Vault, file: ImportFile, stopped?: AbortSignal): NewSource {
  const { name, data, blob, fromAgent } = file;
  const { copyIn, pathOf } = useAppStore.getState().platform ?? {};
  const path = file.path ?? (blob instanceof File && blob.size > MOST_IN_PAGE ? pathOf?.(blob) : undefined);
  async function put(target: string): Promise<unknown> {
    if (data) return vault.fs.writeBinary(target, data, true);
    if (path && copyIn) return copyIn(path, target);
    if (blob) return vault.fs.writeBinary(target, await blob.bytes(), true);
    throw new VaultError(tx('读不到文件：{name}', { name }));
  }
  async function write(target: string): Promise<unknown> {
    const isWritten = await put(target);
    if (!stopped?.aborted || isWritten === false) return isWritten;
    await vault.fs.remove(target);
    throw new StoppedImport(tx('已停止'));
  }
  return { name, write, fromAgent };
}

async function picturesOf({ pictures, blob }: ImportFile): Promise<FileBeside[]> {
  const { picturesBeside } = useAppStore.getState().platform ?? {};
  if (pictures || !picturesBeside || !(blob instanceof File)) return pictures ?? [];
  return picturesBeside(blob).catch(() => []);
}

/**
 * Takes picked files into the set's sources, under free names. Tells of each what became of it: once `stopped`, none is
 * added any more.
 */
export async function importTogether(
  set: string,
  files: readonly ImportFile[],
  folder?: string,
  stopped?: AbortSignal,
): Promise<PromiseSettledResult<SourceEntry>[]> {
  const { vault, platform } = useAppStore.getState();
  if (!vault || !platform) throw new VaultError(tx('书库还没有打开'));
  const sources = files.map((file) => newSource(vault, file, stopped));
  const pictures = files.map(picturesOf);
  const results = await vault.addSources(set, sources, folder);
  // One after another: several texts may show the same picture.
  for (const [at, result] of results.entries())
    if (result.status === 'fulfilled')
      try {
        await addPictures(vault, result.value, await pictures[at]!);
      } catch (reason) {
        results[at] = { status: 'rejected', reason };
      }
  return results;
}

/** The same with one. Refusals reach the caller. */
export async function importSourceFile(set: string, file: ImportFile, folder?: string): Promise<SourceEntry> {
  const [result] = await importTogether(set, [file], folder);
  if (result!.status === 'rejected') throw result!.reason;
  return result!.value;
}
