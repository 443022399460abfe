/*
 * Runs conversations on Pi behind the common engine interface. Two records exist side by side,
 * Pi's own session and the chat file's history in `builtInEngine`, and `catchUp` brings the first
 * up to the second before a turn, a rewind, a fork or a change of branch. A turn goes from
 * `runPro` through `prepare`, which gathers model, tools, prompt and hooks, to `pi.proPrompt`;
 * events come back through the hooks, where the gate judges Pi's calls and adds what each write
 * changed.
 */
import { once } from 'node:events';
import { COMPACT_TOOL, effectiveWindow } from '@lumivane/ai/compaction';
import { type Message, textOf, userMessage } from '@lumivane/ai/messages';
import { usageOf } from '@lumivane/ai/metrics';
import { BG_TOOL_NAMES, describeContext } from '@lumivane/ai/plan';
import { errorText } from '@lumivane/ai/subagents';
import { TIERED_TOOL_NAMES, tieredView } from '@lumivane/ai/tiered';
import { SHOW_WIDGET } from '@lumivane/ai/widgets';
import type { PiTarget, SessionConfig } from '@lumivane/core/channels';
import { noModel } from '@lumivane/core/failures';
import { mt } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import {
  alog,
  askApproval,
  askQuestion,
  configs,
  duringCall,
  isVibe,
  kernelName,
  permGuard,
  winOf,
} from '../../guard/index.ts';
import { safeImage } from '../../images/index.ts';
import { aiErrorEvent, type ChatModel, effortFor, isSubscription, modelFor } from '../../models/index.ts';
import * as pi from '../../pi/index.ts';
import { watchProject } from '../../project-files/index.ts';
import { interjected, prepareInterjection } from '../interjections/index.ts';
import { ctxCapOf } from '../music/index.ts';
import { interruptPhone } from '../phone/index.ts';
import { loadBare } from '../profiles/index.ts';
import { stormSystemFor, systemFor } from '../prompts/index.ts';
import { builtInEngine } from '../sessions/index.ts';
import { asTold, withSkill } from '../skills/index.ts';
import { makeTools } from '../tools/index.ts';
import { type ConversationEngine, type Prompt, type Turn, turnOf } from '../turns/index.ts';
import { createGate, PI_NAMES } from './gate.ts';

/** Pi keeps its own list, compacts by itself and has its own subagents. A second tool of one name would end it. */
const NOT_HANDED = [
  ...Object.entries(PI_NAMES).flat(),
  ...BG_TOOL_NAMES,
  'todo_write',
  COMPACT_TOOL,
  ...TIERED_TOOL_NAMES,
  'todo',
  'rg',
  'subagent',
];
/**
 * Matches `task` and names like `task_list`, but not `tasks`.
 */
const OWN_TO_PI = /^task(?:_\w+)?$/;

/**
 * Counts across all conversations, so two calls within one millisecond still get different ids.
 */
let proCallSeq = 0;

const isDelegation = (config?: SessionConfig) => Boolean(config?.botReadOnly || config?.botEditOnly);

const systemOf = (sid: string, config: SessionConfig) =>
  config.mode === 'piBare' ? systemFor(sid, config) : stormSystemFor(sid, config);

/**
 * Hands over our tools less those that would clash with Pi's, each wrapped so that Pi gets only
 * the content of a result.
 */
async function toolsFor(window: AppWindow, sid: string, history?: Message[], preview = false): Promise<pi.PiTool[]> {
  const tools = await makeTools(window, sid, undefined, { history, preview });
  // With all of Pi's own tools off, a delegation reads through ours.
  const isKept = (name: string) => name === 'read_file' && isDelegation(configs.get(sid));
  return tools
    .filter(({ name }) => isKept(name) || (!NOT_HANDED.includes(name) && !OWN_TO_PI.test(name)))
    .map(({ name, label, description, parameters, executionMode, execute }) => ({
      ...{ name, label, description, parameters, executionMode },
      ...(name === SHOW_WIDGET && { placeholders: { title: '', fallback: '' } }),
      run: async (args, signal) => (await execute(`pro-${Date.now()}-${++proCallSeq}`, args as never, signal)).content,
    }));
}

/**
 * Undefined leaves Pi with its usual set. Otherwise every tool in `PI_NAMES` is listed with on or
 * off: if the profile holds only `grep`, the result has `['grep', true]` and `['read', false]`. A
 * delegation starts from empty lists, which turns all of them off.
 */
function bareOf(config: SessionConfig): pi.PiBare | undefined {
  const isDelegated = isDelegation(config);
  if (config.mode !== 'piBare' && !isDelegated) return undefined;
  const { tools, extensions, paths } = isDelegated ? { tools: [] as string[], extensions: [], paths: [] } : loadBare();
  return { tools: Object.entries(PI_NAMES).map(([ours, name]) => [name, tools.includes(ours)]), extensions, paths };
}

/** The history of the chat file, where the conversation was begun or carried on with another computer's Pi. */
function fromElsewhere(sid: string): Message[] | undefined {
  // One message stands for the whole history: the last answer, or the last message if there is no
  // answer yet. If Pi knows it, the histories count as one and nothing is returned.
  const saved = builtInEngine.history(sid);
  const last = saved?.findLast(({ role }) => role === 'assistant') ?? saved?.at(-1);
  return last && !pi.proKnows(sid, last) ? saved : undefined;
}

/** What the user has said since the last answer, and Pi never got: those turns were stopped at once, or by a crash. */
function untold(sid: string): Message[] {
  // Without any answer `findLastIndex` gives -1, so the slice starts at 0 and takes everything.
  // For user, assistant, user, user it starts at 2 and takes the last two.
  const saved = builtInEngine.history(sid) ?? [];
  const since = saved.slice(saved.findLastIndex(({ role }) => role === 'assistant') + 1);
  const unknown = since.filter((message) => message.role === 'user' && !pi.proKnows(sid, message));
  if (unknown.length === 0) return [];
  // A question that was saved before Pi got it has another time there.
  const latest = pi.proHistory(sid)?.findLast(({ role }) => role === 'user');
  // Such a question is not recognised by `proKnows`, so its text is compared with the last one Pi
  // has; else Pi would be told it twice.
  return unknown.filter((message) => !latest || textOf(message) !== textOf(latest));
}

/**
 * A history from elsewhere replaces Pi's, as it already holds the whole chat. Otherwise Pi's own
 * comes first, followed by what it was never told.
 */
function historyOf(sid: string): Message[] | undefined {
  const known = pi.proHistory(sid, builtInEngine.history(sid));
  return fromElsewhere(sid) ?? (known && [...known, ...untold(sid)]);
}

/** Brings Pi's session up to the chat file. */
async function catchUp(sid: string): Promise<void> {
  const saved = builtInEngine.history(sid);
  // Both are worked out before the session is touched, since seeding changes what Pi knows and
  // with it the answers.
  const [all, latest] = [fromElsewhere(sid), untold(sid)];
  if (all) await pi.proSeed(sid, configs.get(sid)?.root ?? '', all);
  else if (saved) await pi.proReturn(sid, saved);
  // A seeded history already contains these messages, so telling them as well would double them.
  if (!all && latest.length > 0) await pi.proTell(sid, latest);
  // The saved copy is dropped once Pi has it, but only if it is still the same object: a history
  // that was seeded during the awaits above is newer and must stay for the next `catchUp`.
  if (builtInEngine.history(sid) === saved) builtInEngine.forget(sid);
}

/** The page goes on showing the question of a turn that was stopped, so the model is to know of it too. */
async function keepQuestion(turn: Turn, { text, options }: Prompt): Promise<void> {
  const question = userMessage(await withSkill(turn.sid, text), [], { turn: options.turn });
  // Expanding the skill takes time, and a new turn may have begun by then; writing the history now
  // would interfere with it.
  if (turnOf(turn.sid) === turn) builtInEngine.seed(turn.sid, [...(historyOf(turn.sid) ?? []), question]);
}

function hooksFor({ sid, window, emit }: Turn, root: string, model: ChatModel): Omit<pi.ProHooks, 'entered'> {
  // One gate for each turn: it remembers a call from `check` until its `tool_end`, so both hooks
  // must use the same one.
  const gate = createGate(sid, root);
  return {
    send(event) {
      if (event.type === 'injected') interjected(sid, event.id);
      // `ended` has to be called for failed calls as well, as it also clears what the gate keeps
      // of the call. When it returns undefined, the spread adds nothing to the event.
      emit(event.type === 'tool_end' ? { ...event, ...gate.ended(event) } : event);
    },
    gate: (call, signal) => duringCall(call.id, () => gate.check(call, signal)),
    approve: (card, signal) => askApproval(window, sid, { ...card, always: true }, signal),
    ask: (question, signal) => askQuestion(window, sid, question, signal),
    usage: (message) => usageOf(message, isSubscription(model.provider)),
    log: (...parts) => alog(sid, ...parts),
    kernel: kernelName(sid),
  };
}

/**
 * Throws for whatever is missing before Pi is involved, and `runPro` turns that into an error
 * event.
 */
async function prepare(turn: Turn, { text, images, options }: Prompt) {
  const { sid, window, signal } = turn;
  // Pi has no use for the mode `bare` here, so it is changed in the stored configuration, and that
  // is read again on the next line.
  if (configs.get(sid)?.mode === 'bare') configs.patch(sid, { mode: 'full' });
  const config = configs.get(sid);
  if (!pi.proInstalled()) throw new Error(pi.proMissing());
  if (!config?.root) throw new Error(mt('还没有工作区', 'There is no workspace yet'));
  const model = await modelFor(config.model, 'agent');
  if (!model) throw noModel();
  const cap = effectiveWindow(model.contextWindow, ctxCapOf(sid));
  // Must come before the tools are made below, since they are given Pi's history.
  await catchUp(sid);
  // `window` is set only if the cap is really lower: a model with 200000 tokens and a cap of
  // 120000 gives 120000, and equal values give undefined. Images that `safeImage` turned into
  // another kind of block are left out.
  return {
    ...{ sid, signal, model, cwd: config.root, tiered: config.tiered, bare: bareOf(config) },
    effort: effortFor('agent', model, config.effort),
    window: cap < model.contextWindow ? cap : undefined,
    // Making the tools tells which of them the system prompt can speak of.
    tools: await toolsFor(window, sid, pi.proHistory(sid)),
    system: systemOf(sid, config),
    text: await withSkill(sid, options.auto ? pi.withoutCommands(text) : text),
    images: (await Promise.all(images.map(safeImage))).filter((block) => block.type === 'image'),
    hooks: hooksFor(turn, config.root, model),
  };
}

async function runPro(turn: Turn, request: Prompt): Promise<void> {
  const { sid, window, signal } = turn;
  winOf.set(sid, window);
  const wish = request.options.auto ? request.options.wish : request.text;
  // An automatic turn may come without a wish of the user; its own text must not be passed to
  // `permGuard` as if the user had said it.
  if (wish !== undefined) permGuard.user(sid, wish, request.options.typed);
  let [isGiven, hasEntered] = [false, false];
  using running = new DisposableStack();
  try {
    const stopped = once(signal, 'abort').then(() => undefined);
    // A stop wins the race even while `prepare` is still waiting, so the turn ends at once; what
    // `prepare` returns later is not used.
    const options = signal.aborted ? undefined : await Promise.race([prepare(turn, request), stopped]);
    if (!options) return;
    // Deferred to the stack, so the watching ends with this function however it is left.
    if (isVibe(sid)) running.defer(watchProject(window, sid, options.cwd));
    alog(sid, 'pro-turn', `${options.model.provider}/${options.model.id}`);
    isGiven = await pi.proPrompt({ ...options, hooks: { ...options.hooks, entered: () => (hasEntered = true) } });
  } catch (error) {
    alog(sid, 'pro-failed', errorText(error).slice(0, 400));
    turn.emit(aiErrorEvent(errorText(error), kernelName(sid)));
  } finally {
    // Also reached by the early return above. A question stopped before Pi took it is kept in the
    // history; in the other cases the page is told `unsent`, unless Pi reported through `entered`
    // that the message is in its session.
    if (signal.aborted && !isGiven && request.text) await keepQuestion(turn, request);
    // A rewind looks for the message by its words, and would else take an earlier one for it.
    else if (!hasEntered) turn.emit({ type: 'unsent' });
  }
}

/** Dudor, and Reruvovid on Pi. */
export const dudorEngine: ConversationEngine = {
  prompt: runPro,
  // Having nothing left to say counts as taken, so the caller does not try again. A phone task is
  // interrupted only for words of the user that are meant to steer at once.
  async steer(sid, interjection) {
    const words = await prepareInterjection(sid, interjection);
    if (words && interjection.auto) words.text = pi.withoutCommands(words.text);
    const taken = !words || pi.proSteer(sid, { ...words, id: interjection.id }, interjection.mode);
    if (taken && words && interjection.mode === 'steer' && !interjection.auto) interruptPhone(sid);
    return taken;
  },
  unqueue: pi.proUnqueue,
  history: historyOf,
  seed: (sid, messages) => pi.proSeed(sid, configs.get(sid)?.root ?? '', messages),
  forget: pi.proReset,
  setAside: pi.proSetAside,

  // Describes the context without starting a turn, so it has to work half set up: a model that
  // can't be had becomes undefined, and without a root there are neither tools nor a system
  // prompt.
  async context(sid, window) {
    const config = configs.get(sid);
    const messages = historyOf(sid) ?? [];
    const model = await modelFor(config?.model, 'agent').catch(() => undefined);
    const cap = effectiveWindow(model?.contextWindow, ctxCapOf(sid));
    return describeContext({
      messages: config?.tiered ? tieredView(pi.proFolded(sid) ?? messages, { window: cap }).view : messages,
      ...{ model, live: false },
      tools: config?.root ? await toolsFor(window, sid, messages, true) : [],
      systemPrompt: config?.root ? systemOf(sid, config) : '',
      thinking: model && effortFor('agent', model, config?.effort),
    });
  },
};

/**
 * Turns targets into the words Pi was given and counts for each how many later ones contain it, as
 * a search by text would meet those too. For `go`, `go on`, `go` the first gets 2 and the others
 * 0, unless the caller already gave a higher number.
 */
async function asSent(sid: string, targets: PiTarget[]): Promise<PiTarget[]> {
  await catchUp(sid);
  const texts = await Promise.all(targets.map(({ text }) => asTold(sid, text)));
  return texts.map((text, at) => {
    const after = texts.slice(at + 1).filter((later) => later.includes(text)).length;
    return { text, after: Math.max(after, targets[at]!.after) };
  });
}

export const tree = (sid: string) => pi.proTree(sid, builtInEngine.history(sid));

export const rewind = async (sid: string, targets: PiTarget[], shown?: { view?: Uint8Array; recap?: Message[] }) =>
  pi.proRewind(sid, await asSent(sid, targets), shown);

/**
 * The session has to hold the latest messages before it leaves this branch, or they would be
 * missing from it on return.
 */
export async function switchBranch(sid: string, tip: string, view?: Uint8Array) {
  await catchUp(sid);
  return pi.proSwitchBranch(sid, tip, view);
}

export const fork = async (from: string, to: string, targets: PiTarget[]) =>
  pi.proFork(from, to, await asSent(from, targets));
