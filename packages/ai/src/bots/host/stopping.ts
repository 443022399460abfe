/*
 * Stops all bots at once, sets them going again, and takes runs out of play that were at work in
 * too many crashes. A stop changes the host status in memory first, then stores it, pauses the
 * routines and tells the clients; a resume goes the same way back and leaves the picking up of
 * work to goOn. For crashes, countCrashes raises the count in the stored run files and returns
 * those that reached the limit, and quarantineRun takes such a file, pauses the routine behind it
 * and drops the run.
 */
import { BOT_MAX, type BotId, type BotRoutine, type BotRoutineRun } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { nextRunAt } from '../../schedules/index.ts';
import type { RunFile } from '../ports/index.ts';
import { emitLine } from './chats/chat-log.ts';
import { type Engine, isWorking, type VaultState, writeAudit } from './engine.ts';
import { armExpiry } from './expiry.ts';
import { dropRun, followRun } from './followed-runs.ts';
import { noticeOwner } from './notices.ts';
import { pauseText, skipRun } from './routines/routine-runs.ts';
import { updateRoutines } from './routines/routines.ts';
import { botChanged, summaryChanged } from './status.ts';

const RETRY = 10_000;

/** Where the disk refuses it, it is tried again, or the next start would let the bots work that were stopped. */
async function storeStopped(host: Engine, stopped: boolean, isAgain = false): Promise<void> {
  const { store, clock, log, notify } = host.ports;
  // A failed write is caught here and not passed on, so stopAll and resumeAll carry on with the
  // rest of their steps.
  try {
    await store.stopped.set(stopped);
  } catch (error) {
    log('bot-stopped', String(error).slice(0, 300));
    // The owner is told once, and only about a stop that was not stored; later attempts that fail
    // are just logged.
    if (stopped && !isAgain)
      notify.show({
        kind: 'problem',
        title: tx('Bot 都停下了，但没能记到磁盘上'),
        body: tx('现在退出的话，下次打开它们会接着干。看看磁盘是不是满了'),
      });
    clock.after(RETRY, () => {
      // Tried again only while the host still stands as it did: if somebody resumes within the ten
      // seconds, the old stop must not be written over the resume.
      if ((host.status === 'stopped-all') === stopped) void storeStopped(host, stopped, true);
    });
  }
}

/** Nothing works until somebody resumes it, restarts included. */
export async function stopAll(host: Engine, by: string): Promise<void> {
  if (host.status === 'stopped-all') return;
  // Set before the first await, so a second call during the write returns at once.
  host.status = 'stopped-all';
  host.safe = undefined;
  const library = host.current;
  library?.rt.stopAll();
  // Each timer is cancelled before the map is cleared, as clearing alone would leave it to fire.
  // goOn arms the expiry of paused runs again.
  for (const cancel of library?.timers.values() ?? []) cancel();
  library?.timers.clear();
  if (library) host.options.stopZarize?.(library.v);
  await storeStopped(host, true);
  if (library) {
    const at = host.ports.clock.now();
    // Only routines that could run get this pause. One paused for another reason keeps it, and
    // resuming, which lifts only stop-all, leaves it alone.
    await updateRoutines(library, (list) =>
      list.map((routine) =>
        routine.enabled && !routine.paused ? { ...routine, paused: { why: 'stop-all', at } } : routine,
      ),
    ).catch((error) => host.ports.log('bot-stop-routines', String(error).slice(0, 300)));
    await writeAudit(library, { by, k: 'stop-all' });
    for (const entry of library.bots.values()) botChanged(library, entry);
  }
  host.clients.push({ t: 'host', state: 'stopped-all' }, { kind: 'state' });
  summaryChanged(host);
}

/** Goes on after a stop, and is the only way out of safe mode. */
export async function resumeAll(host: Engine, by: string): Promise<void> {
  if (host.status === 'ok') return;
  // Read before host.safe is cleared. Undefined stands for an ordinary stop and decides below
  // which audit entry is written.
  const crashes = host.status === 'safe-mode' ? (host.safe?.crashes ?? 0) : undefined;
  host.status = 'ok';
  host.safe = undefined;
  await storeStopped(host, false);
  host.clients.push({ t: 'host', state: 'ok' }, { kind: 'state' });
  const library = host.current;
  if (library) {
    library.rt.go();
    await goOn(library);
    await writeAudit(
      library,
      crashes === undefined ? { by, k: 'resume-all' } : { by, k: 'safe-mode', op: 'off', crashes },
    );
    for (const entry of library.bots.values()) botChanged(library, entry);
  }
  summaryChanged(host);
}

/** Everything that waits for the host to work. */
export async function goOn(library: VaultState): Promise<void> {
  await resumeWork(library);
  // Comes after resumeWork, so that runs it has set going again are not given an expiry for their
  // old pause.
  for (const [runId, { status }] of library.runs) if (status === 'paused') await armExpiry(library, runId);
  for (const chatId of library.chats.keys()) library.wake(chatId);
}

/** Picks up what was stopped from outside, for all bots or for one. */
export async function resumeWork(library: VaultState, bot?: BotId): Promise<void> {
  const { host, rt, bots } = library;
  if (!isWorking(library)) return;
  // Without a bot every id matches; with one, only its own.
  const isMeant = (botId: BotId) => botId === (bot ?? botId);
  // A run that was told to stop may still be on its way there.
  const stopping = [...library.dones].filter(([id]) => isMeant(library.runs.get(id)?.botId ?? ''));

  const change = (routines: (list: BotRoutine[]) => BotRoutine[]) =>
    updateRoutines(library, routines).catch((error) =>
      host.ports.log('bot-resume-routines', String(error).slice(0, 300)),
    );
  const now = host.ports.clock.now();
  let stopped: BotRoutine[] = [];
  await change((list) => {
    // Keeps the routines as they were before the change. Their old next time is needed below,
    // after the stored list has already been given a new one.
    stopped = list.filter(({ botId, paused }) => isMeant(botId) && paused?.why === 'stop-all');
    return list.map((routine) =>
      stopped.includes(routine) ? { ...routine, paused: undefined, next: nextRunAt(routine.spec, now) } : routine,
    );
  });
  for (const routine of stopped) {
    // A one-time routine due at ten, stopped at nine and resumed at eleven has missed its only
    // time, and skipRun is told of it. A repeating one simply continues from its next time after
    // now.
    const isMissed = routine.spec.kind === 'once' && routine.next > 0 && routine.next <= now;
    if (isMissed && bots.get(routine.botId)?.mine)
      await skipRun(library, routine, { scheduledAt: routine.next, next: 0 }).catch((error) =>
        host.ports.log('bot-resume-routines', String(error).slice(0, 300)),
      );
  }

  // Runs that were still stopping must end first, or the question for resumable runs would come
  // too early to find them.
  await Promise.all(stopping.map(([, done]) => done));
  const picked = await rt.resumable(bot);
  for (const { id, botId, chatId } of picked) {
    // Asked anew for each run, because the host may be stopped again while an earlier one is being
    // resumed.
    if (!bots.get(botId)?.mine || !isWorking(library)) continue;
    try {
      const going = await rt.resume(id);
      if (going) followRun(library, chatId, going);
    } catch (error) {
      host.ports.log('bot-resume-all', id, String(error).slice(0, 300));
    }
  }
  const left = await rt.open({ status: ['interrupted'], ...(bot !== undefined && { botId: bot }) });
  for (const { run, reason } of left) {
    // A run whose resume failed above counts as picked too, so it stays open instead of being
    // dropped.
    const isPicked = picked.some(({ id }) => id === run.id);
    // The owner sees a group's turns as well as their own, and can let them go on.
    const isOwners = run.origin === 'owner' || library.chats.get(run.chatId)?.chat.kind === 'group';
    if (isOwners || run.pause || isPicked || !bots.get(run.botId)?.mine) continue;
    await dropRun(library, run.id, reason);
  }
  const isPaused = (chatId: string) =>
    [...library.runs.values()].some((run) => run.chatId === chatId && run.status === 'paused');
  // Noted as running, though its chat has neither a live run nor a paused one. Without the change
  // below the routine would show it as running for good.
  const isLost = ({ status, chatId }: BotRoutineRun) =>
    status === 'running' && !library.liveRun.has(chatId) && !isPaused(chatId);
  await change((list) =>
    list.map((routine) =>
      isMeant(routine.botId) && bots.get(routine.botId)?.mine && routine.runs.some(isLost)
        ? { ...routine, runs: routine.runs.map((run) => (isLost(run) ? { ...run, status: 'interrupted' } : run)) }
        : routine,
    ),
  );
}

/** Notes that these runs were at work when the application crashed; answers those that have done so too often. */
export async function countCrashes({ vs, host }: VaultState): Promise<RunFile[]> {
  const quarantined: RunFile[] = [];
  for (const { run: stored } of await vs.runs.open({ status: ['running'] })) {
    // The open list gives only the run; the whole file is read again to be written back, and one
    // that is gone by now is passed over.
    const file = await vs.runs.get(stored.id);
    if (!file) continue;
    const crashes = (file.run.crashes ?? 0) + 1;
    const run = { ...file.run, crashes };
    const next = { ...file, run };
    if (crashes >= BOT_MAX.quarantineCrashes) {
      // This changes the run that next already holds, so the file written below carries the new
      // status, fence and time.
      Object.assign(run, { status: 'interrupted', fence: run.fence + 1, quarantined: host.ports.clock.now() });
      quarantined.push(next);
    }
    // A failed write is only logged, and the run is still returned for quarantine, since it was
    // added to the list before.
    await vs.runs.put(next).catch((error) => host.ports.log('bot-crash-count', run.id, String(error).slice(0, 300)));
  }
  return quarantined;
}

/** Ends a run that brings the application down, and the routine that would start it again. */
export async function quarantineRun(library: VaultState, { run }: RunFile): Promise<void> {
  const { id: runId, botId, chatId, crashes = BOT_MAX.quarantineCrashes } = run;
  const { clock } = library.host.ports;
  const routineId = library.chats.get(chatId)?.chat.routineId;
  let disabled = '';
  if (routineId)
    await updateRoutines(library, (list) =>
      list.map((routine) => {
        // A pause by stop-all or absent is replaced by crash. If it stayed, the next resume would
        // lift it and start the crashing work again.
        const isOpen = !routine.paused || ['stop-all', 'absent'].includes(routine.paused.why);
        if (routine.id !== routineId || !routine.enabled || !isOpen) return routine;
        // Set from inside the change, so that afterwards it tells whether a routine was paused and
        // names it for the notice.
        disabled = routine.name;
        return { ...routine, paused: { why: 'crash', at: clock.now() } };
      }),
    );
  if (disabled) await writeAudit(library, { by: 'host', k: 'routine', op: 'disable', botId, routineId, why: 'crash' });
  await emitLine(library, botId, chatId, { t: 'line', text: tx('这一轮两次让 lumivane 崩溃，已停止'), runId });
  const facts = { botId, chatId, runId, crashes, ...(routineId && { routineId }) };
  await writeAudit(library, { by: 'host', k: 'quarantine', ...facts });
  await dropRun(library, runId, 'crash');
  const entry = library.bots.get(botId);
  // The notice is about the paused routine. Where none was paused, the line in the chat is what
  // tells of the end.
  if (!disabled || !entry?.mine) return;
  const primary = entry.config?.primaryChat;
  noticeOwner(library, {
    kind: 'problem',
    botId,
    title: entry.bot.name,
    body: pauseText(disabled, 'crash'),
    ...(primary && { chatId: primary }),
  });
}
