/*
 * Answers the windows' requests about what tools have done and how they are set up. Each handler
 * is a thin bridge: it loads the module that owns the state, passes the arguments on and returns
 * the result. The two requests that put files back first go through readyForRestore, and those
 * that change settings reply with the new state. Registering also starts a clean-up of old
 * checkpoints.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { BareInfo } from '@lumivane/core/channels';
import { getFolder } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { configs } from '../guard/index.ts';
import { outdatedIn } from '../regular-files/index.ts';
import { stopDelegated } from './delegation-requests.ts';
import { refuseWhileBusy } from './turns/index.ts';

const CHECKPOINT_DAYS = 30;

/**
 * These modules load at the first request that needs them, not at registration. Later calls get
 * the same module instance, so its state is shared with the rest of the process.
 */
const checkpoints = () => import('./checkpoints/index.ts');
const commands = () => import('../commands/index.ts');
const profiles = () => import('./profiles/index.ts');
const skills = () => import('./skills/index.ts');
const tools = () => import('./tools/index.ts');
const workBeside = () => import('./work-beside/index.ts');

const bareInfo = async (): Promise<BareInfo> => (await tools()).bareInfo();

/** Removes the checkpoints of conversations that have changed no file for a long time. */
async function pruneCheckpoints(): Promise<void> {
  const folder = join(getFolder('userData'), 'checkpoints');
  // Folders go one at a time. One that can't be removed is skipped, so it doesn't keep the others
  // from being cleaned up; it is tried again at the next registration.
  for (const name of outdatedIn(folder, CHECKPOINT_DAYS))
    await rm(join(folder, name), { recursive: true }).catch(() => {});
}

/**
 * The common gate before files are put back, and its order matters: a busy conversation or an
 * unusable folder is refused before any delegated work is stopped, so a refused restore has no
 * side effects here.
 */
async function readyForRestore(sid: string): Promise<void> {
  // Another window may have begun a turn while this one was still asking.
  refuseWhileBusy(sid);
  // A conversation without a configured root skips the folder check and goes on.
  const root = configs.get(sid)?.root;
  if (root) await (await import('./chat-folders/index.ts')).requireWorkingFolder(root);
  await stopDelegated(sid);
}

/** What the views ask about the work of tools: changed files, background commands, the sandbox, Reruvovid's profiles. */
export function registerToolRequests(): void {
  handle('agent:turnFiles', async (_, sid, turn) => (await checkpoints()).turnFiles(sid, turn));
  handle('agent:turnDiff', async (_, ...asked) => (await checkpoints()).turnDiff(...asked));
  handle('agent:otherTurns', async (_, sid, turns) => (await checkpoints()).checkpoints.otherTurns(sid, turns));
  handle('agent:editedFiles', async (_, sid, turns) => (await checkpoints()).checkpoints.edited(sid, turns));
  handle('agent:copyTurnFiles', async (_, from, to) => (await checkpoints()).copyRecords(from, to));
  handle('agent:rewindFiles', async (_, sid, turns, also) => {
    await readyForRestore(sid);
    return (await checkpoints()).checkpoints.rewind(sid, turns, also);
  });
  handle('agent:undoRewind', async (_, sid) => {
    await readyForRestore(sid);
    return (await checkpoints()).checkpoints.undoRewind(sid);
  });
  handle('agent:undoableFiles', async (_, sid) => (await checkpoints()).checkpoints.undoable(sid));
  handle('agent:differingFiles', async (_, sid, turns) => (await checkpoints()).checkpoints.differing(sid, turns));

  handle('agent:endedWork', async (_, sid) => (await workBeside()).endedWork(sid));
  handle('agent:forgetEndedWork', async (_, sid) => (await workBeside()).forgetEndedWork(sid));
  handle('agent:bgJobs', async (_, sid) => (await commands()).bgJobs.jobs(sid ?? undefined));
  // The result is dropped, so the window gets undefined and does not wait for the outcome of the
  // kill.
  handle('agent:bgKill', async (_, sid, id) => void (await commands()).bgJobs.kill(sid, id));
  handle('agent:bgOutput', async (_, sid, id, lines) => (await commands()).bgJobs.tail(sid, id, lines ?? undefined));
  // Serves both as getter and setter: without a change it just reads the settings.
  handle('agent:sandbox', async (_, change) => {
    const { sandboxSettings, setSandboxSettings } = await commands();
    if (change) setSandboxSettings(change);
    return sandboxSettings();
  });

  handle('agent:skills', async (_, root, all) => (await skills()).listSkills(root, all));
  handle('agent:enableSkill', async (_, name, enabled) => (await skills()).enableSkill(name, enabled));
  handle('agent:confirmSkill', async (_, digest) => (await skills()).confirmSkill(digest));

  handle('agent:bareConfig', bareInfo);
  // The reply is read after the change, so the window can show it without asking again. The next
  // two handlers do the same.
  handle('agent:setBareConfig', async (_, change) => {
    (await tools()).setBareConfig(change);
    return bareInfo();
  });
  handle('agent:bareProfile', async (_, change) => {
    (await profiles()).changeProfiles(change);
    return bareInfo();
  });
  handle('agent:addBarePlugin', async ({ window }) => {
    await (await profiles()).addBarePlugin(window);
    return bareInfo();
  });

  // Not awaited, so that deleting old folders does not hold up the registration.
  void pruneCheckpoints();
}
