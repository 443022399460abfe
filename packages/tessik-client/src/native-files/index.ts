/*
 * Works out where the native module and the plugin worker should lie, and looks on disk whether
 * they do. A file that isn't there is reported in the result, while a directory that can't be
 * determined throws.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';

export interface EnginePlaces {
  platform: string;
  arch: string;
  devRepoRoot?: string;
  nativeDir?: string;
  workerDir?: string;
}

export interface EnginePaths {
  nativePath: string;
  pluginWorker: string;
  /** Those of the two that don't exist. */
  missing: string[];
}

/** Where a native engine lies. */
export function resolveEnginePaths({ platform, arch, devRepoRoot, nativeDir, workerDir }: EnginePlaces): EnginePaths {
  const built = devRepoRoot && join(devRepoRoot, 'target', 'node');
  // Each directory falls back by itself, so one may be given and the other come from the repo.
  const modules = nativeDir ?? built;
  const workers = workerDir ?? built;
  if (!modules || !workers) throw new Error('开发态要给 devRepoRoot（或 nativeDir + workerDir）');

  const nativePath = join(modules, `tessik_node.${platform}-${arch}.node`);
  const pluginWorker = join(workers, `tessik-plugin-worker${platform === 'win32' ? '.exe' : ''}`);
  return { nativePath, pluginWorker, missing: [nativePath, pluginWorker].filter((path) => !existsSync(path)) };
}
