import { tx } from '@lumivane/core/i18n';
import { type SourceEntry, VaultError } from '@lumivane/core/library';
import { useAppStore } from '../../frame/app/index.ts';

/** A file that the user picked or dropped: its bytes, a blob, or its place on the computer. */
export interface ImportFile {
  name: string;
  data?: Uint8Array;
  blob?: Blob;
  path?: string;
  /** An agent may have written it. */
  fromAgent?: boolean;
}

/** Takes a picked file into the set's sources, under a free name. Refusals reach the caller. */
export async function importSourceFile(set: string, file: ImportFile, folder?: string): Promise<SourceEntry> {
  const { vault, platform } = useAppStore.getState();
  if (!vault || !platform) throw new VaultError(tx('书库还没有打开'));
  const { name, data, blob, path, fromAgent } = file;
  if (data) return vault.importSource(set, name, data, folder, fromAgent);
  if (blob) {
    const { writeBlob } = platform;
    if (writeBlob) return vault.addSource(set, name, (target) => writeBlob(target, blob), folder);
    return vault.importSource(set, name, await blob.bytes(), folder);
  }
  const { copyIn } = platform;
  if (!path || !copyIn) throw new VaultError(tx('读不到文件：{name}', { name }));
  return vault.addSource(set, name, (target) => copyIn(path, target), folder, fromAgent);
}
