import { BOT_MS, type BotRoutine, type BotRoutineRun, LOCAL_DEVICE, type RunId } from '@lumivane/core/bots';
import { mt, tx } from '@lumivane/core/i18n';
import { plainText } from '@lumivane/core/text';
import { type Message, textOf } from '../../../messages/index.ts';
import { isPassing } from '../../../model-errors/index.ts';
import { isSameDay, nextAfterLast, nextInZone, nextRunAt } from '../../../schedules/index.ts';
import { isFinalRun } from '../../lines/index.ts';
import {
  routineDue,
  routineOutcome,
  routinePrompt,
  routineReportOf,
  routineStatus,
  skipText,
} from '../../routines/index.ts';
import { failureText, isCut, isMute, type RunEnd, sinceTold } from '../../runs/index.ts';
import { oneLine } from '../../texts/index.ts';
import { emitLine } from '../chats/chat-log.ts';
import { mainChat } from '../chats/chats.ts';
import { waitingRecipients } from '../chats/drafts.ts';
import { newChat } from '../chats/live-chats.ts';
import { routineWords } from '../chats/owner-words.ts';
import { failureIn, hasExpired, linesOfRun, missingIn } from '../chats/run-lines.ts';
import { unlockConfigs } from '../config.ts';
import { isWorking, type LiveChat, ownBotOf, saveChat, type VaultState } from '../engine.ts';
import { followRun } from '../followed-runs.ts';
import { noticeOwner } from '../notices.ts';
import { summaryChanged } from '../status.ts';
import { updateRoutines } from './routines.ts';

const KEPT_RUNS = 20;
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
/** After so long a run is tried again whose model couldn't be reached. */
const RETRIES = [5 * MINUTE, 15 * MINUTE, HOUR, 3 * HOUR];

export interface RoutineStart {
  /** Who asked for it. */
  by: string;
  /** How late it is, for the bot. */
  tell?: string;
  scheduledAt?: number;
  /** The routine's next time, stored together with this run. */
  next?: number;
  test?: true;
}

const changeOne = (library: VaultState, id: string, change: (routine: BotRoutine) => BotRoutine) =>
  updateRoutines(library, (list) => list.map((routine) => (routine.id === id ? change(routine) : routine)));

const changeRun = (library: VaultState, id: string, chatId: string, change: (run: BotRoutineRun) => BotRoutineRun) =>
  changeOne(library, id, (routine) => ({
    ...routine,
    runs: routine.runs.map((run) => (run.chatId === chatId ? change(run) : run)),
  }));

const emptyRun = ({ host }: VaultState, chatId: string): BotRoutineRun => ({
  at: host.ports.clock.now(),
  hostId: host.ports.host.id,
  chatId,
  status: 'running',
  usd: 0,
  tokens: 0,
});

const withRun = (runs: BotRoutineRun[], run: BotRoutineRun) => [...runs, run].slice(-KEPT_RUNS);

/** What could not begin has no run of its own: its chat stands for it. */
const notBegun = ({ chat: { id, botId } }: LiveChat, text: string): RunEnd => ({
  runId: id,
  botId,
  chatId: id,
  status: 'failed',
  reason: 'start-error',
  text,
});

/** Else it would write the same message again each time. */
function draftsNote(recipients: readonly string[]): string {
  const names = recipients.join(', ');
  return names
    ? mt(
        `（你以前给 ${names} 写的草稿还在等主人发。同一件事别再写一份。）`,
        `(Earlier drafts of yours to ${names} still wait for your owner to send. Do not write about the same thing again.)`,
      )
    : '';
}

/** Runs a routine in a chat of its own. */
export async function startRoutineRun(
  library: VaultState,
  routine: BotRoutine,
  { by, tell, scheduledAt, next, test }: RoutineStart,
): Promise<RunId> {
  const { host, rt } = library;
  const { bot, config } = ownBotOf(library, routine.botId);
  const chatId = `ch${host.ports.newId()}`;
  const entry: BotRoutineRun = {
    ...emptyRun(library, chatId),
    ...(scheduledAt !== undefined && { scheduledAt }),
    ...(test && { test }),
  };
  // From here on nobody takes the entry for one that was left over.
  library.liveRun.set(chatId, '');
  try {
    await changeOne(library, routine.id, (stored) => ({
      ...stored,
      ...(next !== undefined && { next }),
      runs: withRun(stored.runs, entry),
    }));
  } catch (error) {
    library.liveRun.delete(chatId);
    summaryChanged(host);
    throw error;
  }
  const { id: routineId, name: title, allow, model } = routine;
  const live = newChat(library, bot.id, { id: chatId, kind: 'routine-run', title, routineId });
  const waiting = waitingRecipients(library, bot.id);
  try {
    await saveChat(library, live);
    const run = await rt.start({
      bot,
      config,
      chatId,
      trigger: 'routine',
      text: routinePrompt(title, routine.prompt, [tell, draftsNote(waiting.names)].filter(Boolean).join('\n\n')),
      from: by,
      auto: 'routine',
      source: routineId,
      ...((routine.afterWeb || waiting.afterWeb) && {
        taint: [{ kind: 'web', ref: title, at: host.ports.clock.now() }],
      }),
      ownerSaid: routineWords(routine),
      routine: { allow, ...(model && { model }) },
    });
    followRun(library, chatId, run);
    // Its owner may have deleted it just now.
    if (!(await library.vs.routines()).some(({ id }) => id === routineId)) await rt.cancel(run.runId);
    return run.runId;
  } catch (error) {
    const message = failureText(error).slice(0, 300);
    await changeRun(library, routine.id, chatId, (run) => ({ ...run, error: message }))
      .then(() => routineRunEnded(library, live, notBegun(live, message)))
      .catch((failure) => host.ports.log('bot-routine-end', routine.id, String(failure).slice(0, 300)));
    library.liveRun.delete(chatId);
    summaryChanged(host);
    throw error;
  }
}

export function pauseText(name: string, why: string): string {
  if (why === 'crash') return tx('例行任务「{name}」两次让 lumivane 崩溃，已停用', { name });
  return why === 'cost-spike'
    ? tx('例行任务「{name}」这次花得比平时多很多，先停下了', { name })
    : tx('例行任务「{name}」连续几次没跑成，先停下了', { name });
}

/** What became of a run that did not finish, where that was not its owner's wish. */
function breakText(name: string, status: BotRoutineRun['status'], { reason }: RunEnd): string {
  if (status === 'error') return tx('例行任务「{name}」这次没跑成', { name });
  if (status === 'expired') return tx('等你太久，过期了');
  return status === 'interrupted' && reason === 'crash' ? tx('这一轮被打断了') : '';
}

const lastWords = (messages: Message[]): string =>
  textOf(messages.findLast((message) => message.role === 'assistant' && textOf(message).trim()) ?? {});

/** Whether the model couldn't be reached, or not for now. */
const isUnreached = (last: Message | undefined): boolean =>
  last?.role === 'assistant' &&
  last.stopReason === 'error' &&
  (last.lumivane?.retry !== undefined || isPassing(last.errorMessage));

/** The run before that was not to be tried again. */
const lastSettled = ({ runs }: BotRoutine, chatId: string): BotRoutineRun | undefined =>
  runs.findLast((run) => run.chatId !== chatId && run.again === undefined && run.status !== 'skipped');

/** When a failed run is tried again. Never one that has acted, nor shortly before its routine's next time. */
async function retryTime(
  library: VaultState,
  { botId, enabled, paused, runs, next }: BotRoutine,
  { chatId, scheduledAt }: BotRoutineRun,
  messages: Message[],
): Promise<number | undefined> {
  const tries = runs.length - 2 - runs.findLastIndex((run) => run.chatId !== chatId && run.again === undefined);
  const delay = RETRIES[tries];
  const isDue = enabled && !paused && scheduledAt !== undefined && runs.at(-1)?.chatId === chatId;
  if (!isDue || delay === undefined) return undefined;
  const again = library.host.ports.clock.now() + delay;
  if ((next > 0 && next <= again) || !(isUnreached(messages.at(-1)) || isMute(messages))) return undefined;
  const own = (await library.rt.list({ botId })).filter(({ run }) => run.chatId === chatId);
  return own.some(({ run }) => run.recorded) ? undefined : again;
}

/** Others may have chosen the words. */
const asWritten = (deed: string): string => `- \`${deed.replaceAll('`', "'")}\``;

/** In place of a result that the bot has kept to itself. */
function untoldText(acted: readonly string[], missing: string): string {
  const done = acted.length > 0 && [tx('它没有说结果，但做了这些：'), ...acted.map(asWritten)].join('\n');
  return [done, missing].filter(Boolean).join('\n\n') || tx('跑完了，但没有说结果');
}

/** Settles a routine's run: its entry, what it cost, and the result for the owner. */
export async function routineRunEnded(library: VaultState, live: LiveChat, end: RunEnd): Promise<void> {
  const { vs, host } = library;
  const { id: chatId, routineId = '', botId } = live.chat;
  const routine = (await vs.routines()).find(({ id }) => id === routineId);
  const entry = routine?.runs.find((run) => run.chatId === chatId);
  if (!routine || !entry || entry.runId === end.runId) return;

  const { usage, acted = [] } = (await library.rt.get(end.runId))?.run ?? {};
  const messages = (await vs.chats.transcript(botId, chatId)) ?? [];
  // An earlier run of the chat may have handed something in, as before another bot was done.
  const own = sinceTold(messages);
  const report = routineReportOf(own);
  const lines = await linesOfRun(library, end).catch((error) => {
    if (end.status === 'done') throw error;
    return [];
  });
  const isUnfinished = end.status === 'done' && !report && isCut(messages);
  const settledAs = isUnfinished ? 'error' : routineStatus(end.status, report);
  // Whoever has led it to do something may have led it to say nothing of that, too.
  const missing = missingIn(lines);
  const isBlind = missing !== '' && missing !== lastSettled(routine, chatId)?.missing;
  const isHidden = settledAs === 'quiet' && (acted.length > 0 || isBlind);
  const shownAs = isHidden ? 'ok' : settledAs;
  const ended = end.status === 'done' && hasExpired(lines) ? 'expired' : shownAs;
  // As a history tells it, whoever stopped the run.
  const status = ended === 'cancelled' ? 'interrupted' : (ended as BotRoutineRun['status']);
  const usd = (usage?.subscription ? 0 : (usage?.cost ?? 0)) + entry.usd;
  const tokens = (usage ? usage.input + usage.output : 0) + entry.tokens;
  const now = host.ports.clock.now();
  const unreached = status === 'error' && isUnreached(messages.at(-1));
  // Half a night without a line is no fault of the routine's, which must be there again in the morning.
  const outcome = routineOutcome(routine, { status: unreached ? '' : status, chatId, usd }, now, host.limits);
  const settled = { status, usd, tokens, runId: end.runId };
  const mayRetry = status === 'error' && outcome.paused?.why !== 'cost-spike';
  const again = mayRetry ? await retryTime(library, routine, entry, messages) : undefined;
  if (again !== undefined) {
    // Its owner hears of it only when the last try has failed as well.
    await changeOne(library, routineId, (stored) => ({
      ...stored,
      next: again,
      runs: stored.runs.map((run) => (run.chatId === chatId ? { ...run, ...settled, again } : run)),
    }));
    return;
  }
  const { failStreak, paused } = outcome;
  const isFirst = unreached && !paused && !lastSettled(routine, chatId)?.unreached;
  const notices = isFirst ? [{ kind: 'first-failure' } as const] : outcome.notices;

  const bot = library.bots.get(botId);
  // It may have been switched off for this very run already.
  const stopped = paused ?? (end.reason === 'crash' && routine.paused?.why === 'crash' ? routine.paused : undefined);
  const broken = stopped ? pauseText(routine.name, stopped.why) : breakText(routine.name, status, end);
  const error = status === 'error' ? failureIn(lines, end, bot?.bot.name ?? '') : '';
  const said = report?.tool === 'routine_report' ? report.summary : (end.text ?? lastWords(own)).trim();
  const told = isHidden ? '' : said;
  const isUntold = !told && status === 'ok';
  const summary = [broken, isUntold ? untoldText(acted, missing) : told].filter(Boolean).join('\n\n');
  const isNews = status === 'ok' || (broken !== '' && !unreached) || notices.length > 0;
  const primary = bot && isNews ? await mainChat(library, bot) : '';
  if (summary && primary) {
    // The same card again after a crash takes the place of the first.
    const run = {
      runChat: chatId,
      began: entry.at,
      usd,
      ...(error && { error }),
      // Its own words may leave out what somebody else's have led it to.
      ...(!isUntold && acted.length > 0 && { acted }),
      ...(stopped && { stopped: stopped.at }),
    };
    const card = { kind: 'routine', id: `c${end.runId}`, routineId, summary, status, ...run } as const;
    await emitLine(library, botId, primary, { t: 'card', card }, true);
  }
  await changeOne(library, routineId, (stored) => ({
    ...stored,
    failStreak,
    ...(paused && { paused }),
    runs: stored.runs.map((run) =>
      run.chatId === chatId
        ? { ...run, ...settled, ...(unreached && { unreached }), ...(missing && { missing }) }
        : run,
    ),
  }));

  if (status === 'quiet') {
    live.chat.quiet = true;
    await saveChat(library, live);
  }
  const about = { botId, chatId: primary || chatId, title: bot?.bot.name ?? '' };
  const { name } = routine;
  for (const notice of notices) {
    const body = notice.kind === 'paused' ? pauseText(name, notice.why) : tx('例行任务「{name}」这次没跑成', { name });
    noticeOwner(library, { kind: 'problem', ...about, body });
  }
  if (status === 'ok' || status === 'expired')
    noticeOwner(library, { kind: 'result', ...about, body: oneLine(plainText(summary)).slice(0, 200) || name });
}

const isBusy = ({ liveRun, runs }: VaultState, chatId: string): boolean =>
  liveRun.has(chatId) || [...runs.values()].some((run) => run.chatId === chatId);

/** Ends what has ended and starts what never began, where a crash or a full disk came between. */
export async function settleRoutineRuns(library: VaultState): Promise<void> {
  const { vs, host, bots, chats } = library;
  const now = host.ports.clock.now();
  for (const routine of await vs.routines()) {
    const { id, botId } = routine;
    const open = routine.runs.filter(
      ({ status, hostId, chatId }) => status === 'running' && hostId === host.ports.host.id && !isBusy(library, chatId),
    );
    if (open.length === 0 || !bots.get(botId)?.mine) continue;
    const runs = await library.rt.list({ botId });
    const settle = async ({ chatId, scheduledAt, error }: BotRoutineRun) => {
      const last = runs.filter(({ run }) => run.chatId === chatId).sort((a, b) => b.run.startedAt - a.run.startedAt)[0];
      const live = chats.get(chatId);
      if (last && live) {
        const { run, reason } = last;
        if (isFinalRun(run.status))
          await routineRunEnded(library, live, { runId: run.id, botId, chatId, status: run.status, reason });
        return;
      }
      if (error !== undefined && live) return routineRunEnded(library, live, notBegun(live, error));
      await changeRun(library, id, chatId, (run) => ({ ...run, status: 'interrupted' }));
      const isInTime = scheduledAt !== undefined && now - scheduledAt <= BOT_MS.maxLate;
      if (isInTime && routine.enabled && routine.paused?.why !== 'crash')
        await startRoutineRun(library, routine, { by: LOCAL_DEVICE, scheduledAt });
    };
    // What goes wrong with one must not keep the others from their time.
    for (const run of open)
      await settle(run).catch((error) => host.ports.log('bot-routine', id, String(error).slice(0, 300)));
  }
}

/**
 * Whether its owner has seen meanwhile to what would now be tried again: by a run of their own, or in the conversation of
 * one that failed. Else what was done there would be done twice.
 */
async function isSeenTo({ rt }: VaultState, { botId, next, runs }: BotRoutine): Promise<boolean> {
  if (!runs.some(({ again }) => again === next)) return false;
  const settled = runs.findLastIndex(({ again, scheduledAt }) => again === undefined && scheduledAt !== undefined);
  const tries = runs.slice(runs.findIndex(({ again }, at) => at > settled && again !== undefined));
  if (tries.some(({ again, status }) => again === undefined && status !== 'error')) return true;
  const chats = new Set(tries.map(({ chatId }) => chatId));
  const own = (await rt.list({ botId })).filter(({ run }) => chats.has(run.chatId));
  return own.some(({ run }) => run.recorded || !isFinalRun(run.status));
}

/** A time that a clock, set back since, or a journey has moved. What has run already doesn't run again. */
function soonestNext({ spec, next: planned, runs, created }: BotRoutine, now: number): number {
  const past = runs.filter(({ at, scheduledAt }) => scheduledAt !== undefined && at <= now).map(({ at }) => at);
  const last = Math.max(Date.parse(created), ...past);
  const isRetry = runs.some(({ again }) => again === planned);
  const next = isRetry ? planned : nextAfterLast(spec, nextInZone(spec, planned, now, Math.max(0, ...past)), last, now);
  const isDone = (time: number) =>
    runs.some(({ scheduledAt = 0 }) => scheduledAt === time || (spec.kind === 'daily' && isSameDay(scheduledAt, time)));
  let soonest = nextRunAt(spec, now);
  while (soonest > 0 && soonest < next && isDone(soonest)) soonest = nextRunAt(spec, soonest);
  return soonest > 0 ? Math.min(next, soonest) : next;
}

/** How often in a row others may take a routine's place before its owner hears of it. */
const LEFT_OUT = 4;

/** Whether the others have left no room for it just as often now. */
function isLeftOut(runs: readonly BotRoutineRun[], why: BotRoutineRun['why']): boolean {
  const since = runs.length - 1 - runs.findLastIndex((run) => run.why !== 'hourly');
  return why === 'hourly' && since === LEFT_OUT - 1;
}

/** Notes a time that passes without its run, and tells the owner, unless the next one is near. */
export async function skipRun(
  library: VaultState,
  { id, botId, name, spec, runs }: BotRoutine,
  { why, scheduledAt, next }: Pick<BotRoutineRun, 'why'> & { scheduledAt: number; next: number },
): Promise<void> {
  const bot = library.bots.get(botId);
  if (bot && (why === 'late' || spec.kind !== 'every' || isLeftOut(runs, why))) {
    const told = tx('例行任务「{name}」这次没有跑', { name });
    const summary = [told, why && skipText(why)].filter(Boolean).join('\n\n');
    const chatId = await mainChat(library, bot);
    const about = { routineId: id, summary, status: 'skipped', began: scheduledAt };
    // The same card again after a crash takes the place of the first.
    const card = { kind: 'routine', id: `c${id}-${scheduledAt}`, ...about } as const;
    await emitLine(library, botId, chatId, { t: 'card', card }, true);
    if (next === 0) noticeOwner(library, { kind: 'problem', botId, chatId, title: bot.bot.name, body: told });
  }
  const skipped = { ...emptyRun(library, ''), status: 'skipped', ...(why && { why }), scheduledAt } as const;
  await changeOne(library, id, (stored) => ({ ...stored, next, runs: withRun(stored.runs, skipped) }));
}

/** Looks for routines that are due. */
export async function runDueRoutines(library: VaultState): Promise<void> {
  const { host, bots, vs } = library;
  if (!isWorking(library)) return;
  // While the keychain is locked, all of them are paused. One that isn't shows that it is open, without asking it.
  if (library.isLocked && (await vs.routines()).some(({ paused }) => !paused)) await unlockConfigs(library);
  await settleRoutineRuns(library);
  for (const stored of await vs.routines()) {
    if (!stored.enabled || stored.paused || stored.next <= 0 || !bots.get(stored.botId)?.mine) continue;
    const now = host.ports.clock.now();
    if (stored.next <= now && (await isSeenTo(library, stored))) {
      await changeOne(library, stored.id, (other) => ({
        ...other,
        next: nextRunAt(other.spec, now),
        runs: other.runs.map(({ again: _, ...run }) => run),
      }));
      continue;
    }
    const routine = { ...stored, next: soonestNext(stored, now) };
    const runs = (await vs.routines()).flatMap((other) => other.runs).filter(({ status }) => status !== 'skipped');
    const runsLastHour = runs.filter(({ at }) => at <= now && now - at < HOUR).length;
    const decision = routineDue(routine, now, { runsLastHour, limits: host.limits });
    if (decision.act === 'wait') {
      if (routine.next !== stored.next)
        await changeOne(library, routine.id, (other) => ({ ...other, next: routine.next }));
      continue;
    }
    if (!isWorking(library)) return;
    const { next, scheduledAt } = decision;
    const isBusy = stored.runs.some(({ status }) => status === 'running');
    try {
      if (decision.act === 'run' && !isBusy) {
        const { tell } = decision;
        await startRoutineRun(library, routine, { by: LOCAL_DEVICE, next, scheduledAt, ...(tell && { tell }) });
        continue;
      }
      const why = decision.act === 'skip' ? decision.why : 'busy';
      await skipRun(library, routine, { why, scheduledAt, next });
    } catch (error) {
      host.ports.log('bot-routine', routine.id, String(error).slice(0, 300));
    }
  }
}
