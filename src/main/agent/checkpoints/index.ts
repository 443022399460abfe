import { constants, copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative } from 'node:path';
import {
  checkIds,
  createCheckpoints,
  type FileState,
  type Journal,
  MAX_CHECKPOINT_BYTES,
  type RewindUndo,
  type TurnRecord,
} from '@lumivane/ai/checkpoints';
import type { ChangedFile, TurnDiff } from '@lumivane/core/channels';
import { decodeText, encodingOf } from '@lumivane/core/text';
import { getFolder } from '@lumivane/runtime';
import { idsIn } from '../../chat-list/index.ts';
import { keyOnDevice } from '../../library/index.ts';
import { namesIn, patiently } from '../../regular-files/index.ts';
import { copyFile, makeFolder, saveFile, saveFileNow } from '../../save/index.ts';
import { isInside, realOf } from '../../workspace/index.ts';
import { readRegularFile, tellLibrary, writeThrough } from '../../workspace-files/index.ts';
import { createCommandFiles } from './by-command.ts';

const diskName = (id: string) => id.replace(/[^\w.-]+/g, '_');
const folderNamed = (name: string) => join(getFolder('userData'), 'checkpoints', name);

const RECORDS = /^journal$|\.(json|run)$/;

/** What other turns than these have left in a file counts as somebody else's. */
function ofTurns({ turns, files }: Journal, own: ReadonlySet<string>): Journal {
  const traces = Object.entries(files).map(([path, trace]) => {
    const isOwn = Object.entries(trace.leftBy ?? {}).some(([turn, hash]) => hash === trace.left && own.has(turn));
    return [path, isOwn ? trace : { ...trace, left: 'by others' }];
  });
  return { turns, files: Object.fromEntries(traces) };
}

/** Begins a copied conversation, which has these turns, with the records of the first one. */
function inherit(from: string, to: string, turns: ReadonlySet<string>): void {
  const draft = `${to}.new`;
  try {
    mkdirSync(draft, { recursive: true });
    for (const name of (namesIn(from) ?? []).filter((name) => RECORDS.test(name))) {
      const [old, own] = [join(from, name), join(draft, name)];
      if (name !== 'journal') copyFileSync(old, own, constants.COPYFILE_FICLONE);
      else saveFileNow(own, JSON.stringify(ofTurns(parseJournal(readFileSync(old, 'utf8')), turns)));
    }
    renameSync(draft, to);
  } catch (error) {
    // The conversation goes on without a way back to before it was copied.
    console.warn('[checkpoints]', error);
    rmSync(draft, { recursive: true, force: true });
  }
}

/** A conversation of a copied library has records of its own, though its key is that of the first one. */
function folderOf(sid: string): string {
  const [name, mark] = [diskName(sid), keyOnDevice(sid).slice(sid.length)];
  const [first, folder] = [folderNamed(name), folderNamed(name + mark)];
  if (mark && !existsSync(folder) && existsSync(first)) {
    const turns = idsIn(sid, 'cp');
    // Without any, its library may only be away.
    if (turns.size > 0) inherit(first, folder, turns);
  }
  return folder;
}

const recordPath = (sid: string, turn: string) => join(folderOf(sid), `${diskName(turn)}.json`);
/** Without the ending of a record, these can't be taken for one. */
const journalPath = (sid: string) => join(folderOf(sid), 'journal');
const undoPath = (sid: string) => join(folderOf(sid), 'undo');

const isMissing = (error: unknown) => ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');

async function stateOf(path: string): Promise<FileState> {
  try {
    const content = (await readRegularFile(path, MAX_CHECKPOINT_BYTES)).toString('base64');
    return { content, mode: (await stat(path)).mode & 0o777 };
  } catch (error) {
    if (isMissing(error)) return { content: null };
    throw error;
  }
}

async function restore(path: string, { content, mode }: FileState): Promise<void> {
  if (content === null) {
    await patiently(() => rm(path)).catch((error) => isMissing(error) || Promise.reject(error));
    tellLibrary(path);
  } else if (content !== (await stateOf(path).catch(() => null))?.content) {
    await writeThrough(path, async () => Buffer.from(content, 'base64'), mode);
  }
}

/** The permissions stand apart, where former versions pass over them. */
const toDisk = (record: TurnRecord) => ({
  ...Object.fromEntries(Object.entries(record).map(([path, { content }]) => [path, content])),
  modes: Object.fromEntries(Object.entries(record).flatMap(([path, { mode }]) => (mode ? [[path, mode]] : []))),
});

function fromDisk(stored: object): TurnRecord {
  const { modes = {}, ...contents } = stored as { modes?: Record<string, unknown> };
  return Object.fromEntries(
    Object.entries(contents).flatMap(([path, content]: [string, unknown]) => {
      if (!isAbsolute(path) || !(content === null || typeof content === 'string')) return [];
      const mode = Object(modes)[path];
      return [[path, { content, ...(typeof mode === 'number' && { mode }) }]];
    }),
  );
}

async function load(sid: string, turn: string): Promise<TurnRecord> {
  return fromDisk(JSON.parse(await readFile(recordPath(sid, turn), 'utf8')));
}

async function save(sid: string, turn: string, record: TurnRecord): Promise<void> {
  const path = recordPath(sid, turn);
  if (Object.keys(record).length === 0) return rm(path, { force: true });
  await makeFolder(dirname(path));
  await saveFile(path, JSON.stringify(toDisk(record)));
}

function parseJournal(text: string): Journal {
  const { turns, files } = JSON.parse(text);
  return { turns: turns.map(String), files: Object(files) };
}

const loadJournal = async (sid: string): Promise<Journal> => parseJournal(await readFile(journalPath(sid), 'utf8'));

async function saveJournal(sid: string, journal: Journal): Promise<void> {
  const path = journalPath(sid);
  if (journal.turns.length === 0) return rm(path, { force: true });
  await makeFolder(dirname(path));
  await saveFile(path, JSON.stringify(journal));
}

const changeEach = <From, To>(all: Record<string, From>, change: (one: From) => To): Record<string, To> =>
  Object.fromEntries(Object.entries(all).map(([name, one]) => [name, change(one)]));

async function loadUndo(sid: string): Promise<RewindUndo> {
  const { files, records, ...others } = JSON.parse(await readFile(undoPath(sid), 'utf8'));
  return { ...others, files: fromDisk(files), records: changeEach(records, fromDisk) };
}

async function saveUndo(sid: string, undo: RewindUndo | null): Promise<void> {
  const path = undoPath(sid);
  if (!undo) return rm(path, { force: true });
  const { files, records, ...others } = undo;
  await makeFolder(dirname(path));
  await saveFile(path, JSON.stringify({ ...others, files: toDisk(files), records: changeEach(records, toDisk) }));
}

export const checkpoints = createCheckpoints({
  ...{ load, save, loadJournal, saveJournal, loadUndo, saveUndo },
  readFile: stateOf,
  writeFile: restore,
});

/** What commands changed meanwhile. */
export const commandFiles = createCommandFiles({
  fileOf: (sid, turn) => join(folderOf(sid), `${diskName(turn)}.run`),
  turnOf: checkpoints.turnOf,
  isKept: async (sid, turn, path) => (await checkpoints.original(sid, turn, path)) !== undefined,
});

/** What a turn changed by its tools, and then by its commands. */
export async function turnFiles(sid: string, turn: string): Promise<ChangedFile[]> {
  const byTools = await checkpoints.changed(sid, turn);
  const paths = new Set(byTools.map(({ path }) => path));
  return [...byTools, ...(await commandFiles.changed(sid, turn)).filter(({ path }) => !paths.has(path))];
}

/** For a copy of the conversation, which has no records yet. */
export async function copyRecords(from: string, to: string): Promise<void> {
  checkIds(from, to);
  const names = (await readdir(folderOf(from)).catch(() => [])).filter((name) => RECORDS.test(name));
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

function textOf({ content }: FileState): string | null {
  const bytes = Buffer.from(content ?? '', 'base64');
  const isBinary = bytes.subarray(0, 8000).includes(0) && encodingOf(bytes).mark !== 2;
  return isBinary ? null : decodeText(bytes);
}

/** A file before a turn, and as the next turn to change it found it. Without `later` turns, or if none did, as it is now. */
export async function turnDiff(sid: string, turn: string, path: string, later?: string[]): Promise<TurnDiff | null> {
  // Where a turn has both, its command came first.
  const originalIn = async (one: string) =>
    (await commandFiles.original(sid, one, path)) ?? (await checkpoints.original(sid, one, path));
  const earlier = await originalIn(turn);
  if (earlier === undefined) return null;
  let next: FileState | undefined;
  const known = (later && (await checkpoints.turnsAfter(sid, turn))) ?? [];
  for (const laterTurn of new Set([...known, ...(later ?? [])])) next ??= await originalIn(laterTurn);
  const present = next ?? (await stateOf(path));
  const [before, after] = [textOf(earlier), textOf(present)];
  if (before === null || after === null) return { binary: true };
  const isEdited = later !== undefined && !(await checkpoints.hasLeft(sid, turn, path, present));
  return { before, after, ...(isEdited && { edited: true }) };
}
