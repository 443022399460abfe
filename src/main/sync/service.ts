import { tx } from '@lumivane/core/i18n';
import { decryptStored, encryptString, getFolder, KeychainRefused, openOutside } from '@lumivane/runtime';
import { broadcast } from '../channels/index.ts';
import { loadConfig, saveConfig } from '../config/index.ts';
import { broadcastChanged, missingLibrary, resolvedVaultRoot } from '../library/index.ts';
import { createClouds } from './clouds.ts';
import { createDriver } from './driver.ts';
import { createSecrets } from './secrets.ts';
import { createSettings } from './settings.ts';
import { stopTransfers, webRequest } from './web-request.ts';

function explainRefusal(error: unknown): never {
  if (!(error instanceof KeychainRefused)) throw error;
  throw new Error(tx('系统钥匙串锁着、拒绝了访问或者没有启动。请解锁后再同步；保存的密码没有动'), { cause: error });
}

/** The driver, wired to the application. `quietly` runs what tells of the sync's own changes. */
export function createSyncService(quietly: (tell: () => void) => void, releaseSong: (path: string) => Promise<void>) {
  const dataFolder = getFolder('userData');
  const host = {
    settings: createSettings(loadConfig, saveConfig),
    secrets: createSecrets(dataFolder, {
      encrypt: (text) => encryptString(text).catch(explainRefusal),
      decrypt: (bytes) => decryptStored(bytes).catch(explainRefusal),
    }),
    request: webRequest,
    changed: () => broadcast('sync:changed'),
  };
  return createDriver({
    ...host,
    clouds: createClouds(host, openOutside),
    dataFolder,
    root: resolvedVaultRoot,
    missingRoot: missingLibrary,
    stopTransfers,
    releaseSong,
    sourceMoved: (...move) => broadcast('vault:sourceMoved', ...move),
    tellWindows: (paths) => quietly(() => broadcastChanged(paths)),
  });
}
