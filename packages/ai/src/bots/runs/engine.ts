/*
 * Takes a run from its place in the chat's queue to its settled end. `launch` registers the
 * promise of `executeRun`, which resolves the model, enters the queue, builds the context, lets a
 * `Prepare` make the conversation, works through it in `runBody` and settles it in `finishRun`.
 * The steps share the `RunContext`: `stop`, `halt`, `pause` and `error` are set along the way, and
 * `verdict` turns them into a status. Paused and interrupted runs keep their checkpoint through
 * `settlePaused`; the others end through `closeStored`. The queue's place is given back last, so
 * the chat stays held while a run settles.
 */
import type { BotRun, RunStatus } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { type Message, toolCallsOf } from '../../messages/index.ts';
import type { RunFile } from '../ports/index.ts';
import { createBuilder, type Owner, type Working } from './building.ts';
import { createClosing, endOf } from './closing.ts';
import { isCurrent, isEnding, type RunContext } from './context.ts';
import { answerable, isCut, isMute } from './history.ts';
import { createSaving } from './saving.ts';
import { createRunState } from './state.ts';
import { failureText } from './texts.ts';
import type { BotRunsOptions, RunEnd, StartedRun } from './types.ts';

const MINUTE = 60_000;
/** Minutes without a sign of life. They are counted one by one, so the time that the computer slept is none. */
const STUCK_MINUTES = 30;

/** Makes the conversation with which a run begins or goes on. */
export type Prepare = (working: Working) => Promise<Message[]>;

/**
 * True for a reply that came to its own end and asks for no tool. A missing message is not whole.
 */
const isWhole = (message: Message | undefined): boolean =>
  message?.role === 'assistant' &&
  !['aborted', 'error'].includes(message.stopReason) &&
  toolCallsOf(message).length === 0;

/** How one run of a library works and settles. Starting, answering and recovering build on it. */
export function createEngine(options: BotRunsOptions) {
  const state = createRunState(options);
  const { records, queue, live, dones, cancelled, halts, say, note } = state;
  const { clock, models, mcp } = options.ports;
  const closing = createClosing(state);
  const { settlePaused, closeStored } = closing;
  const { conversation, checkpointOf, save, saved } = createSaving(state);
  const { build, addTaint } = createBuilder(state, save);

  /** Ends a run that gives no sign of life. */
  function watchActivity(context: RunContext): () => void {
    // Each tick adds one and `active` sets it back to zero. The 30th tick in a row without a sign
    // of life stops the run; a sign after the 29th starts the count afresh.
    let quietMinutes = 0;
    context.active = () => {
      quietMinutes = 0;
    };
    return clock.every(MINUTE, () => {
      quietMinutes++;
      // A run that is ending keeps the reason it has: 'stuck' must not replace a cancel.
      if (quietMinutes < STUCK_MINUTES || isEnding(context)) return;
      context.stop = 'stuck';
      context.abort();
    });
  }

  /** Puts what was said to the run behind its conversation. */
  function takeIn(context: RunContext, messages: readonly Message[]): Message[] {
    const all = [...messages, ...context.told.values()];
    context.told.clear();
    return all;
  }

  async function runBody(context: RunContext, messages: Message[]): Promise<void> {
    const stopWatching = watchActivity(context);
    try {
      let next = answerable(messages);
      while (next && !isEnding(context)) {
        context.loop.load(next);
        await context.loop.proceed();
        const all = context.loop.agent.state.messages as Message[];
        // Another round follows only for words that came in during the last one, and only behind a
        // whole reply. After an aborted or failed reply they stay in `told` for `finishRun`.
        next = context.told.size > 0 && isWhole(all.at(-1)) && !isEnding(context) ? takeIn(context, all) : null;
      }
    } catch (error) {
      // Kept rather than thrown, so that `finishRun` still stores the conversation; `verdict`
      // makes 'failed' of it.
      context.error = String(error);
      note('bot-run-threw', context.run, error);
    }
    stopWatching();
  }

  // The order decides when several apply. A pause comes before all else. A halt counts only if the
  // last reply isn't whole: halted after a finished answer, the run is 'done', unless a stop or an
  // error says otherwise. A cancel brings along its stored reason, if there is one.
  function verdict(context: RunContext, messages: readonly Message[]): [RunStatus, string?] {
    const last = messages.at(-1);
    const { pause, halt, stop, error } = context;
    if (pause) return ['paused'];
    if (halt && !isWhole(last)) return ['interrupted', halt];
    if (stop === 'cancel') return ['cancelled', cancelled.get(context.run.id)];
    if (stop) return ['failed', stop];
    return error || (last?.role === 'assistant' && last.stopReason === 'error') ? ['failed', 'error'] : ['done'];
  }

  async function finishRun(context: RunContext): Promise<RunEnd> {
    const { session, loop } = context;
    // Set before the first wait, so nothing new is taken in while the run settles.
    context.isSettling = true;
    void mcp.endTurn(session).catch((error) => note('bot-mcp-end', context.run, error));
    loop.dispose();
    // A write that is on its way would come after the last one.
    await saved(context);
    // Whoever raised the fence or marked the context dead answers for the stored run now, so
    // nothing is written here.
    if (!isCurrent(context)) return endOf({ run: context.run });

    const { pause, answer, isJoined } = context;
    // A joined run takes the remaining words into its conversation, which leaves `told` empty
    // below. One that never joined keeps them apart, in the file's `told`, for whoever goes on
    // with it.
    const messages = isJoined ? takeIn(context, conversation(context)) : conversation(context);
    const told = [...context.told.values()];
    const [status, reason] = verdict(context, messages);
    const { memories } = context.toolset;
    const checkpoint = { ...checkpointOf(context, messages), ...(memories && { memories }) };
    // From here on `isCurrent` is false, so whatever still holds the context sees that it may act
    // no more while the end is being written.
    context.dead = true;
    const run: BotRun = { ...context.run, status, ...(pause && { pause }) };
    const file: RunFile = {
      run,
      checkpoint,
      ...(isJoined && { joined: true }),
      ...(told.length > 0 && { told }),
      ...(answer && { answer }),
      ...(reason && { reason }),
    };
    if (status === 'paused' || status === 'interrupted') return settlePaused(file);
    if (reason === 'loop') await say(run, { t: 'line', text: tx('在重复同一个操作，已停止') });
    if (reason === 'stuck') await say(run, { t: 'line', text: tx('卡住了，已停止') });
    // Without any reply to show, a run that seems 'done' is closed as failed.
    if (status === 'done' && isMute(messages)) {
      await say(run, { t: 'error', message: tx('模型什么都没返回。再试一次，或换个模型') });
      return closeStored(file, 'failed', 'error');
    }
    if (status === 'done' && isCut(messages))
      await say(run, { t: 'line', text: tx('回答到了长度上限，还没有写完。说「继续」就会接着写。') });
    return closeStored(file, status, reason);
  }

  /** Loads the conversation with which the run works from here on, and stores it. */
  async function begin(context: RunContext, messages: Message[]): Promise<Message[]> {
    // Everything before the save happens without a wait, so `begun` can go on without awaiting the
    // disk and still find the context joined.
    context.loop.load(messages);
    context.isJoined = true;
    context.run = { ...context.run, status: 'running' };
    await save(context);
    return messages;
  }

  /** Waits for the chat, works, and settles. Never rejects. */
  async function executeRun(file: RunFile, owner: Owner, prepare: Prepare): Promise<RunEnd> {
    const { run } = file;
    let release = () => {};
    let context: RunContext | undefined;
    try {
      const model = await models.resolve(run.model);
      // Checked before the queue is entered: a run without a model need not wait for its turn to
      // fail.
      if (!model) return await closeStored(file, 'failed', 'no-model');
      release = await queue.enter(run);
      // The run may have been cancelled while it waited for the chat. Nothing has been built yet,
      // so the stored file is enough to close it.
      if (cancelled.has(run.id)) return await closeStored(file, 'cancelled', cancelled.get(run.id));

      const working = await build(file, owner, model);
      context = working.context;
      live.set(run.id, context);
      // It may have been halted while its tools were made.
      context.halt ??= halts.get(run.id);
      const messages = await prepare(working);
      // Covers a cancel that came while the conversation was being made. `runBody` then does no
      // work, and `finishRun` settles the run as cancelled.
      if (cancelled.has(run.id)) context.stop = 'cancel';
      await runBody(context, messages);
      return await finishRun(context);
    } catch (error) {
      note('bot-start-failed', run, error);
      if (context) context.dead = true;
      try {
        await say(run, { t: 'error', message: failureText(error) });
        // What is stored may be newer than `file`, which dates from the launch: saves since then
        // have written more of the conversation.
        return await closeStored((await records.get(run.id)) ?? file, 'failed', 'error');
      } catch (failure) {
        // The stored run still counts as working, so the next start settles it.
        note('bot-close-failed', run, failure);
        return endOf({ run: { ...run, status: 'failed' }, reason: 'error' });
      }
    } finally {
      live.delete(run.id);
      halts.delete(run.id);
      // Reached on each path, also when closing failed; otherwise the chat's next run would wait
      // for good. Before the queue is entered it does nothing.
      release();
    }
  }

  function launch(file: RunFile, owner: Owner, prepare: Prepare): StartedRun {
    const runId = file.run.id;
    // The entry goes when the run has settled. That can't happen before the line below sets it,
    // because `finally` calls back later even for a promise that is already settled.
    const done = executeRun(file, owner, prepare).finally(() => dones.delete(runId));
    dones.set(runId, done);
    return { runId, done };
  }

  return { ...state, ...closing, save, addTaint, begin, launch };
}

export type Engine = ReturnType<typeof createEngine>;
