import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { getFolder, startCommand } from '../application/index.ts';
import { evaluate, findBrowser, type Instance, launch, startFrom } from '../browser/index.ts';
import { run } from '../shell/index.ts';
import { type BundlePorts, giveUpBundle, ownBundle } from './clone.ts';

/** Milliseconds. The system looks through a new program before its first start. */
const PATIENCE = 60_000;
/** Milliseconds after which a start has its windows. */
const LATER = 30_000;

const inTime = (answer: Promise<boolean>): Promise<boolean> =>
  Promise.race([answer.catch(() => false), sleep(PATIENCE, false, { ref: false })]);

async function drawsPage(browser: Instance): Promise<boolean> {
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank' });
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  return (await evaluate(browser, sessionId, '6 * 7')) === 42;
}

/** Whether this program shows pages: with a profile of its own, off-screen. */
async function canRun(program: string): Promise<boolean> {
  const profile = await mkdtemp(join(tmpdir(), 'lumivane-browser-'));
  const browser = launch({ profile, port: 1, offScreen: true, main: false }, program);
  try {
    return await inTime(drawsPage(browser));
  } finally {
    await browser.kill();
    await rm(profile, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
  }
}

/**
 * Starts the browser of the windows from a bundle of our own, and all later ones as well. Where that fails the installed one
 * serves as it is.
 */
export async function launchOnMac(
  start: () => Instance,
  // Whoever names a program means that one.
  installed = process.env.KQ_CHROMIUM ? '' : findBrowser('darwin'),
  runs: BundlePorts['run'] = run,
  later = LATER,
): Promise<Instance> {
  const folder = join(getFolder('userData'), 'browser-app');
  // An instance apart stays so when its icon is clicked.
  const { KQ_USER_DATA } = process.env;
  const apart = KQ_USER_DATA ? ['/usr/bin/env', `KQ_USER_DATA=${KQ_USER_DATA}`] : [];
  const ports = { run: runs, works: canRun, command: [...apart, ...startCommand()] };
  const own = await ownBundle(installed, folder, ports).catch((error) => {
    console.error('The browser has no bundle of its own:', error.message);
    return { program: null, renew: undefined };
  });
  if (!own.program) return start();
  startFrom(own.program);
  const browser = start();
  const { renew } = own;
  if (renew) setTimeout(() => renew().catch((error) => console.error(error.message)), later).unref();
  if (await inTime(browser.send('Browser.getVersion').then(() => true))) return browser;
  await browser.kill();
  startFrom(undefined);
  await giveUpBundle(folder).catch(() => {});
  return start();
}
