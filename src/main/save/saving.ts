import type { Disk } from './disk.ts';
import { makeFolders } from './folder.ts';
import { inOrder as queue } from './order.ts';
import { replace } from './replace.ts';
import { run, runNow, type Steps, take } from './steps.ts';

export type Content = string | Uint8Array | { copyOf: string };

/** Replaces one file whole: after a crash or on a full disk the former content is still there. */
export type Write = (path: string, content: Content) => Promise<void>;

const bytesOf = (content: Content) => (typeof content === 'string' ? Buffer.from(content) : content);

function* copyAside(disk: Disk, path: string): Steps<void> {
  let aside = `${path}.broken`;
  for (let n = 2; (yield* take(disk.mode(aside))) !== null; n += 1) aside = `${path}.${n}.broken`;
  yield* replace(disk, aside, { copyOf: path });
}

export function createSaving(disk: Disk, diskNow: Disk) {
  const write: Write = (path, content) => run(replace(disk, path, bytesOf(content)));

  return {
    /**
     * Does something to files in its turn: after all earlier jobs that touch one of these paths or anything above or
     * below it. Writing inside the job goes through the function that it gets.
     */
    inOrder: <T>(paths: string[], job: (write: Write) => Promise<T>): Promise<T> => queue(paths, () => job(write)),
    /** The way to save a file. Its folder must exist. */
    saveFile: (path: string, content: Content): Promise<void> => queue([path], () => write(path, content)),
    makeFolder: (path: string): Promise<void> => run(makeFolders(disk, path)),
    /** Saves without waiting, for records that are read, changed and written back in one step. */
    saveFileNow: (path: string, text: string): void => runNow(replace(diskNow, path, Buffer.from(text))),
    /** Copies a file that could not be read aside, before something replaces it. */
    setAside: (path: string): void => runNow(copyAside(diskNow, path)),
  };
}
