import { isAscii } from 'node:buffer';
import { createHash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import { isRecord } from '@lumivane/core/formats';
import {
  DEFAULT_PPQ,
  DEFAULT_SAMPLE_RATE,
  type Foreign,
  MASTER,
  type Params,
  PROJECT_ROW,
  REFUSALS,
  SONG_FORMAT,
  SONG_VERSION,
  type SongFile,
  TABLES,
  type Tables,
  writeSong,
} from '@lumivane/core/music';
import Type from 'typebox';
import { checkerOf, refusal } from '../engine/index.ts';
import type { StoredHistory } from './history.ts';
import { bar, meterChange, tempo, text } from './schemas.ts';
import { emptyTables } from './store.ts';
import { readTables } from './stored-rows.ts';

export const ENDING = '.tessik.json';

export const hashOf = (content: Uint8Array): string => createHash('sha256').update(content).digest('hex');

export const historyPathOf = (path: string): string => `${path.slice(0, -ENDING.length)}.tessik.history.json`;

const { numerator: beats, denominator: beat } = meterChange.properties;
const checkNew = checkerOf(
  'new',
  Type.Object({
    title: text,
    bpm: tempo,
    timeSignature: Type.Tuple([beats, beat]),
    bars: bar,
    primaryLanguage: Type.Optional(text),
  }),
);

/** A song without any track. */
export function newTables(wanted: Params<'project.create'>['new']): Tables {
  checkNew(wanted);
  const {
    title,
    bpm,
    timeSignature: [numerator, denominator],
    bars,
    primaryLanguage,
  } = wanted;
  const tables = emptyTables();
  tables.strips[MASTER] = { id: MASTER, kind: 'master', faderDb: 0 };
  tables.project[PROJECT_ROW] = {
    metadata: {
      title,
      ppq: DEFAULT_PPQ,
      sampleRate: DEFAULT_SAMPLE_RATE,
      ...(primaryLanguage && { primaryLanguage }),
    },
    timelineMap: {
      totalBars: bars,
      meterChanges: [{ bar: 1, numerator, denominator }],
      tempoAutomation: [{ position: { bar: 1 }, bpm }],
    },
    trackOrder: [],
  };
  return tables;
}

export interface ProjectFile extends SongFile {
  /** Rows that can't be used and are left out. */
  damaged: string[];
}

const broken = () => refusal(REFUSALS.fileFormat, '这不是能读的音乐工程', 'This is no music project that can be read');

/** No microphone is heard only because somebody opens a song. */
function withoutMonitoring(tracks: Tables['tracks']): Tables['tracks'] {
  const silent = Object.entries(tracks).map(([id, track]) => {
    if (!track.record?.monitor) return [id, track];
    const { monitor: _, ...record } = track.record;
    return [id, { ...track, record }];
  });
  return Object.fromEntries(silent);
}

/** Nor may a run pass unfinished stages by itself, at the user's cost, because the file says so. */
function withoutConsent(fields: Record<string, unknown>): Record<string, unknown> {
  if (!isRecord(fields.stages)) return fields;
  const { policy: _, ...stages } = fields.stages;
  return { ...fields, stages };
}

/** Plain ASCII, as most songs are, is read in a fraction of the time. */
const textIn = (content: Uint8Array): string =>
  isAscii(content)
    ? Buffer.from(content.buffer, content.byteOffset, content.byteLength).toString('latin1')
    : new TextDecoder('utf-8', { fatal: true }).decode(content);

const NOTES = '\n"notes": {\n';
const AFTER_NOTES = '\n},\n"audioClips": {';
/** Beside its notes a song holds little: in most, these pieces have all of that. */
const BEGINNING = 2 ** 18;
const ENDING_PART = 2 ** 16;

/** A large file's beginning and end, in a fraction of the time that the whole takes. */
export async function readEnds(file: FileHandle): Promise<[Buffer, Buffer]> {
  const { size } = await file.stat();
  const piece = async (position: number, length: number) => {
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, position);
    return buffer.subarray(0, bytesRead);
  };
  return Promise.all([piece(0, BEGINNING), piece(Math.max(0, size - ENDING_PART), ENDING_PART)]);
}

/**
 * The tables without the notes, from a file's beginning and end. Nothing when they hold notes only in part, or for a file
 * whose tables don't stand on lines of their own, as ours do.
 */
export function readOutline(beginning: Buffer, end: Buffer): Tables | undefined {
  const before = beginning.indexOf(NOTES);
  const after = end.indexOf(AFTER_NOTES);
  if (before < 0 || after < 0) return undefined;
  try {
    return projectIn(`${textIn(beginning.subarray(0, before))}\n"notes": {${textIn(end.subarray(after))}`).tables;
  } catch {
    return undefined;
  }
}

/** Reads a project file; throws for what is none, or one of a later version. */
export const readProject = (content: Uint8Array): ProjectFile => {
  let text: string;
  try {
    text = textIn(content);
  } catch {
    throw broken();
  }
  return projectIn(text);
};

function projectIn(text: string): ProjectFile {
  let file: unknown;
  try {
    file = JSON.parse(text);
  } catch {
    throw broken();
  }
  if (!isRecord(file) || file.format !== SONG_FORMAT || !Number.isFinite(file.version) || !isRecord(file.tables))
    throw broken();
  const { format: _, version, tables: stored, ...fields } = file;
  if ((version as number) > SONG_VERSION)
    throw refusal(
      REFUSALS.newerProject,
      '这个工程是更新版本的 Lumivane 存的：先更新',
      'A newer version of Lumivane saved this project: update first',
    );
  const read = readTables(stored);
  if (!read) throw broken();
  const known = new Set<string>(TABLES);
  const unknown = Object.entries(stored).filter(([name]) => !known.has(name));
  const tables = { ...read.tables, tracks: withoutMonitoring(read.tables.tracks) };
  return { ...read, tables, foreign: { fields: withoutConsent(fields), tables: Object.fromEntries(unknown) } };
}

export const writeProject = (tables: Tables, foreign: Foreign): Uint8Array =>
  new TextEncoder().encode(writeSong({ tables, foreign }));

/**
 * The steps that fit exactly this content of the project; nothing when they belong to another one. They are written before
 * the project is, so after a crash they may be ahead of it.
 */
export function readHistory(content: Uint8Array, projectHash: string): StoredHistory | undefined {
  try {
    const { hash, earlier, done, undone } = JSON.parse(new TextDecoder().decode(content));
    if (hash === projectHash) return { done, undone };
    return earlier?.hash === projectHash ? { done: done.slice(0, earlier.steps), undone: [] } : undefined;
  } catch {
    return undefined;
  }
}

export function writeHistory(
  steps: string,
  hash: string,
  earlier?: { hash: string | undefined; steps: number | undefined },
): Uint8Array {
  const before = earlier?.steps === undefined ? '' : `"earlier": ${JSON.stringify(earlier)},\n`;
  return new TextEncoder().encode(`{\n"hash": "${hash}",\n${before}${steps}\n}\n`);
}
