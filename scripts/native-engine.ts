/*
 * Copies the engine files of one system into a folder, but only when something differs. What the
 * source offers is settled first: no files at all end the call with a message, and a missing
 * needed file throws before any staged file is touched. A stamp of sizes and times beside the
 * copies tells the next call whether there is anything to do.
 */
import { chmodSync, copyFileSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const SETS = {
  mac: { needed: ['tessik_node.darwin-arm64.node', 'tessik-plugin-worker', 'tessik-sep-worker'], optional: [] },
  win: { needed: ['tessik_node.win32-x64.node', 'tessik-plugin-worker.exe'], optional: ['tessik-sep-worker.exe'] },
};

/** Puts a complete engine into the folder, or changes nothing there. Gives what to tell whoever asked. */
export function stageEngine({
  from,
  to,
  system,
}: {
  from: string | undefined;
  to: string;
  system: 'mac' | 'win';
}): string {
  const { needed, optional } = SETS[system];
  const names: string[] = [...needed, ...optional];
  const sourceOf = (name: string) => join(from ?? '', name);
  const isThere = (name: string) => from !== undefined && existsSync(sourceOf(name));
  mkdirSync(to, { recursive: true });
  if (!names.some(isThere)) return '没有原生音乐引擎';
  const missing = needed.filter((name) => !isThere(name));
  if (missing.length > 0) throw new Error(`音乐引擎不完整，缺 ${missing.join('、')}`);

  const stampFile = join(to, '.stamp');
  // One part for each file, with `-` for an absent optional one, as in `120:1000 340:2000 -`.
  const stampOf = (name: string) => {
    if (!isThere(name)) return '-';
    const { size, mtimeMs } = statSync(sourceOf(name));
    return `${size}:${mtimeMs}`;
  };
  const stamp = names.map(stampOf).join(' ');
  // Compares both ways: a staged file whose source is gone counts against the folder just like a
  // missing copy.
  const isWhole = names.every((name) => existsSync(join(to, name)) === isThere(name));
  if (isWhole && existsSync(stampFile) && readFileSync(stampFile, 'utf8') === stamp) return '已是最新';

  // The stamp goes first and comes back last, so a copy that breaks off midway leaves none and the
  // next call starts over.
  rmSync(stampFile, { force: true });
  for (const name of names) {
    rmSync(join(to, name), { force: true });
    if (!isThere(name)) continue;
    copyFileSync(sourceOf(name), join(to, name));
    // The workers need the right to run; a `.node` file is loaded as a library.
    if (!name.endsWith('.node')) chmodSync(join(to, name), 0o755);
  }
  writeFileSync(stampFile, stamp);
  return '音乐引擎放好了';
}
