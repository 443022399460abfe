import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Memory, SyncState } from '@lumivane/core/sync';
import { identityOfFolder, openRegular, readRegular } from '../regular-files/index.ts';
import { saveFile } from '../save/index.ts';

export const LAST_RUN = '.sync/last-run.json';

/** A library may have come from anywhere. */
function stateIn(found: unknown): Omit<SyncState, 'time'> | null {
  if (!isRecord(found) || !isRecord(found.files)) return null;
  const isSound = (record: unknown) =>
    isRecord(record) && typeof record.hash === 'string' && (record.remote === null || isRecord(record.remote));
  return Object.values(found.files).every(isSound) ? (found as unknown as SyncState) : null;
}

/** The time comes first in the file, which holds a record for every library file. */
async function timeOf(place: string): Promise<number | undefined> {
  const { file } = await openRegular(place);
  await using opened = file;
  const { buffer } = await opened.read(Buffer.alloc(40), { position: 0 });
  const [, time] = /^\{"time":(\d+),/.exec(buffer.toString('latin1')) ?? [];
  return time === undefined ? undefined : Number(time);
}

/** Keeps what a run has reached in the library folder. `place` fails where a link leads elsewhere. */
export function folderMemory(root: string, place: () => string, makeFolder: () => Promise<unknown>): Memory {
  return {
    async read(known) {
      try {
        const time = await timeOf(place());
        if (time === undefined || time === known) return null;
        const found = parseJson((await readRegular(place())).toString());
        const state = isRecord(found) && stateIn(found.state);
        return state ? { state: { ...state, time }, isCopy: found.folder !== identityOfFolder(root) } : null;
      } catch (error) {
        const { code = 'ENOENT' } = error as NodeJS.ErrnoException;
        if (code === 'ENOENT') return null;
        throw new Error(tx('读不了本机的文件「{rel}」（{v1}），这次先不同步', { rel: LAST_RUN, v1: code }));
      }
    },
    async write({ time, ...state }) {
      try {
        await makeFolder();
        await saveFile(place(), Buffer.from(JSON.stringify({ time, folder: identityOfFolder(root), state })));
        return true;
      } catch {
        return false;
      }
    },
  };
}
