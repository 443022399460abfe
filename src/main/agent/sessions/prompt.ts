/*
 * Runs a turn of the built-in engine and takes in what is said while it runs. A prompt first gets
 * its model, tools and message ready, in a race with the turn's stop, and only then makes or
 * refreshes the session and starts its loop. Later messages are offered to the phone's lead first
 * and go to the loop if that does not take them. A stopped turn still leaves its question in the
 * history, as long as it is the conversation's current turn.
 */
import { once } from 'node:events';
import { effectiveWindow } from '@lumivane/ai/compaction';
import { textOf, type UserMessage, userMessage } from '@lumivane/ai/messages';
import { runMetrics, withSubs } from '@lumivane/ai/metrics';
import { errorText, relayToSubs, takeSubRuns, withdrawRelay } from '@lumivane/ai/subagents';
import { type Loop, type LoopSetup, wireSessionId } from '@lumivane/ai/turn';
import { noModel } from '@lumivane/core/failures';
import { tx } from '@lumivane/core/i18n';
import { alog, asInTurn, configs, isVibe, judgeMessage, kernelName, permGuard, winOf } from '../../guard/index.ts';
import { repairHistory, safeImage } from '../../images/index.ts';
import { aiErrorEvent, effortFor, modelFor } from '../../models/index.ts';
import { waitingReports } from '../../open-chats/index.ts';
import { watchProject } from '../../project-files/index.ts';
import { prepareInterjection } from '../interjections/index.ts';
import { ctxCapOf, stageTools } from '../music/index.ts';
import { interruptPhone, replayLead, sayOnTheWay, withdrawOnTheWay } from '../phone/index.ts';
import { systemFor } from '../prompts/index.ts';
import { withSkill } from '../skills/index.ts';
import { makeTools } from '../tools/index.ts';
import { type Interjection, type Prompt, type Turn, turnOf } from '../turns/index.ts';
import { getSession, historyOf, replaceHistory, sessionOf } from './sessions.ts';

/** Each begins with a turn; what it returns is called when the turn is over. */
const whileRunning: ((turn: Turn) => (() => void) | undefined)[] = [
  ({ sid, window }) => {
    // A conversation without a project has nothing to watch; run puts an empty function in place
    // of the missing cleanup.
    const root = isVibe(sid) && configs.get(sid)?.root;
    return root ? watchProject(window, sid, root) : undefined;
  },
];

/** All that a turn has to wait for. It touches no session, so that a stopped turn can simply leave it behind. */
async function prepare({ sid, window }: Turn, { text, images, options }: Prompt) {
  const config = configs.get(sid);
  if (!config || (isVibe(sid) && !config.root)) throw new Error(tx('先选一个项目文件夹'));
  const model = await modelFor(config.model, 'agent');
  if (!model) throw noModel();
  const tools = await makeTools(window, sid, undefined, {
    history: historyOf(sid),
    // These three are functions so that a tool gets the value of the moment it asks: the history
    // grows during the turn, and the cap is looked up anew on each call.
    liveHistory: () => historyOf(sid),
    contextWindow: () => effectiveWindow(model.contextWindow, ctxCapOf(sid)),
    seesImages: () => model.input.includes('image'),
  });
  const setup: LoopSetup = {
    model,
    thinkingLevel: effortFor('agent', model, config.effort),
    tools: await stageTools(sid, tools),
    systemPrompt: await systemFor(sid, config),
  };

  const repaired = await repairHistory(historyOf(sid) ?? []);
  if (repaired > 0) alog(sid, 'images-repaired', repaired);
  const checked = await Promise.all(images.map(safeImage));
  // What safeImage gives back as text instead of an image joins the words. With the text "look"
  // and two images, one of which became the text "too big", the message reads "look", a blank
  // line, "too big", and carries one image. Empty parts drop out, so a message of images alone has
  // no blank lines in front.
  const words = [await withSkill(sid, text), textOf({ content: checked })].filter(Boolean).join('\n\n');
  const usable = checked.filter((block) => block.type === 'image');
  return { setup, message: userMessage(words, usable, { turn: options.turn }) };
}

function sendMetrics(turn: Turn, loop: Loop, since: number): void {
  // Caught here because an error that reached run would be shown to the user as a failed turn,
  // though the answer is already complete.
  try {
    const own = runMetrics(loop.agent.state.messages, { since, endedAt: Date.now() });
    const m = withSubs(own, takeSubRuns(wireSessionId(turn.sid)));
    const details = [`calls=${m.modelCalls}`, `ms=${m.totalMs}`, `retries=${m.retries}`, `subs=${m.subs?.n ?? 0}`];
    alog(turn.sid, 'run-metrics', ...details);
    turn.emit({ type: 'run_metrics', m });
  } catch (error) {
    alog(turn.sid, 'run-metrics-failed', errorText(error).slice(0, 200));
  }
}

async function run(turn: Turn, loop: Loop, messages: UserMessage[], begun: () => void): Promise<void> {
  // Declared outside the try, so the cleanups run when the function is left, after the catch as
  // well. If one of the starters throws, those begun before it are still undone.
  using running = new DisposableStack();
  try {
    for (const begin of whileRunning) running.defer(begin(turn) ?? (() => {}));
    turn.signal.addEventListener('abort', loop.stop);
    // The run is started here and awaited only after begun, which steers more messages into it.
    // Before the start there would be no run to take them, and after the await it would be over.
    const ended = asInTurn(turn.sid, () => loop.run(...messages));
    begun();
    await ended;
    sendMetrics(turn, loop, messages[0]!.timestamp);
  } catch (error) {
    alog(turn.sid, 'turn-threw', errorText(error).slice(0, 400));
    turn.emit(aiErrorEvent(errorText(error), kernelName(turn.sid)));
  }
}

export async function prompt(turn: Turn, request: Prompt): Promise<void> {
  const { sid, signal } = turn;
  // Subagents look their conversation's window up here when they report, so it has to be that of
  // the latest turn.
  winOf.set(sid, turn.window);
  const stopped = once(signal, 'abort').then(() => undefined);
  // An aborted signal does not fire again, so waiting for the event would never end; hence the
  // check before the race. When the stop wins, prepare goes on unheeded and its result is dropped.
  const prepared = signal.aborted
    ? undefined
    : await Promise.race([prepare(turn, request), stopped]).catch((error) => {
        alog(sid, 'session-failed', errorText(error).slice(0, 400));
        throw error;
      });
  if (!prepared || signal.aborted) {
    // The page goes on showing the question, so the model is to know of it too.
    const question = userMessage(request.text, [], { turn: request.options.turn });
    // Only while this turn is still the conversation's own: a newer one may have begun during the
    // wait, and its history must not get this question. Without text, as with images alone,
    // nothing is added.
    if (turnOf(sid) === turn && request.text) replaceHistory(sid, [...(historyOf(sid) ?? []), question]);
    return;
  }

  const { setup, message } = prepared;
  const { loop, emit } = getSession(turn, setup);
  // An automatic message holds the output of commands, which the review must not take for the user's wish.
  const wish = request.options.auto ? request.options.wish : request.text;
  if (wish !== undefined) permGuard.user(sid, wish, request.options.typed);
  alog(
    sid,
    'turn-start',
    `${setup.model.provider}/${setup.model.id}`,
    `${isVibe(sid) ? '' : 'reading '}mode=${configs.get(sid)?.mode ?? 'full'}`,
    `tools=${setup.tools.length}`,
    `setup=${Date.now() - turn.arrivedAt}ms`,
  );

  const lead = await replayLead(turn, request, message, emit);
  // Without a lead the message goes alone and nothing follows it. A lead that was stopped has its
  // messages kept in the history, but the loop does not run.
  const { messages = [message], followUps = [], isStopped } = lead ?? {};
  if (isStopped) {
    if (turnOf(sid) === turn) replaceHistory(sid, [...(historyOf(sid) ?? []), ...messages]);
    return;
  }
  await run(turn, loop, messages, () => {
    for (const said of followUps) loop.steer(said.interjection.id, said.message, 'followUp');
    for (const { id, text } of waitingReports(sid)) {
      judgeMessage(sid, id, { restricted: false, auto: true, into: true, text });
      loop.steer(id, userMessage(text, [], { turn: id }), 'steer');
    }
  });
}

export async function steer(sid: string, interjection: Interjection): Promise<boolean> {
  const { id, text, mode, auto } = interjection;
  const words = await prepareInterjection(sid, interjection);
  // True means that the message is dealt with, not that it is queued: here nothing is left to say,
  // and below the phone's side has taken it.
  if (!words) return true;
  const message = userMessage(words.text, words.images, { turn: id });
  if (sayOnTheWay(sid, interjection, message)) return true;
  const taken = sessionOf(sid)?.loop.steer(id, message, mode) ?? false;
  // Only a steering message of the user's that the loop took goes on to the subagents and
  // interrupts the phone. Follow-ups and automatic messages stay with the main loop.
  const isHeard = taken && mode === 'steer' && !auto;
  const relayed = isHeard ? relayToSubs(wireSessionId(sid), text, words.images, id) : 0;
  const poked = isHeard ? interruptPhone(sid) : '';
  alog(sid, 'steer', mode, taken ? 'queued' : 'idle', auto ? 'auto' : `relay=${relayed} ${poked}`);
  return taken;
}

export function unqueue(sid: string, id: string): boolean {
  if (withdrawOnTheWay(sid, id)) return true;
  const removed = sessionOf(sid)?.loop.unqueue(id) ?? false;
  // Withdrawn from the subagents whether or not the loop still had it, since they got their own
  // copy. The result speaks for the loop alone.
  const told = withdrawRelay(wireSessionId(sid), id);
  if (told > 0) alog(sid, 'unqueue', `told=${told}`);
  return removed;
}
