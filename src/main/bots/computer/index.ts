/*
 * Joins the command, file, download, screen, phone and desktop functions of the neighbouring
 * modules into the one object through which bots use the machine. What the machine can do is
 * worked out afresh at each info call, so a change in what the sandbox or desktop check reports
 * shows in the next answer. The re-exports pass on job and folder functions, so importers need not
 * know the inner modules.
 */
import { hostname } from 'node:os';
import type { Computer, ComputerInfo } from '@lumivane/ai/bots/ports';
import { sandboxSupported } from '../../commands/index.ts';
import { botWorkScreen, desktopReady, previewDesktop, returnLease, tidyDesktop } from '../../desktop/index.ts';
import { phones } from '../../phone-control/index.ts';
import { createBotScreens, MOST_AWAKE } from '../screens/index.ts';
import { exec, jobs } from './commands.ts';
import { desktop } from './desktop.ts';
import { download } from './download.ts';
import { botFiles } from './files.ts';
import { rootsOf } from './folders.ts';
import { storm } from './storm.ts';

export { botJobs, onBotJobs, tellCutJobs } from './commands.ts';
export { clearHomes } from './environment.ts';
export { bindBot, defaultWorkspace, extraReadOk, inBotRoots, outside, unbindBot, workspaceOk } from './folders.ts';

/**
 * A platform that is missing here, such as freebsd, is reported as linux by the fallback in info.
 */
const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'windows' };

async function info(): Promise<ComputerInfo> {
  const sandbox = sandboxSupported();
  return {
    name: hostname().replace(/\.local$/, ''),
    os: SYSTEMS[process.platform] ?? 'linux',
    arch: process.arch,
    caps: {
      confineWrites: sandbox,
      blockNetwork: sandbox,
      screens: MOST_AWAKE,
      desktopControl: desktopReady(),
      workScreen: desktopReady() && botWorkScreen(),
    },
  };
}

/** This computer, as its bots work on it. What they may do has been decided before they ask. */
export const localComputer: Computer = {
  ...{ info, exec, jobs, download, storm, desktop, tidyDesktop, previewDesktop },
  // Without a connected phone the falsy value is passed on as it is, so remoteNative is asked only
  // about a phone that exists.
  phone() {
    const phone = phones.connectedPhone();
    return phone && { name: phone.name, device: phone.device, native: phones.remoteNative(phone.id) };
  },
  fs: botFiles,
  returnMouse: returnLease,
  screens: createBotScreens({ ownFolder: (bot) => rootsOf(bot).own }),
};
