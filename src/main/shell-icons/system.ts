import { execFile } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { promisify } from 'node:util';
import { fileIcon } from '@lumivane/runtime';
import { createShellIcons } from './icons.ts';
import { tileOf } from './tile.ts';

async function mdfind(bundleId: string): Promise<string[]> {
  if (!/^[a-z\d.-]+$/i.test(bundleId)) return [];
  const query = `kMDItemCFBundleIdentifier == '${bundleId}'`;
  const limits = { timeout: 3000, maxBuffer: 256 * 1024 };
  const { stdout } = await promisify(execFile)('/usr/bin/mdfind', [query], limits).catch(() => ({ stdout: '' }));
  const lines = stdout.split('\n').map((line) => line.trim());
  return lines.filter(Boolean).slice(0, 20);
}

export const shellIcons = createShellIcons({
  ...{ platform: process.platform, home: homedir(), env: process.env, now: Date.now, exists: existsSync, mdfind },
  mtime: (path) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? null,
  async render(path) {
    const png = await fileIcon(path, 256);
    return png && tileOf(png);
  },
});
