import { readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Params } from '@lumivane/core/music';

export const FOLDER = 'recordings';

/** A run of the playhead without a jump. A recorded loop has one for each time round. */
export interface Pass {
  /** Samples of the song. */
  from: number;
  to: number;
  /** Counts the times round a loop; a pass goes on in the same round when the song was held up. */
  round: number;
  /** When sample 0 of the song would have been heard, on the engine's clock. */
  zeroMs: number;
}

export interface RecordedFile {
  trackId: string;
  /** From the project's folder. */
  path: string;
  channels: number;
  startMs: number;
}

export interface RecordedNote {
  pitch: number;
  velocity: number;
  on: number;
  off?: number;
}

/** All that is needed to put a recording into the song, also after the engine's death. */
export interface Session {
  id: string;
  /** The name of the song's file: several songs may lie in one folder. */
  song: string;
  /** Of the engine that records. */
  pid: number;
  sampleRate: number;
  /** How much later sound comes in than it should. */
  latencyMs: number;
  midiMode: NonNullable<Params<'record.start'>['args']['midiMode']>;
  /** Only this much of the song is recorded. */
  range: [from: number, to: number | null];
  passes: Pass[];
  files: RecordedFile[];
  /** Tracks that get the notes. */
  instruments: string[];
  notes: RecordedNote[];
}

/** A hidden file beside the recordings, which goes when the song has them. */
const nameOf = (id: string) => `.${id}.session.json`;
const SESSION = /^\..+\.session\.json$/;
/** What this engine records at the moment. */
const running = new Set<string>();
/** Whoever records writes its notes every second. */
const SILENT_MS = 15_000;

function isRunning({ id, pid }: Session, writtenMs: number): boolean {
  if (pid === process.pid) return running.has(id);
  // Another program may have got its number since.
  if (Date.now() - writtenMs > SILENT_MS) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

const writing = new Map<string, Promise<void>>();

/** One after the other: on a busy computer one may take longer than it is until the next. */
export function writeSession(folder: string, session: Session): Promise<void> {
  running.add(session.id);
  const path = join(folder, FOLDER, nameOf(session.id));
  const content = JSON.stringify(session);
  const write = async () => {
    await writeFile(`${path}.part`, content);
    await rename(`${path}.part`, path);
  };
  const written = (writing.get(path) ?? Promise.resolve()).then(write, write);
  writing.set(path, written);
  const forget = () => {
    if (writing.get(path) === written) writing.delete(path);
  };
  written.then(forget, forget);
  return written;
}

/** The recording is over, whether or not the song has got it. */
export const endSession = ({ id }: Session): boolean => running.delete(id);

export const forgetSession = (folder: string, { id }: Session): Promise<void> =>
  rm(join(folder, FOLDER, nameOf(id)), { force: true });

/** Recordings that no song has got, because the engine died or the disk was full. */
export async function lostSessions(folder: string, song: string): Promise<Session[]> {
  const names = await readdir(join(folder, FOLDER)).catch(() => []);
  const found = await Promise.all(
    names.map(async (name): Promise<Session[]> => {
      if (!SESSION.test(name)) return [];
      try {
        const path = join(folder, FOLDER, name);
        const session = JSON.parse(await readFile(path, 'utf8')) as Session;
        const isOurs = session.song === song && name === nameOf(session.id);
        const isWhole = Array.isArray(session.files) && session.passes.length > 0;
        return isOurs && isWhole && !isRunning(session, (await stat(path)).mtimeMs) ? [session] : [];
      } catch {
        return [];
      }
    }),
  );
  return found.flat();
}
