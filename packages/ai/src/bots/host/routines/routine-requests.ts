/*
 * Answers the requests to list, create, change, remove and run routines in the current library. A
 * change goes through updateRoutines and is noted in the audit afterwards, so a failed write
 * leaves no note. Runs are begun by startRoutineRun and ended by stopChat. Times are worked out
 * anew just where a change calls for it.
 */
import type { BotRoutine, BotRoutineRun } from '@lumivane/core/bots';
import { recordOf } from '@lumivane/core/formats';
import { nextRunAt } from '../../../schedules/index.ts';
import { stopChat } from '../chats/stop-chat.ts';
import { currentLibrary, ownBotOf, type VaultState, writeAudit } from '../engine.ts';
import { HostError, idOf, type Params } from '../params.ts';
import type { Handlers } from '../requests.ts';
import { startRoutineRun } from './routine-runs.ts';
import { checkRoutine, updateRoutines } from './routines.ts';

/**
 * Reads the list as it is now. Callers that change it afterwards work on the list given to their
 * update, since the routine may have changed or gone by then.
 */
async function routineOf(library: VaultState, value: unknown): Promise<BotRoutine> {
  const id = idOf(value);
  const routine = (await library.vs.routines()).find((one) => one.id === id);
  if (!routine) throw new HostError('not-found');
  return routine;
}

/** The owner's change of a routine. Switching it on ends a pause, and counts its time anew. */
function changed(old: BotRoutine, fields: ReturnType<typeof checkRoutine>, patch: Params, now: number): BotRoutine {
  // The old model is taken out first. If the checked fields have none, spreading them over the old
  // routine would otherwise keep it.
  const { model: _, ...rest } = old;
  const next: BotRoutine = { ...rest, ...fields };
  // The patch itself must say enabled. A new name for a paused routine leaves it paused.
  const isResumed = patch.enabled === true && (!old.enabled || old.paused !== undefined);
  if (isResumed) {
    next.paused = undefined;
    next.failStreak = 0;
  }
  // Words that the owner has written over are theirs.
  if (next.prompt !== old.prompt) next.afterWeb = undefined;
  // Specs are objects, so their texts are compared. With the same spec and no resuming the planned
  // time stays, and a new name does not put off a run.
  const isSameTime = JSON.stringify(next.spec) === JSON.stringify(old.spec);
  if (!isSameTime || isResumed) next.next = nextRunAt(next.spec, now);
  return next;
}

export const routineRequests: Handlers = {
  'routines.list': (host) => currentLibrary(host).vs.routines(),

  async 'routines.create'(host, params, { device }) {
    const library = currentLibrary(host);
    // The fields may come in a draft or directly as the params.
    const fields = checkRoutine(library, params.draft === undefined ? params : recordOf(params.draft));
    const { botId } = ownBotOf(library, fields.botId).config;
    const now = host.ports.clock.now();
    const routine: BotRoutine = {
      ...fields,
      id: `rt${host.ports.newId()}`,
      created: new Date(now).toISOString(),
      next: nextRunAt(fields.spec, now),
      runs: [],
    };
    await updateRoutines(library, (list) => [...list, routine]);
    await writeAudit(library, { by: device, k: 'routine', op: 'create', botId, routineId: routine.id });
    return routine;
  },

  async 'routines.update'(host, params, { device }) {
    const library = currentLibrary(host);
    const patch = recordOf(params.patch);
    const { id, botId } = await routineOf(library, params.id);
    const list = await updateRoutines(library, (old) => {
      // It may have been removed since routineOf found it. Without this check the map would change
      // nothing and the find below would give undefined.
      if (!old.some((routine) => routine.id === id)) throw new HostError('not-found');
      const now = host.ports.clock.now();
      return old.map((routine) =>
        routine.id === id ? changed(routine, checkRoutine(library, patch, routine), patch, now) : routine,
      );
    });
    await writeAudit(library, { by: device, k: 'routine', op: 'update', botId, routineId: id });
    return list.find((routine) => routine.id === id)!;
  },

  async 'routines.remove'(host, params, { device }) {
    const library = currentLibrary(host);
    const { id, botId } = await routineOf(library, params.id);
    // Filled inside the update, so that a run which began after routineOf is stopped as well.
    let runs: BotRoutineRun[] = [];
    await updateRoutines(library, (list) => {
      runs = list.find((routine) => routine.id === id)?.runs ?? [];
      return list.filter((routine) => routine.id !== id);
    });
    // Stopped after the routine is gone: routineRunEnded then finds no routine and puts no result
    // before the owner.
    for (const { status, chatId } of runs) if (status === 'running') await stopChat(library, chatId);
    await writeAudit(library, { by: device, k: 'routine', op: 'remove', botId, routineId: id });
  },

  async 'routines.runNow'(host, params, { device }) {
    const library = currentLibrary(host);
    const routine = await routineOf(library, params.id);
    // Just a literal true makes it a test. No scheduledAt or next is passed, so the planned time
    // stays, and a failed run is not tried again by itself.
    const runId = await startRoutineRun(library, routine, { by: device, ...(params.test === true && { test: true }) });
    return { runId };
  },
};
