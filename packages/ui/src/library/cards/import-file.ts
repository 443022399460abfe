import type { FileBeside } from '@lumivane/core/channels';
import { getLang, tx } from '@lumivane/core/i18n';
import { joinPath, parentOf, type SourceEntry, type Vault, VaultError } from '@lumivane/core/library';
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

/** Puts a source's pictures where it looks for them. One of the same name that is there already stays. */
async function addPictures(vault: Vault, { set, path }: SourceEntry, pictures: readonly FileBeside[]): Promise<void> {
  const different: string[] = [];
  for (const picture of pictures) {
    const place = joinPath(set, parentOf(path), picture.path);
    const there = await vault.fs.readBinary(place);
    if (!there) await vault.fs.writeBinary(place, picture.data);
    else if (there.length !== picture.data.length || there.some((byte, at) => byte !== picture.data[at]))
      different.push(picture.path);
  }
  const names = new Intl.ListFormat(getLang(), { style: 'narrow' }).format(different);
  if (names) useAppStore.getState().showToast(tx('已有同名的图片，没有换成新的：{names}', { names }));
}

/** Takes a picked file into the set's sources, under a free name. Refusals reach the caller. */
export async function importSourceFile(set: string, file: ImportFile, folder?: string): Promise<SourceEntry> {
  const { vault, platform } = useAppStore.getState();
  if (!vault || !platform) throw new VaultError(tx('书库还没有打开'));
  const { name, data, blob, path, fromAgent } = file;
  if (data) {
    const source = await vault.importSource(set, name, data, folder, fromAgent);
    if (file.pictures) await addPictures(vault, source, file.pictures);
    return source;
  }
  if (blob) {
    const { writeBlob, picturesBeside } = platform;
    const pictures = blob instanceof File && (await picturesBeside?.(blob).catch(() => null));
    const source = writeBlob
      ? await vault.addSource(set, name, (target) => writeBlob(target, blob), folder)
      : await vault.importSource(set, name, await blob.bytes(), folder);
    if (pictures) await addPictures(vault, source, pictures);
    return source;
  }
  const { copyIn } = platform;
  if (!path || !copyIn) throw new VaultError(tx('读不到文件：{name}', { name }));
  return vault.addSource(set, name, (target) => copyIn(path, target), folder, fromAgent);
}
