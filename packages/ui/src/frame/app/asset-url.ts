import { decodeAddress, nameInAddress } from '@lumivane/core/text';
import { useEffect, useState } from 'react';
import { useAppStore } from './app-store.ts';

const types: Record<string, string> = {
  svg: 'image/svg+xml',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
  bmp: 'image/bmp',
};

const typeOf = (path: string): string => types[path.slice(path.lastIndexOf('.') + 1).toLowerCase()] ?? 'image/png';

/** Object URLs of this page by set id and path; they live as long as the page. */
const urls = new Map<string, string>();
const reading = new Map<string, Promise<string | null>>();

async function read(set: string, path: string): Promise<string | null> {
  const bytes = await useAppStore.getState().vault?.readAsset(set, path);
  if (!bytes) return null;
  return URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: typeOf(path) }));
}

/** An address that the page can show for a picture of a set; null when there is none. */
export function assetUrl(set: string, path: string): Promise<string | null> {
  const key = `${set}/${path}`;
  const known = urls.get(key);
  if (known) return Promise.resolve(known);
  let pending = reading.get(key);
  if (!pending) {
    pending = read(set, path)
      .catch(() => null)
      .then((url) => {
        reading.delete(key);
        if (url) urls.set(key, url);
        return url;
      });
    reading.set(key, pending);
  }
  return pending;
}

/** Whether a picture's address can be shown as it is written. */
export const isWholeAddress = (written: string): boolean => /^(?:https?:|data:|blob:)/i.test(written);

/**
 * `assetUrl` for a path as texts write it: seen from their own file, perhaps with escaped characters, or only the name of
 * a picture.
 */
export async function writtenAssetUrl(set: string, written: string): Promise<string | null> {
  const name = nameInAddress(written);
  if (name !== undefined) {
    const place = await useAppStore.getState().vault?.findPicture(set, name);
    return place ? assetUrl(set, place) : null;
  }
  const path = written.replace(/^(?:\.\.\/)+/, '').replace(/^\.\//, '');
  const url = await assetUrl(set, path);
  return url || !path.includes('%') ? url : assetUrl(set, decodeAddress(path));
}

/** `assetUrl` for components: null until the picture has been read. */
export function useAssetUrl(set: string | null | undefined, path: string | null | undefined): string | null {
  const key = set && path ? `${set}/${path}` : null;
  const [, arrived] = useState<string | null>(null);
  useEffect(() => {
    if (!set || !path || urls.has(`${set}/${path}`)) return;
    let wanted = true;
    void assetUrl(set, path).then((url) => {
      if (wanted && url) arrived(url);
    });
    return () => {
      wanted = false;
    };
  }, [set, path]);
  return key === null ? null : (urls.get(key) ?? null);
}
