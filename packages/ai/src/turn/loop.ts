import { Agent, type AgentOptions, type AgentTool, type StreamFn } from '@earendil-works/pi-agent-core';
import {
  type Api,
  cleanupSessionResources,
  getCurrentSystemMessage,
  type Model,
  normalizeContext,
} from '@earendil-works/pi-ai';
import type { AgentErrorEvent, AgentEvent, SteerMode, ThinkingLevel, Usage } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import {
  type CompactionPorts,
  compactionHook,
  compactRequests,
  isOverflow,
  type SummaryRequest,
} from '../compaction/index.ts';
import { openaiAudioPayload } from '../hearing/index.ts';
import {
  type AssistantMessage,
  hashText,
  type Message,
  type PhoneTiming,
  type UserMessage,
  userMessage,
} from '../messages/index.ts';
import { usageOf } from '../metrics/index.ts';
import { llmMessages, setSystemPrompt } from './history.ts';
import { cardEvent, createProgress } from './progress.ts';
import { createRequestProbe } from './request-probe.ts';
import { createSteering } from './steering.ts';
import { createStreamGuard, type GuardSetting, ownReply } from './stream-guard.ts';
import { createTieredFolding } from './tiered-folding.ts';
import { createToolComparison } from './tool-comparison.ts';
import { createTurnRules } from './turn-rules.ts';

/** The id under which providers know a conversation. It goes into headers, and tells nothing of the library. */
export const wireSessionId = (sid: string): string => `lumivane-${hashText(sid)}`;

/** What a request carries besides the conversation. */
export interface LoopSetup {
  model: Model<Api>;
  thinkingLevel: ThinkingLevel;
  systemPrompt: string;
  tools: AgentTool[];
}

export interface LoopOptions {
  /** The conversation, or any other id that only this loop has. */
  sid: string;
  stream: StreamFn;
  /** With `off`, requests go out once and unwatched. */
  guard?: GuardSetting | 'off';
  compaction?: Pick<CompactionPorts, 'enabled' | 'tiered' | 'cap' | 'todos'>;
  /** Seconds of sound that the last request has carried. */
  audioSecs?(): number;
  /** Asked in order between two requests; the first answer counts. The turn rules come after them. */
  finishTurn?: NonNullable<AgentOptions['finishTurn']>[];
  /** Called between two requests of a run; what it gives replaces the tools for the rest of the run. */
  nextTools?(tools: readonly AgentTool[]): Promise<AgentTool[] | undefined>;
  /** The copy of the conversation that one request is to carry; null for the conversation as it is. */
  view?(messages: readonly Message[], signal?: AbortSignal): Promise<Message[] | null>;
  /** Asked about each call that the turn rules let pass. */
  beforeToolCall?: AgentOptions['beforeToolCall'];
  afterToolCall?: AgentOptions['afterToolCall'];
  /** Where the time of a phone tool's call went; asked once, at its end. */
  phoneTiming?(call: string): PhoneTiming | undefined;
  /** Runs the calls of a reply one after another. */
  sequential?: boolean;
  /** Gets all events but `run_metrics` and `done`, which are for the caller of `run` to send. */
  emit(event: AgentEvent): void;
  errorEvent(raw: string): AgentErrorEvent;
  isSubscription(provider: string): boolean;
  /** Hears what was paid beside the replies: for summaries of the history, and for attempts that broke off. */
  spent?(usage: Usage): void;
  log(...parts: unknown[]): void;
}

export interface Loop {
  agent: Agent;
  /** Takes effect with the next run; the conversation stays. */
  refresh(setup: LoopSetup): void;
  /** Replaces the conversation; the system prompt and the tools stay. */
  load(messages: Message[]): void;
  /** Runs one turn to its end. A model's failure is an `error` event, not a rejection. */
  run(...messages: UserMessage[]): Promise<void>;
  /** The same without a new message, for a conversation whose last message waits for a reply. */
  proceed(): Promise<void>;
  /** False when no turn runs. With `cut`, the request in flight gives way to it at once. */
  steer(id: string, message: UserMessage, mode: SteerMode, cut?: boolean): boolean;
  unqueue(id: string): boolean;
  /** Whether an interjection waits. */
  pending(): boolean;
  /** Another reply takes the place of this one, which has just ended, so that nobody needs to see it. */
  withdraws(reply: AssistantMessage): boolean;
  stop(): void;
  dispose(): void;
}

/** An agent with all that keeps its turns healthy: stream guard, steering, turn rules, compaction and measurements. */
export function createLoop(setup: LoopSetup, options: LoopOptions): Loop {
  const { sid, stream, emit, log } = options;
  const sessionId = wireSessionId(sid);
  const pending = () => steering.pending();
  const resending = (attempt: number, max: number) => emit({ type: 'reconnecting', attempt, max });
  function paid(reply: AssistantMessage): void {
    const usage = usageOf(reply, options.isSubscription(reply.provider));
    if (usage) options.spent?.(usage);
  }
  const guarded = (ports?: { pending: typeof pending }) =>
    options.guard === 'off'
      ? undefined
      : createStreamGuard(stream, { ...ports, resending, replaced: paid, log, idle: options.guard });
  const guard = guarded({ pending });
  const rules = createTurnRules({
    agent: () => agent,
    pending,
    givesUp: () => emit(options.errorEvent(tx('模型的回复到了长度上限还没写完。请缩短内容，或换一个模型'))),
  });
  const probe = createRequestProbe({ net: 'node' });
  const progress = createProgress(emit);
  /** An overflow is held back once in a turn, to be cured by compaction. */
  let overflow: 'none' | 'held' | 'retried' = 'none';
  let stopped = false;

  async function summarize({ system, prompt, maxTokens, signal }: SummaryRequest): Promise<AssistantMessage> {
    const { model } = agent.state;
    const context = normalizeContext({ systemPrompt: system, messages: [userMessage(prompt)] });
    const limit = Math.min(maxTokens, model.maxTokens || maxTokens);
    const events = await (guarded()?.streamFn ?? stream)(model, context, { maxTokens: limit, signal });
    const summary = await events.result();
    paid(summary);
    return summary;
  }

  const compaction: CompactionPorts = {
    enabled: () => false,
    ...options.compaction,
    sid,
    summarize,
    log,
    card: (card) => emit(cardEvent(card)),
    commit(messages) {
      agent.state.messages = messages;
    },
  };
  const folding = createTieredFolding(compaction);
  const comparison = createToolComparison();

  const agent: Agent = new Agent({
    initialState: setup,
    sessionId,
    streamFn(...request) {
      const answer = folding.answer();
      return answer ? ownReply(request, answer) : (guard?.streamFn ?? stream)(...request);
    },
    async transformContext(messages, signal) {
      const history = folding.view() ?? messages;
      // What fails here would end the run without a reply, and a request that was given up says so itself.
      return (await options.view?.(history, signal).catch(() => null)) ?? history;
    },
    async prepareNextTurnWithContext({ context }) {
      const tools = await options.nextTools?.(context.tools ?? []).catch(() => undefined);
      return { context: tools ? { ...context, tools } : comparison.spare(context) };
    },
    convertToLlm: (messages) => llmMessages(messages, agent.state.model),
    toolExecution: options.sequential ? 'sequential' : 'parallel',
    identity: { attribution: null },
    beforeToolCall: async (call, signal) =>
      (await rules.beforeToolCall(call)) ?? options.beforeToolCall?.(call, signal),
    afterToolCall: options.afterToolCall,
    async finishTurn(turn, signal) {
      for (const hook of options.finishTurn ?? []) {
        const decision = await hook(turn, signal);
        if (decision) return decision;
      }
      return rules.finishTurn(turn);
    },
    onPayload(body, model) {
      const sent = model.api === 'openai-completions' ? openaiAudioPayload(body) : body;
      probe.onPayload(sent);
      return sent === body ? undefined : sent;
    },
    prepareRequest: comparison.before(folding.before(compactionHook(compaction))),
  });
  comparison.made(agent);
  const steering = createSteering(agent);

  function onReply(reply: AssistantMessage): void {
    const { stopReason, errorMessage = '', content, provider, lumivane } = reply;
    const blocks = content.map((block) => block.type).join('+') || 'empty';
    log('reply-end', stopReason, blocks, ...(errorMessage ? [`error=${errorMessage.slice(0, 400)}`] : []));
    if (stopReason !== 'error') {
      const counted = usageOf(reply, options.isSubscription(provider));
      const audioSecs = options.audioSecs?.();
      const usage = counted && { ...counted, ...(audioSecs && { audioSecs }) };
      const { ms, ttft = 0 } = lumivane?.t ?? {};
      emit({
        type: 'assistant_end',
        stopReason,
        ...(usage && { usage }),
        ...(ms !== undefined && { t: { ms, ttft } }),
      });
    } else if (overflow === 'none' && options.compaction?.enabled() && isOverflow(reply)) overflow = 'held';
    else emit(options.errorEvent(errorMessage));
  }

  agent.subscribe((event) => {
    // What a listener throws would end the run as a failure of the model.
    try {
      const isPhoneCall = event.type === 'tool_execution_end' && event.toolName.startsWith('phone_');
      const timing = isPhoneCall ? options.phoneTiming?.(event.toolCallId) : undefined;
      if (isPhoneCall && timing) probe.toolTiming(event.toolCallId, timing);
      probe.event(event);
      progress(event, timing);
      if (event.type !== 'message_end') return;
      if (event.message.role === 'assistant') onReply(event.message);
      const id = steering.injected(event.message);
      if (id !== undefined) emit({ type: 'injected', id });
    } catch (error) {
      log('event-failed', event.type, String(error).slice(0, 200));
    }
  });

  async function retryAfterOverflow(): Promise<void> {
    if (overflow !== 'held' || stopped) return;
    overflow = 'retried';
    log('overflow-retry');
    const { messages } = agent.state;
    if (messages.at(-1)?.role === 'assistant') agent.state.messages = messages.slice(0, -1);
    compactRequests.set(sid, {});
    await agent.continue();
  }

  async function turn(start: () => Promise<void>): Promise<void> {
    overflow = 'none';
    stopped = false;
    guard?.newRun();
    rules.reset();
    try {
      await start();
      await retryAfterOverflow();
    } finally {
      steering.clear();
      compactRequests.delete(sid);
      log('turn-end');
    }
  }

  function stop(): void {
    stopped = true;
    steering.clear();
    agent.abort();
  }

  return {
    agent,
    refresh({ model, thinkingLevel, tools, systemPrompt }) {
      Object.assign(agent.state, { model, thinkingLevel, tools });
      setSystemPrompt(agent, systemPrompt);
    },
    load(messages) {
      const [first, ...others] = agent.state.messages.filter(({ role }) => role === 'system');
      // What stays the same object isn't compared again.
      const system = others.length > 0 ? getCurrentSystemMessage(agent.state.messages) : first;
      agent.state.messages = system ? [system, ...messages] : messages;
    },
    run: (...messages) => turn(() => comparison.start(agent, () => agent.prompt(messages))),
    proceed: () => turn(() => comparison.start(agent, () => agent.continue(), true)),
    steer(id, message, mode, cut) {
      const taken = steering.add(id, message, mode);
      if (taken && mode === 'steer') guard?.interjected(cut);
      return taken;
    },
    unqueue: steering.remove,
    pending,
    withdraws: (reply) => (reply.stopReason === 'error' && overflow === 'held') || rules.withdraws(reply),
    stop,
    dispose() {
      stop();
      cleanupSessionResources(sessionId);
    },
  };
}
