import { once } from 'node:events';
import { type AddressInfo, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { getFolder, releaseInstanceLock } from '../application/index.ts';
import {
  browserProfile,
  type Fields,
  findBrowser,
  hasDisplay,
  type Instance,
  isInstalled,
  keepInstalled,
  launch,
  passOver,
  startFrom,
} from '../browser/index.ts';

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
let wanted: { port: number; language?: string };

function launchFrom(profile: string): Instance {
  keepInstalled(profile);
  return launch({
    ...wanted,
    profile,
    offScreen: !hasDisplay(),
    main: true,
    hasOwnWindows: isInstalled(profile, 'kept'),
  });
}

const ownProfile = () => browserProfile(join(getFolder('userData'), 'browser'));

async function launchNow(language?: string): Promise<Launched> {
  const door = createServer().listen(0, '127.0.0.1');
  await once(door, 'listening');
  wanted = { port: (door.address() as AddressInfo).port, language };
  const profile = ownProfile();
  const start = () => launchFrom(profile);
  const browser =
    process.platform === 'darwin' ? await (await import('../bundle/index.ts')).launchOnMac(start) : start();
  return { browser, profile, door };
}

const MOST_HANDOVERS = 20;

/**
 * Waits until the browser tells its version; without one, it has ended. One that finds another still ending on its profile,
 * such as after a crash, hands over to that and goes: then it is launched again.
 */
export async function answering(launch: Launched): Promise<{ tried: Launched; version?: Fields }> {
  let tried = launch;
  for (let handovers = 0; ; handovers++) {
    const version = await tried.browser.send('Browser.getVersion').catch(() => undefined);
    if (version || handovers === MOST_HANDOVERS || (await tried.browser.ended).code !== 0) return { tried, version };
    await sleep(250);
    tried = { ...tried, browser: launchFrom(tried.profile) };
    launched = Promise.resolve(tried);
  }
}

/** Puts the next installed browser in the place of one that is no good; undefined when there is no other. */
export function launchNext({ door }: Launched): Launched | undefined {
  startFrom(undefined);
  if (!passOver(findBrowser())) return undefined;
  const profile = ownProfile();
  const next = { browser: launchFrom(profile), profile, door };
  launched = Promise.resolve(next);
  return next;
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
