import type { SetEntry, Vault } from '@lumivane/core/library';
import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { defaultCover } from './designs.ts';

const types: Record<string, string> = {
  svg: 'image/svg+xml',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
};

/** Object addresses by set id and cover file; they live as long as the page. Each new cover has a name of its own. */
const urls = new Map<string, string>();
const reading = new Map<string, Promise<string | undefined>>();

async function read(vault: Vault, set: string, key: string): Promise<string | undefined> {
  const bytes = await vault.readCover(set);
  // The set may have got another cover while this one was read.
  const cover = vault.sets.get(set)?.meta.cover;
  if (!bytes || `${set}/${cover}` !== key) return undefined;
  const type = types[key.slice(key.lastIndexOf('.') + 1).toLowerCase()] ?? 'image/png';
  const url = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type }));
  urls.set(key, url);
  return url;
}

function readOnce(vault: Vault, set: string, key: string): Promise<string | undefined> {
  const pending =
    reading.get(key) ??
    read(vault, set, key)
      .catch(() => undefined)
      .finally(() => reading.delete(key));
  reading.set(key, pending);
  return pending;
}

/** The address of a set's cover; until a chosen picture has been read, that of the one it has by its name. */
export function useCoverUrl({ id, meta }: Pick<SetEntry, 'id' | 'meta'>): string {
  const vault = useAppStore((app) => app.vault);
  const key = meta.cover ? `${id}/${meta.cover}` : null;
  const [, arrived] = useState('');
  useEffect(() => {
    if (!vault || key === null || urls.has(key)) return;
    let wanted = true;
    void readOnce(vault, id, key).then((url) => {
      if (wanted && url) arrived(url);
    });
    return () => {
      wanted = false;
    };
  }, [vault, id, key]);
  return (key !== null && urls.get(key)) || defaultCover(meta.name || id);
}

type PictureType = 'png' | 'jpg' | 'webp';
const extensionOf = (type: string): PictureType =>
  type.includes('jpeg') ? 'jpg' : type.includes('webp') ? 'webp' : 'png';

/** Lets the user choose a picture of the computer as the set's cover. */
export function uploadCover(set: string): void {
  const input = document.createElement('input');
  input.type = 'file';
  input.accept = 'image/png,image/jpeg,image/webp';
  input.addEventListener('change', async () => {
    const [file] = input.files ?? [];
    const { vault, showToast } = useAppStore.getState();
    if (!file || !vault) return;
    try {
      await vault.setCover(set, await file.bytes(), extensionOf(file.type));
    } catch (error) {
      showToast(cleanErrorText(error));
    }
  });
  input.click();
}
