import { readdirSync, readFileSync, statSync } from 'node:fs';
import { open, readdir, readFile, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { withHeader } from '@lumivane/ai/pi-session';
import { parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { getFolder } from '@lumivane/runtime';
import { keyOnDevice } from '../library/index.ts';
import { copyFile, makeFolder, saveFile } from '../save/index.ts';

const SEED_FILE = 'lumivane-seed.json';
const VIEW = '.view.json';

/** An id of dots alone would name the folders above. */
export function sessionFolder(sid: string): string {
  if (/^\.*$/.test(sid)) throw new Error(tx('不是有效的对话：{sid}', { sid }));
  return join(getFolder('userData'), 'pi-sessions', keyOnDevice(sid).replace(/[^\p{L}\p{N}_.-]/gu, '_'));
}

function unlessMissing<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}

/** The one that Pi continues: the latest written. */
function currentFile(sid: string): string | undefined {
  const folder = sessionFolder(sid);
  const names = unlessMissing(() => readdirSync(folder)) ?? [];
  const files = names.filter((name) => name.endsWith('.jsonl')).map((name) => join(folder, name));
  return files.sort((a, b) => statSync(a).mtimeMs - statSync(b).mtimeMs).at(-1);
}

export function readSession(sid: string): string | undefined {
  const file = currentFile(sid);
  return file && readFileSync(file, 'utf8');
}

/** A full disk leaves half a line. The running Pi would add the next entry to it, and so lose all that came before. */
export async function isTorn(sid: string): Promise<boolean> {
  const path = currentFile(sid);
  if (!path) return false;
  await using file = await open(path);
  const { size } = await file.stat();
  return size > 0 && String((await file.read(Buffer.alloc(1), 0, 1, size - 1)).buffer) !== '\n';
}

/** The turns that had been summarised before the conversation came to Pi. */
export function seedTurns(sid: string): number {
  const seed = unlessMissing(() => readFileSync(join(sessionFolder(sid), SEED_FILE), 'utf8'));
  return Number(Object(parseJson(seed ?? '')).turns) || 0;
}

export async function createSession(
  sid: string,
  kind: 'lumivane' | 'fork',
  text: string,
  turns: number,
): Promise<void> {
  const folder = sessionFolder(sid);
  await makeFolder(folder);
  await saveFile(join(folder, SEED_FILE), JSON.stringify({ turns }));
  await saveFile(join(folder, `${new Date().toISOString().replace(/[:.]/g, '-')}_${kind}.jsonl`), text);
}

/** Pi must not be running. False when there is no session. */
async function changeSession(sid: string, change: (text: string) => string): Promise<boolean> {
  const file = currentFile(sid);
  if (!file) return false;
  const text = await readFile(file, 'utf8');
  const changed = change(text);
  if (changed !== text) await saveFile(file, changed);
  return true;
}

/** After a crash the last line may be torn. */
export const appendLines = (sid: string, lines: string) =>
  changeSession(sid, (text) => text + (text.endsWith('\n') ? '' : '\n') + lines);

/** Pi continues only a session of its own working folder, and would silently begin anew in a project that has moved. */
export async function continueIn(sid: string, project: string): Promise<boolean> {
  const cwd = await realpath(project).catch(() => {
    throw new Error(tx('项目文件夹不在了：{path}', { path: project }));
  });
  return changeSession(sid, (text) => withHeader(text, { cwd }));
}

/** What the chat showed of a branch that was left, by the entry at which the branch ends. */
const viewPath = (sid: string, tip: string) => join(sessionFolder(sid), `${tip.replace(/[^\w-]/g, '_')}${VIEW}`);

export const keepView = (sid: string, tip: string, view: Uint8Array) => saveFile(viewPath(sid, tip), view);

/** Undefined where there is none that can be read. */
export async function keptView(sid: string, tip: string): Promise<Uint8Array | undefined> {
  const view = await readFile(viewPath(sid, tip)).catch(() => undefined);
  return view && parseJson(String(view)) ? view : undefined;
}

export async function copyViews(from: string, to: string): Promise<void> {
  const names = (await readdir(sessionFolder(from))).filter((name) => name.endsWith(VIEW));
  for (const name of names) await copyFile(join(sessionFolder(from), name), join(sessionFolder(to), name));
}
