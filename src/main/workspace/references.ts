import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { inWorkspace, reallyInside, requireRoot, workspaceRoot } from './paths.ts';

const MAX_DEPTH = 6;

/** The workspace's files that a message can refer to, relative to it. */
export async function wsFiles(limit = 3000): Promise<string[]> {
  const root = workspaceRoot();
  const files: string[] = [];

  async function walk(folder: string, prefix: string, depth: number): Promise<void> {
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (files.length >= limit) return;
      if (entry.name.startsWith('.') || entry.name === 'node_modules') continue;
      if (!entry.isDirectory()) files.push(prefix + entry.name);
      else if (depth < MAX_DEPTH) await walk(join(folder, entry.name), `${prefix}${entry.name}/`, depth + 1);
    }
  }

  if (root) await walk(root, '', 0);
  return files;
}

/** A picture that an answer embeds. No card asks for it, so a link that leads out gives nothing. */
export async function readWorkspaceImage(path: string): Promise<Uint8Array | null> {
  try {
    if (!/\.(png|jpe?g|gif|webp|svg)$/i.test(path)) return null;
    const file = inWorkspace(path);
    return reallyInside(file, requireRoot()) && (await stat(file)).isFile() ? await readFile(file) : null;
  } catch {
    return null;
  }
}
