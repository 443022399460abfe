import { dirname, resolve } from 'node:path';
import { Worker } from 'node:worker_threads';
import { type LocalStat, TIME_GRAIN } from '@lumivane/core/sync';
import { noteFolder } from '../save/index.ts';
import type { Batch, Done } from './new-files-worker.ts';
import { localStat } from './transfers.ts';

/** From so many on a thread is worth its start. */
const MANY = 100;
const LARGEST = 64 * 1024;
const IDLE = 5000;

/** Dated back a little, every later edit gives a file another time, and the next run need not read it. */
export const timeForNew = (): Date => new Date(Date.now() - TIME_GRAIN - 500);

interface NewFile {
  place: string;
  bytes: Uint8Array;
  /** Null leaves the file to the caller. */
  answer(stat: LocalStat | null): void;
}

/**
 * Writes the many small new files of a first sync on a thread of its own, whole or not at all. Gives null for a file that
 * it leaves to the caller: the first ones, large ones, and whatever goes wrong. `requireRoot` throws where nothing may be
 * written any more.
 */
export function newFiles(root: string, requireRoot: () => void) {
  let asked = 0;
  let sent = 0;
  let worker: Worker | undefined;
  let hasFailed = false;
  let waiting: NewFile[] = [];
  /** From one batch until the first answer to it, as each message wakes a thread. */
  let isBusy = false;
  const underWay = new Map<number, NewFile>();

  function start(): Worker {
    const started = new Worker(new URL('./new-files-worker.ts', import.meta.url));
    const idle = setTimeout(() => (underWay.size > 0 ? idle.refresh() : started.terminate()), IDLE).unref();
    started.on('message', (done: Done) => {
      for (const [number, stat] of done) {
        underWay.get(number)!.answer(stat && localStat(stat));
        underWay.delete(number);
      }
      idle.refresh();
      if (underWay.size === 0) started.unref();
      goOn();
    });
    started.on('error', () => {
      hasFailed = true;
    });
    started.on('exit', () => {
      clearTimeout(idle);
      worker = undefined;
      giveBack(underWay.values());
      underWay.clear();
      goOn();
    });
    return started;
  }

  function giveBack(files: Iterable<NewFile>): void {
    for (const { answer } of files) answer(null);
  }

  function goOn(): void {
    isBusy = waiting.length > 0;
    if (isBusy) setImmediate(send);
  }

  function send(): void {
    const files = waiting;
    waiting = [];
    try {
      if (hasFailed) throw new Error('No thread');
      requireRoot();
      worker ??= start();
    } catch {
      giveBack(files);
      goOn();
      return;
    }
    const bytes = new Uint8Array(files.reduce((size, file) => size + file.bytes.length, 0));
    const batch: Batch = { root: resolve(root), time: timeForNew().getTime() / 1000, files: [], bytes };
    let end = 0;
    for (const file of files) {
      noteFolder(dirname(file.place));
      bytes.set(file.bytes, end);
      end += file.bytes.length;
      underWay.set(++sent, file);
      batch.files.push({ number: sent, place: file.place, end });
    }
    worker.ref();
    worker.postMessage(batch, [bytes.buffer]);
  }

  return async (place: string, bytes: Uint8Array): Promise<LocalStat | null> => {
    if (++asked <= MANY || bytes.length > LARGEST || hasFailed) return null;
    return new Promise((answer) => {
      waiting.push({ place, bytes, answer });
      if (!isBusy) goOn();
    });
  };
}
