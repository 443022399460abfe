/*
 * Gives the scanner its view of the models folder, and deletes models from it. Reading is lenient:
 * what is missing or unreadable becomes an empty list or null, so that one bad entry does not end
 * a scan. Deleting is strict: the model's path has to pass `safeJoin` first, and errors from the
 * trash reach the caller.
 */
import { existsSync } from 'node:fs';
import { readdir, rmdir, stat, statfs } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { isProjector, type ModelsFolder, shardsOf } from '@lumivane/ai/local-models';
import type { LocalModel } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { openRegular, readRegular } from '../regular-files/index.ts';

/** Refuses whatever does not lie below the root. */
export function safeJoin(root: string, ...parts: string[]): string {
  const base = resolve(root);
  const path = resolve(base, ...parts);
  // The separator matters: below `/models`, a bare prefix test would also accept `/models-old`. A
  // root such as `/` already ends with one. The root itself is refused, so that nothing can delete
  // the whole folder through it.
  if (path !== base && path.startsWith(base.endsWith(sep) ? base : base + sep)) return path;
  throw new Error(tx('路径不对：{p}', { p: parts.join('/') }));
}

/** The free bytes on the volume of a folder, which need not exist yet. */
export async function diskFree(folder: string): Promise<number | null> {
  let existing = resolve(folder);
  // Climbs to the nearest parent that exists. At the top `dirname` returns its argument, which
  // ends the loop.
  while (!existsSync(existing) && dirname(existing) !== existing) existing = dirname(existing);
  return statfs(existing).then(
    ({ bavail, bsize }) => bavail * bsize,
    () => null,
  );
}

async function headOf(path: string): Promise<Uint8Array> {
  const { file } = await openRegular(path);
  try {
    const { buffer, bytesRead } = await file.read({ buffer: new Uint8Array(64 * 1024), position: 0 });
    // A file shorter than 64 KiB fills only part of the buffer; the rest would be zeros.
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

export const modelsFolder = (root: string): ModelsFolder => ({
  async list(path) {
    const names = await readdir(join(root, path)).catch(() => []);
    // `stat` follows links, so a linked model has its target's size. A broken link gives an empty
    // list, which `flat` removes.
    const entries = names.sort().map((name) =>
      stat(join(root, path, name)).then(
        (info) => ({ name, folder: info.isDirectory(), size: info.isFile() ? info.size : 0 }),
        () => [],
      ),
    );
    return (await Promise.all(entries)).flat();
  },
  read: (path) =>
    readRegular(join(root, path))
      .then(String)
      .catch(() => null),
  head: (path) => headOf(join(root, path)).catch(() => null),
});

/** Other variants in a GGUF model's folder stay; the folder goes with the last one. */
export async function trashModel(root: string, model: LocalModel, trash: (path: string) => Promise<void>) {
  const path = safeJoin(root, model.path);
  // An MLX model is a whole folder, a GGUF model one or more files in it.
  if (model.format === 'mlx') return trash(path);
  const folder = dirname(path);
  for (const shard of shardsOf(basename(path), await readdir(folder))) await trash(join(folder, shard));
  // Listed anew after the deletions. If only hidden files and projectors are left, they go along
  // with the folder.
  const remaining = await readdir(folder);
  if (remaining.length === 0) await rmdir(folder).catch(() => trash(folder));
  else if (remaining.every((name) => name.startsWith('.') || isProjector(name))) await trash(folder);
}
