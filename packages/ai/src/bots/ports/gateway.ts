import type { AgentOptions, AgentTool, AgentEvent as LoopEvent, StreamFn } from '@earendil-works/pi-agent-core';
import type {
  BotCard,
  BotChatCard,
  BotConfig,
  BotRun,
  ChatGrants,
  MemoryEntry,
  OutboundDraft,
  SubEvent,
} from '@lumivane/core/bots';
import type { PermAction } from '../../guard/index.ts';
import type { Memories } from '../files/index.ts';

/** What judging a call may depend on besides its arguments. */
export interface ActionFacts {
  botId: string;
  chatId: string;
  runId: string;
  unattended: boolean;
  /** The run has read outside content. */
  tainted: boolean;
  /** The call comes from a subagent. */
  sub: boolean;
  /** Hosts that the chat may open without asking. */
  okHosts: ReadonlySet<string>;
  /** Whether the bot has put a web address together itself. */
  isComposed?(url: string): boolean;
  /** MCP servers that the run has used. */
  mcpUsed: ReadonlySet<string>;
}

export type ToolHooks = Required<Pick<AgentOptions, 'beforeToolCall' | 'afterToolCall'>>;

/** Streamed words of a subagent. `drop` counts the characters before them that are void, since their reply broke off. */
export interface SubText {
  t: 'delta';
  text: string;
  drop?: number;
}

/** What a run's tools are made from. */
export interface ToolsetContext {
  /** As it stands now: a run changes while it works. */
  run(): BotRun;
  bot: BotCard;
  config: BotConfig;
  /** Under this key the computer and the MCP servers know the conversation. */
  session: string;
  /** The conversation holds cards as they were when an earlier run read or wrote them. */
  hasReadCards?: boolean;
  signal: AbortSignal;
  /** What a call was judged to do, while it is carried out. */
  judged(callId: string): PermAction | undefined;
  /** For the agents that a tool starts: their calls pass the same gateway, but can't ask the owner. */
  subagent: {
    hooks: ToolHooks;
    /** Gives every call an id of its own. */
    stream: StreamFn;
    guard(tools: AgentTool[]): AgentTool[];
    /** Ends the run when its subagents only repeat themselves. */
    watch(event: LoopEvent): void;
    /** Shows the progress of the subagent that the call `parent` started. */
    report(parent: string, event: SubEvent | SubText): void;
  };
}

export interface Toolset {
  systemPrompt: string;
  /** What the system prompt tells of earlier chats. */
  memory?: MemoryEntry[];
  /** Where that comes from, as it stands now. */
  memories?: Memories;
  /** The connectors that the bot may use and that could not be reached. */
  unreached?: string[];
  tools: AgentTool[];
  /** Not offered, but there for a call that the owner allows now and was asked about when they were. */
  retired?: AgentTool[];
  /** What the call would do. Nothing for a call that nobody can judge; it is refused. */
  recordOf(
    tool: string,
    args: Record<string, unknown>,
    facts: ActionFacts,
  ): PermAction | undefined | Promise<PermAction | undefined>;
  /** For a call that stands for another one: that one, as its owner is to see it. */
  meant?(tool: string, args: Record<string, unknown>): { tool: string; args: Record<string, unknown> } | undefined;
}

export type ToolsetPort = (context: ToolsetContext) => Promise<Toolset>;

/** Why the gateway would ask: for what the call does, or because the run has read outside content. */
export type AskReason = 'risk' | 'taint';

export interface JudgeVerdict {
  decision: 'pass' | 'ask';
  /** The model's own decision, or why there is none. */
  outcome: 'pass' | 'ask' | 'too-long' | 'error' | 'timeout' | 'invalid' | 'no-model';
  reason?: string;
  /** Provider, a slash and id. */
  model?: string;
}

export interface GatewayCall {
  callId: string;
  tool: string;
  args: Record<string, unknown>;
  action: PermAction;
  sub: boolean;
}

export interface GatewayContext {
  run: BotRun;
  bot: BotCard;
  config: BotConfig;
  grants: ChatGrants;
  /** A small model's opinion, which never fails: without one it says "ask". */
  judge(why: AskReason): Promise<JudgeVerdict>;
}

/** `why` is a short word for the audit. */
export type GatewayDecision = { why: string; ruleId?: string } & (
  | { verdict: 'allow' }
  /** The run pauses until the owner has answered the card. For a subagent it is a refusal. */
  | { verdict: 'ask'; card: BotChatCard }
  /** The message waits for the owner, and the run goes on. */
  | { verdict: 'draft'; draft: OutboundDraft }
  /** `reason` is what the model reads. */
  | { verdict: 'refuse'; reason: string }
);

/** Decides what becomes of a call. A failure counts as a refusal. */
export type Gateway = (call: GatewayCall, context: GatewayContext) => Promise<GatewayDecision>;
