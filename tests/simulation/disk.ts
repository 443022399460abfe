/*
 * Runs file calls against the real disk through their `Sync` forms, and makes the writing ones
 * fail while `state.isFull` is set. `now` holds that check, `later` puts the same call after a
 * delay in the given life, and the promise and callback forms are both built on `later`. The flag
 * is shared with the caller, who may switch it at any moment.
 */
import * as fs from 'node:fs';
import { promisify } from 'node:util';
import type { Life } from './clock.ts';

export interface DiskState {
  isFull: boolean;
}

type Work = (...args: never[]) => unknown;

/**
 * Has no end anchor, so `writeFile`, `appendFile` and `mkdtemp` match too. Renaming, removing and
 * truncating go on while the disk is full.
 */
const WRITING = /^(write|append|copyFile|mkdir)/;
const noSpace = (name: string) =>
  Object.assign(new Error(`ENOSPC: no space left on device, ${name}`), { code: 'ENOSPC' });

/** Bytes that take the place of others need no room. */
const isInPlace = (name: string, [file, , , length, at]: unknown[]): boolean =>
  name === 'write' && typeof at === 'number' && at + Number(length) <= fs.fstatSync(file as number).size;

/** Node's file modules for one program: the real disk, but it may be full, and takes the simulation's time. */
export function createDisk(life: Life, state: DiskState, duration: () => number) {
  const now = (name: string) => {
    const work = (fs as unknown as Record<string, Work>)[`${name}Sync`]!;
    return (...args: never[]) => {
      // With a file of 10 bytes, writing 4 at 6 ends at 10 and passes; at 7 it would end at 11 and
      // fails.
      const isThere = name === 'mkdir' ? fs.existsSync(args[0]!) : isInPlace(name, args);
      if (state.isFull && WRITING.test(name) && !isThere) throw noSpace(name);
      return work(...args);
    };
  };
  const later =
    (work: Work) =>
    (...args: never[]) =>
      new Promise((resolve, reject) => {
        // The work runs when the delay is over, so it meets the disk as it is then, not as it was
        // at the call.
        life.later(duration(), () => {
          try {
            resolve(work(...args));
          } catch (error) {
            reject(error);
          }
        });
      });

  const names = Object.keys(fs).filter((name) => `${name}Sync` in fs && name !== 'watch');
  const atOnce = Object.fromEntries(names.map((name) => [`${name}Sync`, now(name)]));
  const promised = Object.fromEntries(names.map((name) => [name, later(now(name))]));
  const withCallbacks = Object.fromEntries(
    names.map((name) => {
      const withCallback = (...args: never[]) => {
        const done = args.pop() as unknown as (error: unknown, result?: unknown) => void;
        (promised[name]!(...args) as Promise<unknown>).then((result) => done(null, result), done);
      };
      const counted = name === 'write' ? 'bytesWritten' : 'bytesRead';
      const isCounted = name === 'write' || name === 'read';
      // Node's own `read` and `write` promisify to an object with count and buffer, where the
      // plain callback would give the number alone.
      const asPromise = async (...args: never[]) =>
        isCounted ? { [counted]: await promised[name]!(...args), buffer: args[1] } : promised[name]!(...args);
      return [name, Object.assign(withCallback, { [promisify.custom]: asPromise })];
    }),
  );

  async function open(...args: never[]) {
    const fd = (await promised.open!(...args)) as never;
    const on =
      (name: string) =>
      (...rest: never[]) =>
        promised[name]!(fd, ...rest);
    const close = on('close');
    return {
      ...{ fd, close, stat: on('fstat'), readFile: on('readFile'), writeFile: on('writeFile'), sync: on('fsync') },
      ...{ truncate: on('ftruncate'), chmod: on('fchmod'), utimes: on('futimes'), datasync: on('fsync') },
      read: async (buffer: never, ...rest: never[]) => ({ bytesRead: await on('read')(buffer, ...rest), buffer }),
      write: async (buffer: never, ...rest: never[]) => ({ bytesWritten: await on('write')(buffer, ...rest), buffer }),
      [Symbol.asyncDispose]: close,
    };
  }
  // `open` has to follow `promised`, whose own `open` gives a bare descriptor instead of a handle.
  const promises = { ...fs.promises, ...promised, open, constants: fs.constants };
  return { ...fs, ...withCallbacks, ...atOnce, promises, default: undefined as unknown };
}
