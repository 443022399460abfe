/*
 * The engine behind a conversation beside a song whose switch for full auto is on: the music engine's driver leads the
 * song through its stages. It has no history of its own; what it did is told to the engine that the conversation talks to.
 */

import { createGenerate, runAuto } from '@lumivane/ai/full-auto';
import { hearsAudio } from '@lumivane/ai/hearing';
import { type AssistantMessage, type Message, userMessage } from '@lumivane/ai/messages';
import { lumivanePrefs } from '@lumivane/ai/music';
import { errorText } from '@lumivane/ai/subagents';
import { wireSessionId, withUniqueCallIds } from '@lumivane/ai/turn';
import { ChatMap } from '@lumivane/core/chat-memory';
import { noModel } from '@lumivane/core/failures';
import { newId } from '@lumivane/core/formats';
import { getLang, tx } from '@lumivane/core/i18n';
import { onApp } from '@lumivane/runtime';
import { alog, configs, guardSetting, kernelName } from '../../guard/index.ts';
import { aiErrorEvent, aiModels, type ChatModel, effortFor, isSubscription, modelFor } from '../../models/index.ts';
import { clipBlocks, isDelegated, type MusicProject, musicOf, musicSlimOn } from '../music/index.ts';
import { busyError, type Prompt, type Turn } from '../turns/index.ts';
import { driverOf } from './driver.ts';
import { forbiddenIn } from './rules.ts';

/** `stop` leaves the song where it is; after `take` the user goes on by talking. */
type Reason = 'stop' | 'take';

interface Running {
  song: string;
  stop(reason: Reason): void;
  ended: Promise<void>;
}

/** By conversation. */
const runs = new ChatMap<Running>();
const counts = new ChatMap<number>();

/** Whether a message starts a run. What the application sends by itself never does. */
export function startsAuto(sid: string, { auto, resume }: Prompt['options']): boolean {
  const config = configs.get(sid);
  const isOn = config?.auto === true && config.engine !== 'harness' && !isDelegated(sid);
  return isOn && (resume || !auto) && musicOf(sid) !== null;
}

export const isAutoRunning = (sid: string): boolean => runs.has(sid);

export function stopAuto(sid: string, reason: Reason = 'stop'): void {
  runs.get(sid)?.stop(reason);
}

let endsAtQuit = false;
/** The music engine is ending too, and must not be started anew for a run's last words. */
let isQuitting = false;

function endAtQuit(): void {
  if (endsAtQuit) return;
  endsAtQuit = true;
  // Not earlier: a quit that is held back must leave the run alone.
  onApp('willQuit', (waitFor) => {
    isQuitting = true;
    for (const run of runs.all()) run.stop('stop');
    waitFor(Promise.all(runs.all().map(({ ended }) => ended)));
  });
}

function summaryMessage(text: string, { api, provider, id }: ChatModel): AssistantMessage {
  const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 };
  return {
    ...{ role: 'assistant', content: [{ type: 'text', text }], api, provider, model: id, stopReason: 'stop' },
    usage: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, totalTokens: 0, cost },
    timestamp: Date.now(),
  };
}

async function drive(turn: Turn, request: Prompt, project: MusicProject, model: ChatModel, signal: AbortSignal) {
  const { sid, emit } = turn;
  const { text, options } = request;
  const id = (counts.get(sid) ?? 0) + 1;
  counts.set(sid, id);
  const hears = () => configs.get(sid)?.audio !== false && hearsAudio(model);
  alog(sid, 'auto-start', `${model.provider}/${model.id}`, hears() ? 'audio' : 'no-audio');
  const setting = guardSetting();
  const engine = driverOf(project, () => isQuitting);
  const ask = createGenerate({
    model,
    effort: effortFor('agent', model, configs.get(sid)?.effort),
    sessionId: wireSessionId(sid),
    stream: withUniqueCallIds(async (...asked) => (await aiModels()).streamSimple(...asked), new Set(), newId),
    guard: setting === 'off' ? undefined : setting,
    listen: (paths) => clipBlocks(project.dir, hears() ? paths.map((path) => ({ path })) : []),
    resending: (attempt, max) => emit({ type: 'reconnecting', attempt, max }),
    isSubscription,
    log: (...parts) => alog(sid, ...parts),
  });
  try {
    const outcome = await runAuto(
      {
        engine,
        generate: (...asked) =>
          ask(...asked).catch((error) => {
            throw new Error(aiErrorEvent(errorText(error), kernelName(sid)).message, { cause: error });
          }),
        forbidden: (calls) => forbiddenIn(sid, project, calls),
        lang: getLang() === 'zh' ? 'zh' : 'en',
        folder: project.dir,
        config: { prefs: lumivanePrefs(), ...(!musicSlimOn() && { lean: false }) },
        progress: (run) => emit({ type: 'auto', run }),
        event: emit,
        log: (line) => console.error(`[music] ${line}`),
      },
      options.wish ?? text,
      signal,
      { id, resumeOnly: options.resume },
    );
    const { state, stage = '', requests, reason = '' } = outcome.run;
    alog(sid, 'auto-end', state, stage, `requests=${requests}`, reason.slice(0, 400));
    return outcome;
  } finally {
    engine.release();
  }
}

/** Runs one turn on the song. Rejects only when it can't start. `remember` adds to the conversation's history. */
export async function runAutoTurn(turn: Turn, request: Prompt, remember: (messages: Message[]) => void): Promise<void> {
  const { sid, window, emit } = turn;
  const project = musicOf(sid);
  if (!project) throw new Error(tx('先选一个项目文件夹'));
  if (runs.has(sid)) throw busyError();
  const song = project.open.path;
  if (runs.all().some((run) => run.song === song)) throw new Error(tx('另一段对话正在全自动做这首歌。先在那里停下它'));
  const stopping = new AbortController();
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  const stop = (reason: Reason) => stopping.abort(reason);
  runs.set(sid, { song, stop, ended });
  endAtQuit();
  using running = new DisposableStack();
  running.defer(end);
  running.defer(() => runs.delete(sid));
  const onStop = () => stop('stop');
  turn.signal.addEventListener('abort', onStop);
  if (turn.signal.aborted) onStop();
  // Nobody could see its progress any more, or stop it.
  running.defer(window.on('closed', onStop));

  const model = await modelFor(configs.get(sid)?.model, 'agent');
  if (!model) throw noModel();
  const question = userMessage(request.text, [], { turn: request.options.turn });
  try {
    const { text } = await drive(turn, request, project, model, stopping.signal);
    emit({ type: 'delta', text });
    remember([question, summaryMessage(text, model)]);
  } catch (error) {
    alog(sid, 'auto-failed', errorText(error).slice(0, 400));
    emit(aiErrorEvent(errorText(error), kernelName(sid)));
    remember([question]);
  }
}
