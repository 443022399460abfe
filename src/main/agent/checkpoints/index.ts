import { readdir, readFile, rm } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative } from 'node:path';
import {
  checkIds,
  createCheckpoints,
  type FileState,
  type Journal,
  MAX_CHECKPOINT_BYTES,
  type TurnRecord,
} from '@lumivane/ai/checkpoints';
import type { TurnDiff } from '@lumivane/core/channels';
import { decodeText, encodingOf } from '@lumivane/core/text';
import { getFolder } from '@lumivane/runtime';
import { patiently } from '../../regular-files/index.ts';
import { copyFile, makeFolder, saveFile } from '../../save/index.ts';
import { isInside, realOf } from '../../workspace/index.ts';
import { readRegularFile, tellLibrary, writeThrough } from '../../workspace-files/index.ts';

const diskName = (id: string) => id.replace(/[^\w.-]+/g, '_');
const folderOf = (sid: string) => join(getFolder('userData'), 'checkpoints', diskName(sid));
const recordPath = (sid: string, turn: string) => join(folderOf(sid), `${diskName(turn)}.json`);
/** Without the ending of a record, it can't be taken for one. */
const journalPath = (sid: string) => join(folderOf(sid), 'journal');

const isMissing = (error: unknown) => ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');

async function stateOf(path: string): Promise<FileState> {
  try {
    return (await readRegularFile(path, MAX_CHECKPOINT_BYTES)).toString('base64');
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

async function restore(path: string, content: FileState): Promise<void> {
  if (content === null) {
    await patiently(() => rm(path)).catch((error) => isMissing(error) || Promise.reject(error));
    tellLibrary(path);
  } else if (content !== (await stateOf(path).catch(() => null))) {
    await writeThrough(path, async () => Buffer.from(content, 'base64'));
  }
}

async function load(sid: string, turn: string): Promise<TurnRecord> {
  const entries = Object.entries(JSON.parse(await readFile(recordPath(sid, turn), 'utf8')));
  const isEntry = ([path, content]: [string, unknown]) =>
    isAbsolute(path) && (content === null || typeof content === 'string');
  return Object.fromEntries(entries.filter(isEntry)) as TurnRecord;
}

async function save(sid: string, turn: string, record: TurnRecord): Promise<void> {
  const path = recordPath(sid, turn);
  if (Object.keys(record).length === 0) return rm(path, { force: true });
  await makeFolder(dirname(path));
  await saveFile(path, JSON.stringify(record));
}

async function loadJournal(sid: string): Promise<Journal> {
  const { turns, files } = JSON.parse(await readFile(journalPath(sid), 'utf8'));
  return { turns: turns.map(String), files: Object(files) };
}

async function saveJournal(sid: string, journal: Journal): Promise<void> {
  const path = journalPath(sid);
  if (journal.turns.length === 0) return rm(path, { force: true });
  await makeFolder(dirname(path));
  await saveFile(path, JSON.stringify(journal));
}

export const checkpoints = createCheckpoints({
  ...{ load, save, loadJournal, saveJournal },
  readFile: stateOf,
  writeFile: restore,
});

/** For a copy of the conversation, which has no records yet. */
export async function copyRecords(from: string, to: string): Promise<void> {
  checkIds(from, to);
  const names = (await readdir(folderOf(from)).catch(() => [])).filter((name) => /^journal$|\.json$/.test(name));
  if (names.length > 0) await makeFolder(folderOf(to));
  for (const name of names) await copyFile(join(folderOf(from), name), join(folderOf(to), name));
}

/**
 * Keeps a file of a project before it is changed, and gives the path under which it is kept. That is the file's own
 * name, not a link's: under two names a rewind would restore one file twice, the second time wrongly.
 */
export async function captureFile(sid: string, path: string, root: string): Promise<string> {
  const [real, realRoot] = [realOf(path), realOf(root)];
  const kept = isInside(real, realRoot) ? join(root, relative(realRoot, real)) : real;
  await checkpoints.capture(sid, kept);
  return kept;
}

function textOf(state: FileState): string | null {
  const bytes = Buffer.from(state ?? '', 'base64');
  const isBinary = bytes.subarray(0, 8000).includes(0) && encodingOf(bytes).mark !== 2;
  return isBinary ? null : decodeText(bytes);
}

/** A file before a turn, and as the next turn to change it found it. Without `later` turns, or if none did, as it is now. */
export async function turnDiff(sid: string, turn: string, path: string, later?: string[]): Promise<TurnDiff | null> {
  const earlier = await checkpoints.original(sid, turn, path);
  if (earlier === undefined) return null;
  let next: FileState | undefined;
  for (const laterTurn of (later && (await checkpoints.turnsAfter(sid, turn))) ?? later ?? [])
    if (next === undefined) next = await checkpoints.original(sid, laterTurn, path);
  const [before, after] = [textOf(earlier), textOf(next === undefined ? await stateOf(path) : next)];
  return before === null || after === null ? { binary: true } : { before, after };
}
