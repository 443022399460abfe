import { mt } from '@lumivane/core/i18n';
import type {
  CallRecord,
  HistoryView,
  ListeningClip,
  NeutralMessage,
  ReplyView,
  RoundEnd,
  StageBegin,
  StageBeginOptions,
  StageStatus,
} from '@lumivane/core/music';
import { type Clips, clipsLabel } from '../../listening/index.ts';
import {
  type AssistantMessage,
  type Block,
  blocksOf,
  type Message,
  type ToolResultMessage,
  textOf,
  toolCallsOf,
} from '../../messages/index.ts';
import { applyHistoryView, toNeutral } from './neutral.ts';
import { lumivanePrefs } from './prefs.ts';

/** The engine, as far as a conversation is steered by it. */
export interface HarnessEngine {
  historyView(
    messages: NeutralMessage[],
    options: { keep: number; apply: boolean },
  ): Promise<{ ok: boolean; view?: HistoryView }>;
  view(
    tool: string,
    result: unknown,
    options: { args: Record<string, unknown>; round: string; project?: string; lean?: boolean },
  ): Promise<ReplyView>;
}

/** The song that the conversation is about, open on that engine. */
export interface HarnessProject {
  handle: string;
  stageStatus(): Promise<Pick<StageStatus, 'started' | 'stage' | 'complete'>>;
  stageBegin(options: StageBeginOptions): Promise<StageBegin>;
  compactL0(options: {
    lean: boolean;
  }): Promise<{ ok: boolean; text: string | null; chars: number; fullChars: number }>;
  roundEnd(
    stage: string,
    roundId: string,
    calls: CallRecord[],
    extra: { text: string; reset: boolean },
  ): Promise<RoundEnd>;
}

export interface MusicHarnessOpts<Engine extends HarnessEngine = HarnessEngine> {
  client<T>(run: (engine: Engine) => Promise<T>): Promise<T>;
  project(engine: Engine): Promise<HarnessProject>;
  lang(): 'zh' | 'en';
  /** The mark of the message that is being answered. */
  turn(): string;
  /** Whether this request may carry listening clips. */
  audio?(): boolean;
  /** Reads and encodes the clips of a listening check. */
  clips?(listen: readonly ListeningClip[]): Promise<Clips>;
  log?(line: string): void;
  /** Whether requests are kept small. */
  slim(): boolean;
}

/** What the stage has set for the requests that follow. */
export interface HarnessState {
  /** The song is being produced in stages. */
  active: boolean;
  stage?: string | undefined;
  /** Ends the system prompt. */
  stageText: string;
  /** The tools declared in this stage; null for all. */
  names: ReadonlySet<string> | null;
  slim: ReadonlyMap<string, { description: string; parameters: object }> | null;
  /** How many recent rounds keep their results whole. */
  keep: number;
}

export interface DeclaredTool {
  name: string;
  description?: string;
  parameters?: object;
}

export interface Round {
  message: AssistantMessage;
  toolResults: readonly ToolResultMessage[];
  /** The whole conversation, as the next request sends it if nobody says anything. */
  messages?: readonly Message[];
}

export interface RoundOutcome {
  /** With `none` the general rules decide. */
  action: 'continue' | 'end' | 'none';
  /** What the model is to be told before it goes on. */
  nudge?: string;
  stop?: string;
  stageDone?: boolean;
}

export type MusicHarness = ReturnType<typeof createMusicHarness>;

/** These the stages need themselves. */
const ALWAYS_DECLARED: ReadonlySet<string> = new Set([
  'tessik_stage',
  'tessik_describe',
  'tessik_library',
  'tessik_install_asset',
]);
const MAX_NUDGES = 2;
/** Between a round's end and the next request the stage is needed three times: what was heard just now still holds. */
const FRESH_MS = 100;

/** An answer that the next step needs, asked for together with what this one does. It counts for a moment. */
class Ahead<T> {
  private asked: { at: number; answer: Promise<T> } | undefined;

  ask(answer: Promise<T>): void {
    this.asked = { at: Date.now(), answer };
    // Whoever takes it hears of the failure.
    answer.catch(() => {});
  }

  take(): Promise<T> | undefined {
    const { asked } = this;
    this.forget();
    return asked && Date.now() - asked.at < FRESH_MS ? asked.answer : undefined;
  }

  forget(): void {
    this.asked = undefined;
  }
}
const NONE: RoundOutcome = { action: 'none' };

const joined = (texts: readonly (string | undefined)[]) => texts.filter(Boolean).join('\n\n');
const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
const textBlock = (text: string): Block => ({ type: 'text', text });

const compactNote = () =>
  mt(
    '从第二轮起，每次请求的末尾会附一份最新的【工程现状·紧凑 L0】：以它为准，细节不够再用工具取。',
    'From the second round on, each request ends with the latest [Project state · compact L0]: treat it as current, and fetch details with tools only when it falls short.',
  );

function stopReminder(reason: string): string {
  return mt(
    `【宿主】这一阶段先停在这里，等用户决定${reason && `（${reason}）`}。用一两句话告诉用户现在的情况，不要再调用工具。`,
    `[host] This stage pauses here for the user to decide${reason && ` (${reason})`}. Tell the user where things stand in a sentence or two; do not call more tools.`,
  );
}

function callsOf({ message, toolResults }: Round): CallRecord[] {
  const calls = new Map(toolCallsOf(message).map((call) => [call.id, call]));
  return toolResults.map(({ toolCallId: id, toolName, isError }) => {
    const call = calls.get(id);
    const args: Record<string, unknown> = call?.arguments ?? {};
    return {
      ...{ id, args, ok: !isError },
      name: toolName || call?.name || '',
      ...(typeof args.action === 'string' && { action: args.action }),
    };
  });
}

/** The messages of one request. What is replaced or added here never reaches the conversation. */
class Outgoing {
  readonly messages: Message[];
  /** By each new message, the one that it stands for; null for one that was added. */
  readonly changed = new Map<Message, Message | null>();

  constructor(given: readonly Message[]) {
    this.messages = [...given];
  }

  replace(at: number, message: Message): void {
    const present = this.messages[at]!;
    const original = this.changed.has(present) ? this.changed.get(present)! : present;
    this.changed.delete(present);
    this.changed.set(message, original);
    this.messages[at] = message;
  }

  append(message: Message): void {
    this.changed.set(message, null);
    this.messages.push(message);
  }
}

/**
 * Lets the engine's stages steer a conversation beside a song: which tools are declared, what each request carries, what
 * of a reply the model sees, and whether a round is the last. An engine that fails only leaves its part out.
 */
export function createMusicHarness<Engine extends HarnessEngine>(opts: MusicHarnessOpts<Engine>) {
  const { client, project, lang, turn, slim, log = () => {} } = opts;
  const state: HarnessState = { active: false, stageText: '', names: null, slim: null, keep: 2 };
  const say = (line: string) => log(`harness: ${line}`);
  const inactive = { active: false, stageText: '', names: null, slim: null };

  /** When the engine last said where the song stands. */
  let heardAt = Number.NEGATIVE_INFINITY;
  let lastTurn: string | undefined;
  const status = new Ahead<Awaited<ReturnType<HarnessProject['stageStatus']>>>();
  const compact = new Ahead<Awaited<ReturnType<HarnessProject['compactL0']>>>();
  const request = new Ahead<Awaited<ReturnType<typeof prepareRequest>>>();
  let expected: readonly Message[] = [];
  /** Of the present turn. */
  let worked = false;
  let stopped = false;
  let rounded = false;
  let nudges = 0;
  let seq = 0;

  /** Calls whose replies hold full descriptions of tools, until a compaction takes one away. */
  const described = new Set<string>();
  let specsStale = false;
  let heard: { id: string; clips: readonly ListeningClip[] } | undefined;
  let sent = { secs: 0, clips: 0, bytes: 0 };
  const shortened = new WeakMap<object, { declaration: object; tool: object }>();

  function rotate(): void {
    const id = turn();
    if (id === lastTurn) return;
    lastTurn = id;
    worked = false;
    stopped = false;
    rounded = false;
    nudges = 0;
  }

  function take(stage: string, { system, first, tools, policy }: StageBegin): void {
    const sections = (system?.sections ?? [])
      .filter(({ name }) => name !== 'guidelines')
      .map(({ text }) => text.trim());
    const note = slim() && stage !== 'blueprint' ? compactNote() : '';
    const { names = [], describeTool, toolDecl, declare = [] } = tools ?? {};
    const tiered = toolDecl === 'auto' || (tools as { slim?: boolean } | undefined)?.slim === true;
    Object.assign(state, {
      stage,
      active: true,
      stageText: joined([...sections, first?.stageSummary?.trim(), note]),
      names: names.length > 0 ? new Set([...names, ...(describeTool ? [describeTool] : [])]) : null,
      slim: tiered && declare.length > 0 ? new Map(declare.map(({ name, ...rest }) => [name, rest])) : null,
      keep: policy?.keepRounds ?? 2,
    } satisfies HarnessState);
    say(`stage ${stage}, ${state.stageText.length} chars, ${state.names?.size ?? 'all'} tools`);
  }

  /** Asks where the song stands, and fetches what a stage needs when it has begun. */
  async function sync(): Promise<HarnessState> {
    try {
      await client(async (engine) => {
        const song = await project(engine);
        const { started, stage, complete } = await (status.take() ?? song.stageStatus());
        if (!started || !stage || complete) {
          Object.assign(state, inactive, { stage: undefined });
          return;
        }
        if (state.active && state.stage === stage) return;
        described.clear();
        specsStale = false;
        const begun = await song.stageBegin({
          lang: lang(),
          stageSummary: true,
          prefs: lumivanePrefs(),
          ...(slim() && { toolDecl: 'auto', briefDigest: true, leanReplies: true }),
        });
        if (begun.ok) take(stage, begun);
      });
      heardAt = Date.now();
    } catch (error) {
      say(`sync failed: ${messageOf(error)}`);
      Object.assign(state, inactive);
    }
    return state;
  }

  /** The same without asking, when the engine has told a moment ago and no tool has run since. */
  const recent = async (): Promise<HarnessState> => (Date.now() - heardAt < FRESH_MS ? state : sync());

  /** The tools of the present stage; null when the given ones are to stay. The same objects as long as the stage lasts. */
  function declared<T extends DeclaredTool>(tools: readonly T[]): T[] | null {
    const { active, names, slim: declarations } = state;
    if (!active || !names) return null;
    const isFree = (name: string) => !name.startsWith('tessik_') || ALWAYS_DECLARED.has(name);
    const kept = tools.filter(({ name }) => isFree(name) || names.has(name));
    if (!declarations) return kept.length === tools.length ? null : kept;
    return kept.map((tool) => {
      const declaration = isFree(tool.name) ? undefined : declarations.get(tool.name);
      if (!declaration) return tool;
      const known = shortened.get(tool);
      if (known?.declaration === declaration) return known.tool as T;
      const copy = { ...tool, description: declaration.description, parameters: declaration.parameters };
      shortened.set(tool, { declaration, tool: copy });
      return copy;
    });
  }

  /** A step of a request that may fail without harm, unless the request itself is given up. */
  async function attempt(name: string, signal: AbortSignal | undefined, step: () => Promise<void>): Promise<void> {
    try {
      await step();
    } catch (error) {
      signal?.throwIfAborted();
      say(`${name} failed: ${messageOf(error)}`);
    }
  }

  async function attachClips(out: Outgoing): Promise<void> {
    const { clips, audio } = opts;
    if (!heard || !clips || !audio?.()) return;
    const { id, clips: listen } = heard;
    const at = out.messages.findLastIndex(({ role }) => role === 'user');
    const isThere = out.messages.some((message) => message.role === 'toolResult' && message.toolCallId === id);
    if (at < 0 || !isThere) return;
    const found = await clips(listen);
    const { blocks, seconds, bytes } = found;
    if (blocks.length === 0) return;
    const message = out.messages[at]!;
    out.replace(at, { ...message, content: [...blocksOf(message), clipsLabel(found), ...blocks] } as Message);
    sent = { secs: seconds, clips: blocks.length, bytes };
    say(`audio attached: ${blocks.length} clips, ${seconds.toFixed(1)} s, ${bytes} bytes`);
  }

  /** At the very end, so that all before it stays as the provider has cached it. */
  async function attachCompact(out: Outgoing): Promise<void> {
    const last = out.messages.at(-1);
    const isReminder = last?.role === 'user' && last.lumivane?.nudge !== undefined;
    if (!last || (last.role === 'user' && !isReminder)) return;
    const { ok, text, chars, fullChars } = await client(
      async (engine) => compact.take() ?? (await project(engine)).compactL0({ lean: true }),
    );
    if (!ok || !text) return;
    if (isReminder)
      out.replace(out.messages.length - 1, { ...last, content: [...blocksOf(last), textBlock(text)] } as Message);
    else out.append({ role: 'user', content: [{ type: 'text', text }], timestamp: Date.now() });
    say(`compact L0 attached: ${chars}/${fullChars} chars${isReminder ? '' : ' (own message)'}`);
  }

  async function shortenHistory(out: Outgoing): Promise<void> {
    const { neutral, refs } = toNeutral(out.messages);
    if (!neutral.some(({ role }) => role === 'tool')) return;
    const { ok, view } = await client((engine) => engine.historyView(neutral, { keep: state.keep, apply: false }));
    if (!ok || !view) return;
    for (const [at, { results = [] }] of applyHistoryView(neutral, view).entries())
      for (const [place, result] of results.entries()) {
        const from = refs[at]?.[place];
        // A digest keeps only how a text begins: lyrics or settings that were read once would be lost.
        if (result === neutral[at]!.results?.[place] || from === undefined || !result.name.startsWith('tessik_'))
          continue;
        const content = [textBlock(JSON.stringify(result.result))];
        out.replace(from, { ...out.messages[from]!, content } as Message);
      }
  }

  /** The request's own copy of the conversation; null when there is nothing to change. */
  function beforeRequest(messages: readonly Message[], signal?: AbortSignal) {
    const ready = request.take();
    const isExpected = messages.length === expected.length && messages.every((one, at) => one === expected[at]);
    expected = [];
    return isExpected && ready ? ready : prepareRequest(messages, signal);
  }

  async function prepareRequest(messages: readonly Message[], signal?: AbortSignal) {
    if (described.size > 0) {
      const present = new Set(messages.flatMap((message) => (message.role === 'toolResult' ? message.toolCallId : [])));
      if (!described.isSubsetOf(present)) {
        specsStale = true;
        described.clear();
      }
    }
    await recent();
    const out = new Outgoing(messages);
    const system = messages.findIndex(({ role }) => role === 'system');
    if (state.active && state.stageText && system >= 0) {
      const content = `${textOf(messages[system]!)}\n\n${state.stageText}`;
      out.replace(system, { ...messages[system]!, content } as Message);
    }
    await attempt('audio', signal, () => attachClips(out));
    if (state.active && slim()) await attempt('compact L0', signal, () => attachCompact(out));
    await attempt('history view', signal, () => shortenHistory(out));
    return out.changed.size > 0 ? { messages: out.messages, changed: out.changed } : null;
  }

  /** What the model sees of a tool's reply. */
  async function view(tool: string, args: Record<string, unknown>, reply: unknown, callId?: string): Promise<unknown> {
    touched();
    try {
      const isRefresh = specsStale;
      const shown = await client(async (engine) => {
        const song = await project(engine);
        status.ask(song.stageStatus());
        if (state.active && slim()) compact.ask(song.compactL0({ lean: true }));
        return engine.view(tool, reply, {
          args: { ...args, ...(isRefresh && { refresh: true }) },
          round: `${turn()}-${seq}`,
          project: song.handle,
          ...(slim() && { lean: true }),
        });
      });
      if (!shown.ok) return reply;
      if (isRefresh) specsStale = false;
      if (callId && (tool === 'tessik_describe' || shown.healed)) described.add(callId);
      if (callId && shown.attach?.length) heard = { id: callId, clips: shown.attach };
      return 'forModel' in shown ? shown.forModel : reply;
    } catch (error) {
      say(`view failed: ${messageOf(error)}`);
      return reply;
    }
  }

  /** Notes that this turn works on the song. */
  function touched(): void {
    rotate();
    worked = true;
    heardAt = Number.NEGATIVE_INFINITY;
    for (const answer of [status, compact, request]) answer.forget();
  }

  function outcomeOf({ ok, decision, note }: RoundEnd, hasCalls: boolean): RoundOutcome {
    if (!ok || !decision) return NONE;
    const nudge = note?.text ? { nudge: note.text } : {};
    if (decision.decision === 'stage_done') {
      state.stage = undefined;
      heardAt = Number.NEGATIVE_INFINITY;
      for (const answer of [compact, request]) answer.forget();
      // Some providers refuse another request after a reply that nothing has answered.
      const isOver = !hasCalls && !note?.text;
      return isOver ? { action: 'end', stageDone: true } : { action: 'continue', stageDone: true, ...nudge };
    }
    if (decision.decision === 'stop') {
      const stop = decision.reason || decision.message || '';
      if (stopped) return { action: 'end', stop };
      stopped = true;
      return { action: 'continue', stop, nudge: stopReminder(stop) };
    }
    if (!note?.text) return NONE;
    if (hasCalls) return { action: 'continue', ...nudge };
    if (note.kind !== 'nudge' || nudges >= MAX_NUDGES) return NONE;
    nudges++;
    return { action: 'continue', ...nudge };
  }

  /** Decides after a reply and its calls whether the agent goes on. */
  async function afterRound(round: Round): Promise<RoundOutcome> {
    const { message, toolResults, messages } = round;
    seq++;
    rotate();
    if (!toolResults.some(({ toolCallId }) => toolCallId === heard?.id)) heard = undefined;
    if (!worked) return NONE;
    try {
      const { active, stage } = await sync();
      if (!active || !stage) return NONE;
      const reset = !rounded;
      rounded = true;
      const ending = client(async (engine) =>
        (await project(engine)).roundEnd(stage, `${turn()}-${seq}`, callsOf(round), {
          text: textOf(message, ''),
          reset,
        }),
      );
      if (messages && toolResults.length > 0 && !heard) {
        expected = [...messages];
        request.ask(prepareRequest(expected));
      }
      return outcomeOf(await ending, toolResults.length > 0);
    } catch (error) {
      say(`round_end failed: ${messageOf(error)}`);
      return NONE;
    }
  }

  /** The audio that the last request has carried, told once. */
  function takeAudio() {
    const taken = sent;
    sent = { secs: 0, clips: 0, bytes: 0 };
    return taken;
  }

  return { state, sync, recent, beforeRequest, declared, view, touched, afterRound, takeAudio };
}
