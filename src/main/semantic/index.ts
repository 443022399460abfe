import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { SemCfg } from '@lumivane/core/channels';
import { getFolder } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { loadConfig } from '../config/index.ts';
import { onLibraryChange } from '../library/index.ts';
import { outdatedIn } from '../regular-files/index.ts';
import type { SemanticService } from './service.ts';

/** Milliseconds after the start, so that neither competes with the opening window. */
const RESUME_DOWNLOAD = 5000;
const FIRST_PASS = 15_000;

const DAY = 86_400_000;
/** As the sync's trash keeps what other devices have deleted. */
const KEPT_DAYS = 30;

let loading: Promise<SemanticService> | undefined;

const isOn = (): boolean => (loadConfig().semantic as SemCfg | undefined)?.enabled === true;

/** Each step takes some milliseconds, which would hold up the answers to what was asked at the same time. */
async function load(): Promise<SemanticService> {
  await nextTurn();
  const { createSemanticService } = await import('./service.ts');
  await nextTurn();
  return createSemanticService();
}

function service(): Promise<SemanticService> {
  loading ??= load();
  return loading;
}

/** For a phone: the vector of its query, or null while there is no model. */
export const semanticQueryVector = async (query: string) => (await service()).semanticQueryVector(query);
export const semanticWarm = async (): Promise<void> => (await service()).semanticWarm();

/** The index that outlasts the application holds no word for longer than the trash does, also while nobody searches. */
function forgetDeleted(): void {
  const folder = join(getFolder('userData'), 'semantic/cache/words');
  const removeOld = async () => {
    for (const name of outdatedIn(folder, KEPT_DAYS).filter((one) => one.endsWith('.db')))
      for (const ending of ['', '-wal', '-shm']) await rm(join(folder, name + ending), { force: true }).catch(() => {});
  };
  setTimeout(removeOld, FIRST_PASS).unref();
  setInterval(removeOld, DAY).unref();
  onLibraryChange(({ paths }) => {
    const isTrashed = !loading && paths.some((path) => path.startsWith('.trash/'));
    if (isTrashed && existsSync(folder)) service().then(({ trashed }) => trashed(paths), console.error);
  });
}

export function registerSemantic(): void {
  handle('semantic:status', async () => (await service()).status());
  handle('semantic:enable', async (_, on) => (await service()).enable(on === true));
  handle('semantic:download', async () => (await service()).download());
  handle('semantic:cancel', async () => (await service()).cancel());
  handle('semantic:remove', async () => (await service()).remove());
  handle('semantic:images', async (_, on) => (await service()).setImages(on === true));
  handle('semantic:reindex', async () => (await service()).reindex());
  handle('semantic:warm', semanticWarm);
  handle('semantic:search', async (_, query, options) =>
    (await service()).semanticSearch(String(query), options ?? {}),
  );
  // Every card that is shown asks, which must load nothing while the feature is off.
  handle('semantic:related', async (_, target, k) => (isOn() ? (await service()).semanticRelated(target, k) : []));
  handle('sempdf:done', async (sender, id, result) => (await service()).pdfDone(sender, id, result));
  forgetDeleted();
  if (!isOn()) return;
  const resume = async () => (await service()).resume(FIRST_PASS - RESUME_DOWNLOAD);
  setTimeout(() => resume().catch(console.error), RESUME_DOWNLOAD).unref();
}
