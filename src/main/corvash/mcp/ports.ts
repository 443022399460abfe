import type { CardAnswer } from '@lumivane/ai/guard';
import type { McpContent } from '@lumivane/ai/mcp-tools';

export type Args = Record<string, unknown>;

export interface McpToolDef {
  name: string;
  description: string;
  inputSchema: object;
  label?: string;
  /** Whether it calls `approve` itself. For a writing tool that says false the endpoint asks beforehand. */
  writes?: boolean;
}

/** Bound to one project and one turn. It sees to its own approval. */
export interface ProjectMcpTool extends McpToolDef {
  execute(args: Args, signal: AbortSignal): Promise<McpContent[]>;
}

export interface McpApproveCard {
  tool: string;
  title: string;
  detail: string;
}

export interface McpGateCard extends McpApproveCard {
  /** Shown whatever was allowed before, and without the choice that allows the rest of the chat. */
  hard?: boolean;
}

export type McpGateAnswer = CardAnswer;

export interface McpCallCtx {
  /** These two come from the token alone. */
  sid: string;
  cwd: string;
  name: string;
  args: Args;
  signal: AbortSignal;
  /** To be awaited before each write; throws when refused. With `ask` the user is asked even if the shell has asked. */
  approve(card: Pick<McpApproveCard, 'title' | 'detail'>, ask: boolean): Promise<void>;
}

export interface McpDeps {
  /** Asked anew at every request. */
  tools(): McpToolDef[];
  call(context: McpCallCtx): Promise<McpContent[]>;
  /** Denies when nobody can be asked. Withdraws the card and resolves when the signal aborts. */
  gate(sid: string, card: McpGateCard, signal: AbortSignal): Promise<McpGateAnswer>;
  /** Sees the texts of each result. True withholds it. */
  outbound?(sid: string, texts: string[]): unknown;
  /** Hears tool names, durations and error codes, nothing else. */
  log?(...parts: unknown[]): void;
  allowedOrigins?: string[];
  version?: string;
  now?(): number;
}
