import { existsSync } from 'node:fs';
import { readdir, readFile, rmdir, stat, statfs } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { isProjector, type ModelsFolder, shardsOf } from '@lumivane/ai/local-models';
import type { LocalModel } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

/** Refuses whatever does not lie below the root. */
export function safeJoin(root: string, ...parts: string[]): string {
  const base = resolve(root);
  const path = resolve(base, ...parts);
  if (path !== base && path.startsWith(base.endsWith(sep) ? base : base + sep)) return path;
  throw new Error(tx('路径不对：{p}', { p: parts.join('/') }));
}

/** The free bytes on the volume of a folder, which need not exist yet. */
export async function diskFree(folder: string): Promise<number | null> {
  let existing = resolve(folder);
  while (!existsSync(existing) && dirname(existing) !== existing) existing = dirname(existing);
  return statfs(existing).then(
    ({ bavail, bsize }) => bavail * bsize,
    () => null,
  );
}

export const modelsFolder = (root: string): ModelsFolder => ({
  async list(path) {
    const names = await readdir(join(root, path)).catch(() => []);
    const entries = names.sort().map((name) =>
      stat(join(root, path, name)).then(
        (info) => ({ name, folder: info.isDirectory(), size: info.isFile() ? info.size : 0 }),
        () => [],
      ),
    );
    return (await Promise.all(entries)).flat();
  },
  read: (path) => readFile(join(root, path), 'utf8').catch(() => null),
});

/** Other variants in a GGUF model's folder stay; the folder goes with the last one. */
export async function trashModel(root: string, model: LocalModel, trash: (path: string) => Promise<void>) {
  const path = safeJoin(root, model.path);
  if (model.format === 'mlx') return trash(path);
  const folder = dirname(path);
  for (const shard of shardsOf(basename(path), await readdir(folder))) await trash(join(folder, shard));
  const remaining = await readdir(folder);
  if (remaining.length === 0) await rmdir(folder).catch(() => trash(folder));
  else if (remaining.every((name) => name.startsWith('.') || isProjector(name))) await trash(folder);
}
