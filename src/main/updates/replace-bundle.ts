import { spawn } from 'node:child_process';
import { access, constants, readdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { tx } from '@lumivane/core/i18n';

/** The application's folder on macOS; null when the program lies in none. */
export const bundleOf = (executable: string): string | null =>
  /^(.*?\.app)\/Contents\/MacOS\//.exec(executable)?.[1] ?? null;

/** Whether the folder can be replaced by a newer one. */
export async function isReplaceable(bundle: string | null): Promise<boolean> {
  if (!bundle) return false;
  const writable = [bundle, dirname(bundle)].map((path) => access(path, constants.W_OK));
  return Promise.all(writable).then(
    () => true,
    () => false,
  );
}

const literal = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;

interface Swap {
  /** The running application, whose end is waited for. */
  pid: number;
  bundle: string;
  next: string;
  /** What the download left; removed in the end. */
  folder: string;
}

/** Puts the new bundle in the place of the old one, which stays at hand until the new one has opened. */
export const swapScript = ({ pid, bundle, next, folder }: Swap): string => `#!/bin/bash
bundle=${literal(bundle)}
next=${literal(next)}
folder=${literal(folder)}
for _ in $(seq 120); do
  kill -0 ${pid} 2>/dev/null || break
  sleep 0.5
done
rm -rf "$bundle.old"
mv "$bundle" "$bundle.old" || { open "$bundle"; exit 1; }
if ditto "$next" "$bundle"; then
  xattr -dr com.apple.quarantine "$bundle" 2>/dev/null
  open "$bundle" && rm -rf "$bundle.old"
else
  rm -rf "$bundle"
  mv "$bundle.old" "$bundle"
  open "$bundle"
fi
rm -rf "$folder"
`;

function unpack(archive: string, into: string): Promise<void> {
  const failed = () => new Error(tx('解压更新包失败'));
  return new Promise((resolve, reject) => {
    const tool = spawn('/usr/bin/ditto', ['-x', '-k', archive, into], { stdio: 'ignore' });
    tool.on('error', () => reject(failed()));
    tool.on('close', (code) => (code === 0 ? resolve() : reject(failed())));
  });
}

/** Unpacks the new application and writes the script that puts it into place. */
export async function prepareBundle(archive: string, executable: string): Promise<string> {
  const bundle = bundleOf(executable);
  if (!bundle) throw new Error(tx('找不到 app 的位置'));
  const folder = dirname(archive);
  const unpacked = join(folder, 'unzipped');
  await unpack(archive, unpacked);
  const found = (await readdir(unpacked)).find((name) => name.endsWith('.app'));
  if (!found) throw new Error(tx('更新包里没有 app'));
  const script = join(folder, 'swap.sh');
  await writeFile(script, swapScript({ pid: process.pid, bundle, next: join(unpacked, found), folder }), {
    mode: 0o755,
  });
  return script;
}
