/*
 * Makes the conversation with which a stored run starts or goes on. `begun` and `continued` each
 * return a `Prepare`, which `executeRun` calls once the run has its place in the queue and its
 * context is built. `continued` loads the checkpoint, settles the call that waited through
 * `resolvePending`, completes the batch, compares the outcome with the chat's transcript and
 * passes the sum to the engine's `begin`; without a checkpoint it falls back to `begun`. An
 * allowed or denied call may also change the chat's grants, in the records and in
 * `context.grants`. Words for the run lie in `context.told` until `takeWords` moves them into the
 * conversation.
 */
import type { ChatGrants } from '@lumivane/core/bots';
import type { PermAction } from '../../guard/index.ts';
import {
  type AssistantMessage,
  type Message,
  type ToolCall,
  type ToolResultMessage,
  type UserMessage,
  userMessage,
} from '../../messages/index.ts';
import { approvalTarget } from '../cards/index.ts';
import { type Memories, memoryUpdateNote } from '../files/index.ts';
import type { PauseResolution, RunCheckpoint, RunFile, RunHead, StoredAnswer } from '../ports/index.ts';
import { deedsOf } from '../rules/index.ts';
import { dayKey } from '../usage/index.ts';
import type { Working } from './building.ts';
import { emptyGrants, isEnding, type RunContext } from './context.ts';
import type { Engine, Prepare } from './engine.ts';
import { asNews, fateText, hasMovedOn, pendingCall, repairBatch, toolResult } from './history.ts';
import { showCall } from './lines.ts';
import { callTexts, failureText, goOn, nextDay } from './texts.ts';
import type { OwnerAnswer } from './types.ts';

/**
 * Effects whose target host is remembered with the chat: allowing one puts the host on `okHosts`,
 * refusing one puts it on `refusedHosts`.
 */
const OPENING: ReadonlySet<string> = new Set(['read_external', 'download', 'browser_open']);

/** Remembers what the owner has allowed beyond the one call. */
async function applyGrants(
  { options, records, note }: Engine,
  context: RunContext,
  action: PermAction,
  { name, arguments: args }: ToolCall,
  { grant, ruleBots }: Extract<PauseResolution, { kind: 'allow' }>,
): Promise<void> {
  const { run } = context;
  const { clock } = options.ports;
  // Only a grant for the chat yields a key; with any other, `added` gets undefined and returns the
  // list as it is. The host of an effect in `OPENING` doesn't depend on this: allowing a single
  // call already puts it on `okHosts`.
  const key = grant === 'chat' ? action.grantKey : undefined;
  // Where the bot may click and type throughout the chat, it may also go.
  const host = OPENING.has(action.effect) ? action.target?.host : /^browser:(.+)/.exec(key ?? '')?.[1];
  const added = (list: string[], value: string | undefined) =>
    value === undefined || list.includes(value) ? list : [...list, value];

  // Now its owner knows of it, and has decided.
  const settled = deedsOf(
    { ...action, place: approvalTarget(action) },
    context.toolset.meant?.(name, args)?.args ?? args,
  );
  const isInDoubt = (deed: string) => settled.includes(deed);

  // Starts from the grants that `changeGrants` hands in, not from `context.grants`, and from empty
  // ones if the chat has none. An allowed host leaves `refusedHosts` in the same step, as
  // `refuseHost` takes a refused one off `okHosts`, so neither leaves a host on both lists.
  const update = (old: ChatGrants | null) => {
    const grants = old ?? emptyGrants(run.chatId, clock.now());
    const doubtful = grants.doubtful?.filter((deed) => !isInDoubt(deed));
    return {
      ...grants,
      ...(doubtful && { doubtful }),
      grants: added(grants.grants, key),
      okHosts: added(grants.okHosts, host),
      ...(grants.refusedHosts && { refusedHosts: grants.refusedHosts.filter((refused) => refused !== host) }),
      at: clock.now(),
    };
  };
  // The one call is allowed in any case.
  if (key ?? host ?? context.grants.doubtful?.some(isInDoubt))
    context.grants = await records.changeGrants(run.chatId, update).catch((error) => {
      // The owner's decision about this call still holds when the grants can't be stored; the run
      // then works on with those it had.
      note('bot-grants', run, error);
      return context.grants;
    });
  const server = action.target?.mcp?.server;
  if (server) context.mcpUsed.add(server);
  if (grant !== 'always' || !options.addRule) return;
  // Undefined stands for all bots. For bot `b`, `ruleBots` of 'all' gives undefined, a list is
  // passed on as it is, and no value gives `['b']`.
  const bots = ruleBots === 'all' ? undefined : (ruleBots ?? [run.botId]);
  const outcome = await options.addRule(action, bots, run).catch(() => 'invalid');
  if (outcome !== 'ok') note('bot-always-rule', run, outcome);
}

/** What the owner refuses outlasts the run, until they allow it. */
async function refuseHost({ records, options, note }: Engine, context: RunContext, action: PermAction): Promise<void> {
  const host = OPENING.has(action.effect) && action.target?.host;
  if (!host) return;
  const { run } = context;
  const update = (old: ChatGrants | null): ChatGrants => {
    const grants = old ?? emptyGrants(run.chatId, options.ports.clock.now());
    const okHosts = grants.okHosts.filter((ok) => ok !== host);
    return { ...grants, okHosts, refusedHosts: [...new Set([...(grants.refusedHosts ?? []), host])] };
  };
  // Unlike in `applyGrants`, a failed write doesn't drop the decision: the update is applied to
  // the run's own grants, so the refusal holds at least for this run.
  context.grants = await records.changeGrants(run.chatId, update).catch((error) => {
    note('bot-grants', run, error);
    return update(context.grants);
  });
}

/**
 * Carries out the call that the owner has allowed. The grants are changed from within the
 * callback, with the action that the wrapper hands over, and a result that is an error still
 * becomes the call's result.
 */
async function allow(
  engine: Engine,
  { context, wrapper }: Working,
  file: RunFile,
  { call, message }: { call: ToolCall; message: AssistantMessage },
  resolution: Extract<PauseResolution, { kind: 'allow' }>,
): Promise<ToolResultMessage> {
  const { id, name } = call;
  void engine.say(context.run, { t: 'tool', id, name, status: 'run' });
  const result = await wrapper.execApproved(message, call, file.checkpoint?.pendingKey, (action) =>
    applyGrants(engine, context, action, call, resolution),
  );
  showCall(context, (line) => void engine.say(context.run, line), { id, name, isError: result.isError, result });
  return toolResult(call, result.content, result.isError);
}

/**
 * Turns the owner's answer into the one result that the waiting call gets. `allow` and `proposal`
 * do something on the way, `deny` records the refusal, and the others only make a text.
 * `continued` calls it for an allowance only if the ledger knows of no earlier attempt, since
 * nothing in here checks that.
 */
async function resolvePending(
  engine: Engine,
  working: Working,
  file: RunFile,
  waiting: { call: ToolCall; message: AssistantMessage },
  answer: StoredAnswer,
): Promise<ToolResultMessage> {
  const { context, wrapper } = working;
  const { call } = waiting;
  const { resolution } = answer;
  switch (resolution.kind) {
    case 'allow':
      return allow(engine, working, file, waiting, resolution);
    case 'deny': {
      const action = await wrapper.factsOf(call.name, call.arguments, false);
      // The refusal covers the action's family, not just this call. Without facts about the call
      // nothing is added, but the model is still told that it was denied.
      const denied = new Set([...context.run.denied, ...(action ? [action.family] : [])]);
      context.run = { ...context.run, denied: [...denied] };
      if (action) await refuseHost(engine, context, action);
      return toolResult(call, callTexts.denied());
    }
    case 'result':
      return toolResult(call, resolution.text, resolution.isError ?? false);
    case 'proposal': {
      // The application died before the owner's decision was carried out.
      const { propose } = engine.options;
      const { text, isError = false } = await propose(answer.card, resolution.answer as OwnerAnswer, context.run);
      return toolResult(call, text, isError);
    }
    default:
      return toolResult(call, resolution.kind === 'expired' ? callTexts.expired() : callTexts.cancelled());
  }
}

/** What has changed of all that the prompt told when the run began. */
function newsSince({ at, memories }: RunCheckpoint, now: number, current: Memories = {}): UserMessage[] {
  // Compares days, not hours: a checkpoint from 23:59 gets the note two minutes later, one from
  // the same morning doesn't. Memories are compared only if the checkpoint has some. With neither
  // change there is no message at all, rather than an empty one.
  const today = dayKey(now);
  const changed = memories && memoryUpdateNote(memories, current)?.text;
  const news = [dayKey(at) !== today && nextDay(today), changed].filter(Boolean).join('\n\n');
  return news ? [userMessage(news, [], { nudge: 'resumed' })] : [];
}

/** What the run was told is stored with it until its conversation has that: more may come while it is being made ready. */
function holdWords({ told }: RunContext, words: readonly UserMessage[]): void {
  // The size in the key keeps messages with the same timestamp apart: two from time 5 become
  // `told-5-0` and `told-5-1` in an empty map.
  for (const message of words) told.set(`told-${message.timestamp}-${told.size}`, message);
}

/**
 * Empties the map as it reads it. Words left in there would be appended a second time by `takeIn`.
 */
function takeWords({ told }: RunContext): UserMessage[] {
  const words = [...told.values()];
  told.clear();
  return words;
}

/** Goes on from a stored conversation, with the answer that it waited for. */
export const continued =
  (engine: Engine, file: RunFile): Prepare =>
  async (working) => {
    const { context } = working;
    const { records, say, begin } = engine;
    const { run, checkpoint, told = [], answer } = file;
    if (!checkpoint) return begun(engine, file)(working);
    const { messages, pendingCallId } = checkpoint;
    // Loaded before the check below, because `runBody` loads nothing for a run that is already
    // ending.
    context.loop.load(messages);
    holdWords(context, told);
    // Stopped before it could go on: everything stays as it is stored.
    if (isEnding(context)) return messages;

    await say(run, { t: 'run', status: 'running' });
    const ledger = await records.ledger(run);
    const waiting = pendingCall(messages, pendingCallId);
    let result: ToolResultMessage | undefined;
    if (waiting) {
      const fate = ledger.fate(waiting.call.id);
      // An answer is carried out only if the call has left no trace in the ledger. After a crash
      // in the middle of an allowed call its fate is no longer 'none', so the model gets the text
      // for that fate and the call isn't done twice. A 'result' is exempt, as it only brings a
      // text.
      const isOpen = answer && (fate === 'none' || answer.resolution.kind === 'result');
      result = isOpen
        ? await resolvePending(engine, working, file, waiting, answer)
        : toolResult(waiting.call, fateText(fate));
    }
    const own = repairBatch(messages, ledger, result);
    const transcript = await records.transcript(run);
    const news = waiting && result ? asNews(waiting.call, result) : userMessage(goOn(), [], { nudge: 'resumed' });
    // If the chat has gone on without this run, its newer transcript wins and the outcome is added
    // as a message. Otherwise the run's own conversation continues, with the result in its place
    // in the batch.
    const all = hasMovedOn(transcript, own) ? [...transcript, news] : own;
    // The result is in `all` from here on. Were the answer kept, `finishRun` would store it again
    // beside a conversation that already has it.
    context.answer = undefined;
    // Carrying out the answer may have paused the run anew, and then the key is still needed.
    if (!context.pause) context.pendingKey = undefined;
    const changes = newsSince(checkpoint, engine.options.ports.clock.now(), context.toolset.memories);
    // The words are taken only now, after all the waiting above, so those that came in meanwhile
    // are included. They stand last, behind the news.
    return begin(context, [...all, ...changes, ...takeWords(context)]);
  };

/** Begins with the chat's conversation and what the run was told. */
export const begun =
  ({ records, begin, say, note }: Engine, { run, told = [] }: RunFile): Prepare =>
  async ({ context }) => {
    holdWords(context, told);
    const transcript = await records.transcript(run);
    // Taken after the transcript has been read, so words that arrive during the read go in as
    // well.
    const messages: Message[] = [...transcript, ...takeWords(context)];
    // What the run was told is stored already, so the model need not wait for the disk. Whatever acts does.
    begin(context, messages).catch((error) => {
      note('bot-start-failed', run, error);
      // A dead context has been settled or given up already, so there is nothing left to stop.
      if (context.dead) return;
      // Set before the abort, because `verdict` needs it: an aborted reply without an error would
      // count as 'done'.
      context.error = String(error);
      context.abort();
      void say(run, { t: 'error', message: failureText(error) });
    });
    void say(run, { t: 'run', status: 'running' });
    // `begin` has done everything up to its save by now, so the loop is loaded and the context
    // joined although the write may still be under way.
    return messages;
  };

/** Whether a run goes on by itself: it was stopped from outside, had not begun, or its owner has answered. */
export const isResumable = ({ run, hasCheckpoint, answer, reason = 'crash' }: RunHead): boolean =>
  run.status === 'interrupted' &&
  !run.pause &&
  !run.quarantined &&
  (Boolean(answer) || !hasCheckpoint || !['crash', 'claimed'].includes(reason));
