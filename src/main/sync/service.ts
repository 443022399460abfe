/*
 * Puts the sync driver together: settings, secrets and web requests are built once per service and
 * shared with the cloud connections, and what the driver has to tell goes out as broadcasts.
 */
import { tx } from '@lumivane/core/i18n';
import { getFolder, openOutside } from '@lumivane/runtime';
import { broadcast } from '../channels/index.ts';
import { loadConfig, saveConfig } from '../config/index.ts';
import { dataHome } from '../device/index.ts';
import { keychain } from '../keychain/index.ts';
import { broadcastChanged, missingLibrary, resolvedVaultRoot } from '../library/index.ts';
import { createClouds } from './clouds.ts';
import { createDriver } from './driver.ts';
import { runsInThread } from './run-in-thread.ts';
import { createSecrets } from './secrets.ts';
import { createSettings } from './settings.ts';
import { stopTransfers, webRequest } from './web-request.ts';

const passwords = keychain(() => tx('系统钥匙串锁着、拒绝了访问或者没有启动。请解锁后再同步；保存的密码没有动'));

/** The driver, wired to the application. `quietly` runs what tells of the sync's own changes. */
export function createSyncService(quietly: (tell: () => void) => void, releaseSong: (path: string) => Promise<void>) {
  const dataFolder = getFolder('userData');
  // What the clouds and the driver both need. Spreading it below copies references, so both work
  // with the same settings and secrets.
  const host = {
    settings: createSettings(loadConfig, saveConfig),
    secrets: createSecrets(dataFolder, passwords),
    request: webRequest,
    changed: () => broadcast('sync:changed'),
  };
  return createDriver({
    ...host,
    clouds: createClouds(host, openOutside),
    dataFolder,
    // Looked up at each call, so that building the service waits for nothing.
    computer: async () => (await dataHome()).id,
    root: resolvedVaultRoot,
    missingRoot: missingLibrary,
    run: runsInThread(dataFolder),
    stopTransfers,
    releaseSong,
    sourceMoved: (...move) => broadcast('vault:sourceMoved', ...move),
    // Only this notice goes through `quietly`; `changed` and `sourceMoved` are sent directly.
    tellWindows: (paths) => quietly(() => broadcastChanged(paths)),
  });
}
