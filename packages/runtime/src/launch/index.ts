import { once } from 'node:events';
import { type AddressInfo, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { getFolder, releaseInstanceLock } from '../application/index.ts';
import { hasDisplay, type Instance, launch } from '../browser/index.ts';

export {
  exitNow,
  getFolder,
  isPackaged,
  setFolder,
  systemLocales,
  takeInstanceLock,
} from '../application/index.ts';
export { setSwitches } from '../browser/index.ts';

/** The browser of the windows, on its way. */
export interface Launched {
  browser: Instance;
  profile: string;
  /** Holds the port where the browser will look for its pages. */
  door: Server;
}

let launched: Promise<Launched> | undefined;

async function launchNow(language?: string): Promise<Launched> {
  const door = createServer().listen(0, '127.0.0.1');
  await once(door, 'listening');
  const { port } = door.address() as AddressInfo;
  const profile = join(getFolder('userData'), 'browser');
  const start = () => launch({ profile, port, language, offScreen: !hasDisplay(), main: true });
  const browser =
    process.platform === 'darwin' ? await (await import('../bundle/index.ts')).launchOnMac(start) : start();
  return { browser, profile, door };
}

/**
 * Launches the browser that `startRuntime` takes over. It needs half a second by itself, and this folder few modules: so
 * whoever calls it first of all can load everything else meanwhile. Data folder and switches are settled before. Pages
 * see `language` as the user's, such as `zh-CN`; the browser itself often knows no other than English.
 */
export function launchBrowser(language?: string): Promise<Launched> {
  launched ??= launchNow(language);
  return launched;
}

/** Takes the launch back and lets the data folder go, so that other modules can do both anew in this process. */
export async function abandonLaunch(): Promise<void> {
  const { browser, door } = (await launched?.catch(() => null)) ?? {};
  door?.close();
  await browser?.kill();
  releaseInstanceLock();
}
