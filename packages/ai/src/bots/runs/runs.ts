/*
 * Puts the controls of one library's runs on top of a shared engine. Starting builds a run record,
 * stores it with its first messages, writes the owner's line and launches; steering, halting and
 * cancelling then reach the run through maps shared with the engine, of which `dones` covers
 * queued runs too and `live` those with a context. Calls wrapped in `tracked` are refused after
 * closing, and closing waits for those under way. Stopping is a flag that `go` takes back, while
 * closing is final. A line that the disk refuses sets off a delayed refill.
 */
import type { BotId, BotRun, NewBotLine, RunId, TaintEntry } from '@lumivane/core/bots';
import type { ModelRef } from '@lumivane/core/channels';
import { userMessage } from '../../messages/index.ts';
import type { RunFile } from '../ports/index.ts';
import { mergeTaint, runTaint } from '../taint/index.ts';
import { isEnding } from './context.ts';
import { begun } from './continuing.ts';
import { createEngine } from './engine.ts';
import { createPauses } from './pauses.ts';
import { createRecovery } from './recovery.ts';
import type { BotRuns, BotRunsOptions, Interjection, RunRequest, StartedRun } from './types.ts';

/**
 * Counts entries, not single words: with 20 stored, one more from `steer` pushes out the oldest.
 */
const OWNER_WORDS = 20;
/** How long runs may take to stop when the library is closed. */
const CLOSING_MS = 8000;
/** Until what the disk has refused of a chat is tried again. */
const FILL_MS = 10_000;
const NO_MODEL: ModelRef = { provider: '', model: '' };

const ownerLine = ({
  text,
  from,
  shown,
  auto,
  open,
  unfinished,
}: Pick<RunRequest, 'text' | 'from' | 'shown' | 'auto' | 'open' | 'unfinished'>): NewBotLine => ({
  t: 'user',
  text,
  ...(shown?.id && { id: shown.id }),
  ...(from && { from }),
  ...(shown?.images?.length && { images: shown.images }),
  ...(shown?.files?.length && { files: shown.files }),
  ...(auto && { auto }),
  ...(open && { open }),
  ...(unfinished && { unfinished }),
});

/** A picture that the owner hands over may show anybody's words. */
const handedOver = ({ images = [], shown }: Pick<Interjection, 'images' | 'shown'>, at: number): TaintEntry[] =>
  images.length > 0 ? [{ kind: 'file', ...(shown?.images?.[0] && { ref: shown.images[0] }), at }] : [];

/** The runs of one library's bots: they work, wait for their owner, and survive the application. */
export function createBotRuns(options: BotRunsOptions): BotRuns {
  const engine = createEngine({
    ...options,
    // False means that the line counts but is not on disk yet. A strict refusal rejects instead
    // and goes straight to the caller.
    async emit(...line) {
      const isStored = await options.emit(...line);
      if (!isStored) fillGapsLater();
      return isStored;
    },
  });
  const { records, queue, live, dones, cancelled, halts, inTurn, say, note, save, addTaint } = engine;
  const { clock, newId, host, models } = options.ports;
  let isStopped = false;

  // An unattended run prefers its routine's model, then the config's unattended one; an attended
  // run skips both, even when it has a routine.
  async function chooseModel({ config, routine }: RunRequest, unattended: boolean): Promise<ModelRef> {
    const own = unattended ? (routine?.model ?? config.unattendedModel) : undefined;
    return own ?? config.model ?? (await models.pick('agent')) ?? NO_MODEL;
  }

  async function createRun(request: RunRequest): Promise<BotRun> {
    const { bot, chatId, trigger, resumeOf, source, taint, routineResults, routine } = request;
    const resumed = resumeOf === undefined ? null : ((await records.get(resumeOf))?.run ?? null);
    // A continued run keeps the origin and attendance of its predecessor: trigger `resume` on a
    // run of origin `routine` stays `routine`. The trigger decides where no predecessor is stored.
    const origin = resumed?.origin ?? (trigger === 'resume' ? 'owner' : trigger);
    const unattended = resumed?.unattended ?? origin !== 'owner';
    const edits = await options.store.edits().catch(() => undefined);
    const chat = await records.grants(chatId);
    const now = clock.now();
    const chain = request.chain ?? resumed?.chain;
    const handoff = request.handoff ?? resumed?.handoff;
    const asker = chain?.from && (await records.get(chain.from.runId))?.run;
    // Restriction is inherited: it holds if the sender is restricted, or the run being continued,
    // or the run that the chain names as its source.
    const restricted = options.isRestricted?.(request.from ?? '') || resumed?.restricted || asker?.restricted;
    return {
      id: `r${newId()}`,
      botId: bot.id,
      chatId,
      hostId: host.id,
      trigger,
      ...(resumeOf !== undefined && { resumeOf }),
      origin,
      unattended,
      ...(restricted && { restricted }),
      status: 'queued',
      taint: runTaint(
        {
          origin,
          bot,
          from: source,
          resumeOf: resumed,
          chat,
          given: [...(taint ?? []), ...handedOver(request, now)],
          routineResults,
          unconfirmed: edits?.unconfirmed,
        },
        now,
      ),
      ownerSaid: (request.ownerSaid ?? []).slice(-OWNER_WORDS),
      ...(routine && { routineAllow: routine.allow }),
      denied: [],
      model: await chooseModel(request, unattended),
      usage: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, cost: 0, calls: 0 },
      turns: 0,
      toolCalls: 0,
      startedAt: now,
      fence: 0,
      ...(chain && { chain }),
      ...(handoff && { handoff }),
      ...(request.inbox && { inbox: request.inbox }),
    };
  }

  async function start(request: RunRequest): Promise<StartedRun> {
    const run = await createRun(request);
    if (run.taint.length > 0) await addTaint(run);
    const { before = [], text, images, quiet, bot, config } = request;
    const told = [...before.map((one) => userMessage(one)), userMessage(text, images)];
    const line = quiet ? undefined : ownerLine(request);
    const file: RunFile = { run, told, ...(line && { line }) };
    // Asked this late because the bot may have left during the awaits above. Neither the run file
    // nor the owner's line has been stored yet, so throwing leaves neither behind.
    if (!options.botOf(bot.id)) throw new Error(`${bot.id} has left`);
    await records.put(file);
    if (line)
      try {
        await say(run, line, true);
      } catch (error) {
        // The owner keeps their words, so nothing may answer them.
        await records.remove(run.id).catch((failure) => note('bot-start-undone', run, failure));
        throw error;
      }
    void say(run, { t: 'run', status: 'queued' });
    // Has to precede the launch, so that a run started while stopped is stored but halted from the
    // outset. `close` sets the same flag, which catches a start that was under way.
    if (isStopped) halts.set(run.id, 'stop-all');
    return engine.launch(file, { bot, config }, begun(engine, file));
  }

  async function steer(id: RunId, words: Interjection): Promise<boolean> {
    const context = live.get(id);
    if (!context || context.isSettling || isEnding(context)) return false;
    const message = userMessage(words.text, words.images);
    const key = newId();
    context.told.set(key, message);
    context.run = {
      ...context.run,
      ownerSaid: [...context.run.ownerSaid, words.said ?? words.text].slice(-OWNER_WORDS),
      taint: mergeTaint(context.run.taint, handedOver(words, clock.now())),
      ...(options.isRestricted?.(words.from ?? '') && { restricted: true }),
    };
    if (words.images?.length) await addTaint(context.run);
    try {
      await save(context);
      await say(context.run, ownerLine(words), true);
    } catch (error) {
      // Still in `told` means that the run has not taken the message in, so it is withdrawn and
      // the caller gets the error. Once taken in it can't be refused, so the failure is merely
      // noted and the answer is true.
      if (context.told.delete(key)) throw error;
      note('bot-steer', context.run, error);
    }
    // Otherwise it is taken in when the turn at work ends.
    if (context.told.has(key)) context.loop.steer(key, message, 'steer');
    return true;
  }

  function halt(ids: readonly RunId[], reason: string, gently = false): void {
    for (const id of ids) {
      if (!dones.has(id)) continue;
      // Kept by id as well, for a run that waits in the queue and has no context yet.
      halts.set(id, reason);
      const context = live.get(id);
      if (!context || context.dead) continue;
      // The first reason stays, even if a second halt without `gently` aborts what an earlier
      // gentle one let finish.
      context.halt ??= reason;
      if (!gently) context.abort();
    }
  }

  async function cancel(id: RunId, reason?: string): Promise<void> {
    cancelled.set(id, reason ?? cancelled.get(id));
    const context = live.get(id);
    if (context && !context.dead) {
      context.stop = 'cancel';
      context.abort();
    }
    queue.drop(id);
    await inTurn(id, async () => {
      // A run at work settles first; what is left to cancel here is a run whose stored status can
      // still go on. One that finished meanwhile keeps its status.
      await dones.get(id);
      const file = await records.get(id);
      if (file && ['paused', 'interrupted', 'queued'].includes(file.run.status))
        await engine.cancelStored(file, undefined, reason);
      cancelled.delete(id);
    });
  }

  const atWork = new Set<Promise<unknown>>();
  let isClosed = false;
  /** Lets the library be closed only between two of these. */
  function tracked<Args extends unknown[], Result>(
    work: (...args: Args) => Promise<Result>,
  ): (...args: Args) => Promise<Result> {
    return async (...args) => {
      if (isClosed) throw new Error('This library has been closed');
      // No await lies between the check and the add, so a call either sees `isClosed` or is seen
      // by `close`.
      const result = work(...args);
      atWork.add(result);
      try {
        return await result;
      } finally {
        atWork.delete(result);
      }
    };
  }

  async function close(): Promise<void> {
    isClosed = true;
    isStopped = true;
    let isLate = false;
    const late = Promise.withResolvers<void>();
    const cancelTimer = clock.after(CLOSING_MS, () => {
      isLate = true;
      late.resolve();
    });
    // Goes round again because a tracked `start` may launch a run after the halts: once it
    // settles, `dones` holds the new run and the next pass halts it. The timer ends the wait after
    // 8 seconds.
    while (!isLate && atWork.size + dones.size > 0) {
      halt([...dones.keys()], 'closed');
      await Promise.race([Promise.allSettled([...atWork, ...dones.values()]), late.promise]);
    }
    cancelTimer();
    // Whatever has not settled in time is marked dead, since another engine may take over the same
    // runs once this resolves.
    for (const context of live.values()) context.dead = true;
  }

  async function leave(botId: BotId, reason: string): Promise<void> {
    // What began before the bot left.
    await Promise.allSettled([...atWork]);
    // Unless it stays after all.
    while (!options.botOf(botId)) {
      const own: RunId[] = [];
      for (const id of dones.keys()) if ((await records.get(id))?.run.botId === botId) own.push(id);
      if (own.length === 0) break;
      halt(own, reason);
      await Promise.allSettled(own.map((id) => dones.get(id)));
    }
    await records.written();
  }

  const { recover, fillGaps } = createRecovery(engine);
  let isFilling = false;
  function fillGapsLater(): void {
    if (isFilling) return;
    isFilling = true;
    clock.after(FILL_MS, () => {
      // Cleared before the fill begins, so that a line refused during it can arrange the next.
      // Refusals at 0, 3 and 9 seconds share one fill at 10; one at 11 leads to another at 21.
      isFilling = false;
      if (isClosed) return;
      // Resolving to false tries again in another 10 seconds, whereas a rejection is logged and
      // waits for the next refused line.
      tracked(fillGaps)().then(
        (isWhole) => isWhole || fillGapsLater(),
        (error) => options.ports.log('bot-gaps', String(error).slice(0, 300)),
      );
    });
  }

  const pauses = createPauses(engine, () => isStopped);
  return {
    start: tracked(start),
    steer: tracked(steer),
    cancel: tracked(cancel),
    close,
    halt,
    leave,
    running: queue.running,
    get: records.get,
    list: records.list,
    open: records.open,
    stopAll() {
      isStopped = true;
      halt([...dones.keys()], 'stop-all');
    },
    // Lifts the flag for later starts; runs already halted stay so until they are resumed.
    go() {
      isStopped = false;
    },
    grants: (chatId, update) => records.changeGrants(chatId, update),
    answer: tracked(pauses.answer),
    expire: tracked(pauses.expire),
    keep: tracked(pauses.keep),
    rearm: tracked(pauses.rearm),
    resume: tracked(pauses.resume),
    resumable: pauses.resumable,
    recover: tracked(recover),
  };
}
