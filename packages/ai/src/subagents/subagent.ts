import type { AgentTool } from '@earendil-works/pi-agent-core';
import type { AgentEvent, RunMetrics, SubEvent, ThinkingLevel } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { hashText, textOf, toolCallsOf, userMessage } from '../messages/index.ts';
import { runMetrics } from '../metrics/index.ts';
import { createLoop, type Loop, type LoopOptions, type LoopSetup } from '../turn/index.ts';
import type { AgentDef } from './agent-types.ts';
import { roleSections } from './role.ts';

/** A git working copy that belongs to one subagent. */
export interface Worktree {
  /** The project's folder within it. */
  root: string;
  branch: string;
  changed(): Promise<string[]>;
  /** Removes the copy unless it holds work, and says which in words for the model. */
  finish(): Promise<{ kept: boolean; note: string }>;
}

export interface ToolRequest {
  /** That of the subagent's loop. */
  id: string;
  root?: string;
  /** The workflow run that it works for. */
  run?: string;
  /** Runs each of its commands, once that is approved. */
  shell?<T>(command: () => Promise<T>, signal?: AbortSignal): Promise<T>;
  readOnly?: boolean;
  /** The conversation does not wait for it. */
  background?: boolean;
  allow?: string[];
}

/** What a conversation gives to the subagents that work for it. */
export interface TaskCtx
  extends Pick<
    LoopOptions,
    'stream' | 'guard' | 'errorEvent' | 'isSubscription' | 'log' | 'beforeToolCall' | 'afterToolCall' | 'phoneTiming'
  > {
  /** The conversation's wire session id. */
  sessionId: string;
  agents: AgentDef[];
  /** A model that can't be found is the conversation's own. */
  model(spec?: string, effort?: string): Promise<{ model: LoopSetup['model']; thinkingLevel: ThinkingLevel }>;
  systemPrompt(root?: string): string;
  tools(label: string, request: ToolRequest): Promise<AgentTool[]>;
  /** Null where there can be none. */
  worktree(id: string): Promise<Worktree | null>;
  /** A subagent's run is over; `id` is that of its loop. */
  ended?(id: string): void;
}

export interface SubagentSpec extends Pick<ToolRequest, 'run' | 'shell' | 'readOnly' | 'background'> {
  id: string;
  /** Stands before the titles of its cards. */
  label: string;
  def: AgentDef;
  /** In place of the type's. */
  model?: string;
  worktree?: Worktree | null;
  extraTools?: AgentTool[];
  emit(event: SubEvent): void;
}

export interface SubOutcome {
  /** Its last reply, if that was a finished one. */
  text: string;
  error?: string;
  stopped: boolean;
  metrics: RunMetrics;
}

export interface Subagent {
  loop: Loop;
  /** Never rejects. A further run goes on with the history of the earlier ones. */
  run(prompt: string, signal: AbortSignal): Promise<SubOutcome>;
}

/** Many subagents may stream at once, and nobody reads along word by word. */
const TEXT_BATCH_MS = 120;

export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** Fit for a branch's name, and unlike the ids of earlier starts of the application. */
export const newSubId = (): string => hashText(`${Date.now()} ${Math.random()}`).slice(0, 8);

export function findAgent(agents: AgentDef[], name = 'general'): AgentDef {
  const def = agents.find((agent) => agent.name === name);
  if (def) return def;
  const known = agents.map((agent) => agent.name).join(', ');
  throw new Error(
    mt(`没有叫 ${name} 的子 agent 类型。可用的有：${known}`, `There is no subagent type ${name}. Available: ${known}`),
  );
}

function createProgress(emit: (event: SubEvent) => void) {
  let text = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    if (text) emit({ type: 'delta', text });
    text = '';
  }
  function show(event: AgentEvent): void {
    if (event.type === 'delta') {
      text += event.text;
      timer ??= setTimeout(flush, TEXT_BATCH_MS);
      return;
    }
    flush();
    if (event.type === 'tool_start' || event.type === 'tool_end' || event.type === 'retract') emit(event);
    else if (event.type === 'assistant_end' && event.usage) emit({ type: 'usage', usage: event.usage });
  }
  return { show, flush };
}

export async function createSubagent(ctx: TaskCtx, spec: SubagentSpec): Promise<Subagent> {
  const { def, worktree, run, shell, background } = spec;
  const id = `${ctx.sessionId}#${spec.id}`;
  const root = worktree?.root;
  const readOnly = Boolean(spec.readOnly || def.readOnly);
  const tools = await ctx.tools(spec.label, { id, root, run, shell, readOnly, background, allow: def.tools });
  const progress = createProgress(spec.emit);
  let error: string | undefined;

  const loop = createLoop(
    {
      ...(await ctx.model(spec.model ?? def.model, def.effort)),
      systemPrompt: [ctx.systemPrompt(root), ...roleSections(def, readOnly, worktree?.branch)].join('\n\n').trim(),
      tools: [...tools, ...(spec.extraTools ?? [])],
    },
    {
      sid: id,
      stream: ctx.stream,
      guard: ctx.guard,
      errorEvent: ctx.errorEvent,
      isSubscription: ctx.isSubscription,
      beforeToolCall: ctx.beforeToolCall,
      afterToolCall: ctx.afterToolCall,
      phoneTiming: ctx.phoneTiming,
      compaction: { enabled: () => true },
      spent: (usage) => spec.emit({ type: 'usage', usage }),
      log: (...parts) => ctx.log(`sub=${spec.id}`, ...parts),
      emit(event) {
        if (event.type === 'error') error = event.message;
        progress.show(event);
      },
    },
  );

  return {
    loop,
    async run(prompt, signal) {
      const message = userMessage(prompt);
      error = undefined;
      signal.addEventListener('abort', loop.stop);
      try {
        if (!signal.aborted) await loop.run(message);
      } catch (thrown) {
        error = errorText(thrown);
      }
      signal.removeEventListener('abort', loop.stop);
      progress.flush();
      loop.dispose();
      ctx.ended?.(id);

      const stopped = signal.aborted;
      const { messages } = loop.agent.state;
      const last = messages.at(-1);
      const isReport = last?.role === 'assistant' && toolCallsOf(last).length === 0 && !stopped && !error;
      return {
        text: isReport ? textOf(last).trim() : '',
        error: stopped ? undefined : error,
        stopped,
        metrics: runMetrics(messages, { since: message.timestamp, endedAt: Date.now() }),
      };
    },
  };
}
