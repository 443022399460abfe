import { once } from 'node:events';
import { realpath, rm } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Message } from '@lumivane/ai/messages';
import {
  carryOnLines,
  forkPiSession,
  fromPiSession,
  leafLine,
  linesAfter,
  returnLine,
  rewindLines,
  tipOf,
  toPiSession,
  treeOf,
  uiOf,
  withPiFolds,
} from '@lumivane/ai/pi-session';
import { restoredMessages } from '@lumivane/ai/turn';
import type { BranchMessage, ExtensionEvent, PiTarget, SteerMode, ThinkingLevel } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { tx } from '@lumivane/core/i18n';
import { createQueue } from '@lumivane/core/queue';
import { onApp } from '@lumivane/runtime';
import { hearAgent } from '../open-chats/index.ts';
import { piRoute } from './credentials.ts';
import { displayOf, failureText, isDialog } from './dialogs.ts';
import { chooseExtension } from './extensions.ts';
import { agentFolder, type LaunchOptions, prepareLaunch, procSig } from './launch.ts';
import { type PiProc, type PiRecord, startPi } from './process.ts';
import { proxyClose } from './proxy.ts';
import {
  appendLines,
  copyViews,
  createSession,
  isTorn,
  keepView,
  keptView,
  readSession,
  seedTurns,
  sessionFolder,
} from './session-files.ts';
import { createTurn, type PiTurn, type ProHooks, type Words } from './turn.ts';

export interface PromptOptions extends Omit<LaunchOptions, 'auth'>, Words {
  effort: ThinkingLevel;
  hooks: ProHooks;
  /** Stops the turn, also while Pi is still starting. */
  signal: AbortSignal;
}

interface Conversation {
  /** Starts, and all that touches the session's files, happen one after another. */
  inOrder: ReturnType<typeof createQueue>;
  running?: { pi: PiProc; sig: string; tiered: boolean; commands: Promise<PiRecord> };
  turn?: PiTurn;
  /** For each status line and widget that was put up, the request that clears it. */
  shown: Map<string, PiRecord>;
  idle?: NodeJS.Timeout;
}

/** Pi lists this command once our bridge is in place. */
const BRIDGE_COMMAND = 'lumivane-bridge';
/** Two of the offered extensions bring this command. The second one's needs a terminal. */
const FIRST_TODOS = 'todos:1';
const IDLE_MS = 600_000;
/** For how long one start may keep the others waiting. */
const START_PATIENCE = 20_000;

const live = new ChatMap<Conversation>();
/** Pi reads the files that all conversations share some time after it was spawned. */
const oneStartAtATime = createQueue();

function conversationOf(sid: string): Conversation {
  if (!live.has(sid)) live.set(sid, { inOrder: createQueue(), shown: new Map() });
  return live.get(sid)!;
}

async function stop(conversation: Conversation): Promise<void> {
  const { running, idle } = conversation;
  clearTimeout(idle);
  conversation.running = undefined;
  await running?.pi.stop();
}

/** Does something to a conversation's files with its Pi gone; a turn that still runs ends. */
function withoutPi<T>(sid: string, job: () => Promise<T>): Promise<T> {
  const conversation = conversationOf(sid);
  conversation.turn?.end();
  return conversation.inOrder(() => stop(conversation).then(job));
}

async function start(conversation: Conversation, options: LaunchOptions, turn: PiTurn, log: ProHooks['log']) {
  const { command, tiered } = await prepareLaunch(options, log);
  const tell = (shown: ExtensionEvent) => hearAgent(undefined, options.sid, shown);
  function onEvent(event: PiRecord): void {
    const { type, method, statusKey, widgetKey } = event;
    if (statusKey || widgetKey)
      conversation.shown.set(`${method} ${statusKey ?? widgetKey}`, { type, method, statusKey, widgetKey });
    if (conversation.turn) conversation.turn.hear(event, pi);
    // Between turns nobody is there to allow anything.
    else if (isDialog(event)) pi.write({ type: 'extension_ui_response', id: event.id, cancelled: true });
    // Nobody has asked for an answer, and nobody would see what it costs.
    else if (type === 'agent_start') {
      void pi.rpc({ type: 'abort' });
      tell({ type: 'ext_notify', text: tx('插件想自己开始一轮回答，已经拦下') });
    } else if (type === 'extension_error') tell({ type: 'ext_notify', text: failureText(event) });
    else if (type === 'extension_ui_request') {
      const shown = displayOf(event);
      if (shown) tell(shown);
    }
  }
  if (turn.signal.aborted) return;
  const pi = startPi(command, onEvent, log);
  // The new Pi may not have the extension that would take its line away.
  for (const blank of conversation.shown.values()) turn.hear(blank, pi);
  conversation.shown.clear();
  const commands = pi.rpc({ type: 'get_commands' });
  conversation.running = { pi, sig: procSig(options), tiered, commands };
  await Promise.race([commands, sleep(START_PATIENCE, null, { ref: false })]);
}

/** Pi ends over a single extension that it can't load. */
function refuseExtension(lastWords: string): void {
  const [, path, reason] =
    /Failed to load extension "(.+?)": (?:Failed to load extension: )?(.+)/.exec(lastWords) ?? [];
  if (reason)
    throw new Error(tx('插件没能加载，所以没有运行。请改好它，或在设置里关掉：{path}：{reason}', { path, reason }));
}

/** A setting or an ignore file in Pi's folder can keep the bridge out, and Pi then starts without a word. */
async function requireBridge(conversation: Conversation, { pi, commands }: NonNullable<Conversation['running']>) {
  const { data } = await commands;
  if (!pi.isRunning()) refuseExtension(await pi.exited);
  const isBridge = ({ name, source }: PiRecord) => name === BRIDGE_COMMAND && source === 'extension';
  if (!pi.isRunning() || data?.commands?.some(isBridge)) return;
  await conversation.inOrder(() => stop(conversation));
  throw new Error(tx('Dudor 的权限检查没能加载，所以没有运行。删除 {path} 之后再试', { path: agentFolder() }));
}

function brokenReply({ api, provider, id: model }: LaunchOptions['model'], text: string): Message[] {
  const content = [{ type: 'text', text }];
  return restoredMessages([
    { role: 'assistant', content, api, provider, model, stopReason: 'aborted', timestamp: Date.now() },
  ]);
}

/** Resolves when the turn is over, with false if Pi never got the message. Fails only before anything was sent to Pi. */
export async function proPrompt({ effort, hooks, signal, text, images, ...launch }: PromptOptions): Promise<boolean> {
  const conversation = conversationOf(launch.sid);
  // One that a reset has ended may still be winding down.
  if (conversation.turn && !conversation.turn.signal.aborted) throw new Error(tx('上一条还在进行中'));
  const turn = createTurn(hooks, launch.tools, signal);
  clearTimeout(conversation.idle);

  async function ready() {
    const options = { ...launch, auth: await piRoute(launch.model) };
    const started = await conversation.inOrder(async () => {
      const { running } = conversation;
      const fits = running?.pi.isRunning() && running.sig === procSig(options) && !(await isTorn(launch.sid));
      if (!turn.signal.aborted && !fits) {
        await stop(conversation);
        await oneStartAtATime(() => start(conversation, options, turn, hooks.log));
      }
      return conversation.running;
    });
    if (started) await requireBridge(conversation, started);
    return started;
  }

  conversation.turn = turn;
  try {
    if (turn.signal.aborted) return false;
    const running = await Promise.race([ready(), once(turn.signal, 'abort').then(() => undefined)]);
    if (!running || turn.signal.aborted) return false;
    void running.pi.rpc({ type: 'set_thinking_level', level: effort });
    const { data } = await running.commands;
    const isTwice = data?.commands?.some(({ name }: PiRecord) => name === FIRST_TODOS);
    const words = isTwice ? text.replace(/^\/todos(?=\s|$)/, `/${FIRST_TODOS}`) : text;
    const lost = await turn.run(running.pi, { text: words, images }, running.tiered);
    if (lost) await proTell(launch.sid, brokenReply(launch.model, lost));
    return true;
  } finally {
    turn.end();
    if (conversation.turn === turn) {
      conversation.turn = undefined;
      conversation.idle = setTimeout(() => conversation.inOrder(() => stop(conversation)), IDLE_MS).unref();
    }
  }
}

export const proSteer = async (sid: string, words: Words & { id: string }, mode: SteerMode): Promise<boolean> =>
  (await live.get(sid)?.turn?.steer(words, mode)) ?? false;

export const proUnqueue = (sid: string, id: string): boolean => live.get(sid)?.turn?.unqueue(id) ?? false;

/**
 * The session, on the branch that the chat file has `saved`: a crash may have come between a rewind or a change of branch
 * and the file.
 */
function sessionAsSaved(sid: string, saved: readonly Message[] = []): string | undefined {
  const text = readSession(sid);
  return text && `${text}\n${returnLine(text, saved)}`;
}

/** Undefined where the conversation has no session here. */
export function proHistory(sid: string, saved?: readonly Message[]): Message[] | undefined {
  const text = sessionAsSaved(sid, saved);
  return text === undefined ? undefined : fromPiSession(text, seedTurns(sid));
}

/** Takes Pi to the branch that the chat file has. */
export async function proReturn(sid: string, saved: readonly Message[]): Promise<void> {
  const line = returnLine(readSession(sid) ?? '', saved);
  if (line) await withoutPi(sid, () => appendLines(sid, line));
}

/** Whether a message was ever part of the session, on whichever branch. */
export const proKnows = (sid: string, { timestamp }: Message): boolean =>
  readSession(sid)?.includes(`"timestamp":${timestamp}`) ?? false;

export function proFolded(sid: string): Message[] | undefined {
  const text = readSession(sid);
  return text === undefined ? undefined : withPiFolds(text);
}

const removeSession = (sid: string) => rm(sessionFolder(sid), { recursive: true, force: true });

/** For a conversation that goes on with another engine. */
export const proSetAside = (sid: string): Promise<void> => withoutPi(sid, async () => {});

export const proReset = (sid: string): Promise<void> => withoutPi(sid, () => removeSession(sid));

/** The session's other branches stay, unless it knows nothing of the conversation. */
export function proSeed(sid: string, project: string, messages: Message[]): Promise<void> {
  return withoutPi(sid, async () => {
    const lines = carryOnLines(readSession(sid) ?? '', messages);
    if (lines !== undefined) return void (lines && (await appendLines(sid, lines)));
    await removeSession(sid);
    if (messages.length === 0) return;
    const turns = messages.reduce((sum, { lumivane }) => sum + (lumivane?.summary?.turns ?? 0), 0);
    // The folder is put right at each start, so one that is away does no harm here.
    await createSession(sid, 'lumivane', toPiSession(messages, await realpath(project).catch(() => project)), turns);
  });
}

/** Adds what was said without Pi. */
export const proTell = (sid: string, messages: Message[]): Promise<void> =>
  withoutPi(sid, async () => void (await appendLines(sid, linesAfter(readSession(sid) ?? '', messages))));

export function proFork(from: string, to: string, targets: PiTarget[]): Promise<void> {
  return conversationOf(from).inOrder(async () => {
    const text = readSession(from);
    if (!text) return;
    await createSession(to, 'fork', forkPiSession(text, targets), seedTurns(from));
    await copyViews(from, to);
  });
}

/** Gives the tip that it leaves. The view is kept first: a full disk must leave the conversation where it is. */
async function moveTo(sid: string, lines: string, view?: Uint8Array): Promise<string | undefined> {
  const tip = tipOf(readSession(sid) ?? '');
  if (tip && view) await keepView(sid, tip, view);
  await appendLines(sid, lines);
  return tip;
}

export async function proRewind(
  sid: string,
  targets: PiTarget[],
  { view, recap }: { view?: Uint8Array; recap?: Message[] } = {},
): Promise<string | undefined> {
  const lines = await conversationOf(sid).inOrder(() => rewindLines(readSession(sid) ?? '', targets, recap));
  return lines ? withoutPi(sid, () => moveTo(sid, lines, view)) : undefined;
}

export const proTree = (sid: string, saved?: readonly Message[]) =>
  conversationOf(sid).inOrder(() => treeOf(sessionAsSaved(sid, saved) ?? ''));

export function proSwitchBranch(sid: string, tip: string, view?: Uint8Array): Promise<Uint8Array | BranchMessage[]> {
  return withoutPi(sid, async () => {
    const isKnown = treeOf(readSession(sid) ?? '').nodes.some((node) => node.tip === tip);
    if (isKnown) await moveTo(sid, leafLine(tip), view);
    return (isKnown && (await keptView(sid, tip))) || uiOf(readSession(sid) ?? '');
  });
}

/** Pi's own are known only while it runs. One of them needs a terminal. */
export async function proCommands(sid: string): Promise<{ name: string; description?: string }[]> {
  const commands: PiRecord[] = (await live.get(sid)?.running?.pi.rpc({ type: 'get_commands' }))?.data?.commands ?? [];
  const own = commands.flatMap(({ name, description }) =>
    [BRIDGE_COMMAND, 'llama', 'todos:2'].includes(name)
      ? []
      : { name: name === FIRST_TODOS ? 'todos' : name, description },
  );
  return [{ name: 'compact', description: tx('压缩上下文') }, ...own];
}

/** Holds from each conversation's next message on. */
export function setProExtension(id: string, on: boolean): void {
  chooseExtension(id, on);
  for (const conversation of live.all()) {
    if (!conversation.turn) void conversation.inOrder(() => stop(conversation));
    else if (conversation.running) conversation.running.sig = '';
  }
}

function proStopAll(): Promise<unknown> {
  for (const { turn } of live.all()) turn?.end();
  return Promise.all([...live.all().map(stop), proxyClose()]);
}

onApp('willQuit', (waitFor) => waitFor(proStopAll()));
