import type { AgentTool, AgentToolResult } from '@earendil-works/pi-agent-core';
import type { BotTodo, FileCard, MemoryEntry } from '@lumivane/core/bots';
import type { ActionTarget, DesktopAct, PageAct, PermAction, PermEffect, ToolBinding } from '../../guard/index.ts';
import type { ActionFacts, Provenance } from '../ports/index.ts';
import type { ProposalRequest } from '../proposals/index.ts';
import type { Source } from '../taint/index.ts';

export type Args = Record<string, unknown>;

/** What the engine reads of a result, besides its content. */
export interface ResultDetails {
  /** Ends the step with a card for the owner. */
  pause?: ProposalRequest;
  library?: { touched: string[]; provenance: Provenance };
  memory?: MemoryEntry[];
  /** Where the text comes from, if the call doesn't tell; null for the host's own words. */
  source?: Source | null;
  /** Addresses that a search found. */
  urls?: string[];
  todos?: BotTodo[];
  widget?: unknown;
  /** Stands in the chat from now on. */
  card?: FileCard;
}

type Judged = Partial<Omit<PermAction, 'tool' | 'key'>>;

/** How a tool that only this engine has is judged. */
export interface OwnBinding {
  family: 'own';
  effect: PermEffect;
  /** Low, unless it says otherwise. */
  risk?: PermAction['risk'];
  target?(args: Args): ActionTarget;
  /** For a tool whose calls differ: what holds for this one instead. */
  judge?(args: Args, facts: ActionFacts): Judged | Promise<Judged>;
}

/** Judged by what stands on the bot's screen. */
export interface PageBinding {
  family: 'page';
  act: PageAct;
}

/** Judged by what another program shows. */
export interface DesktopBinding {
  family: 'desktop';
  act: DesktopAct;
}

/** Judged by what the phone's background screen shows. */
export interface PhoneBinding {
  family: 'phone';
}

export interface Reply {
  text: string;
  details?: ResultDetails;
  images?: { data: string; mimeType: string }[];
}

export interface CallContext {
  id: string;
  signal: AbortSignal | undefined;
  progress(text: string): void;
}

/** What a call is judged as, and what the owner is shown of it. */
export interface MeantCall {
  tool: string;
  args: Args;
  binding: ToolBinding;
}

export interface BotTool {
  tool: AgentTool;
  binding: ToolBinding | OwnBinding | PageBinding | DesktopBinding | PhoneBinding;
  /** For a tool that calls others: the call that this one stands for. Nothing when there is no such call. */
  meant?(args: Args): MeantCall | undefined;
  /** What its arguments stand for, where its card would else show bare ids. */
  about?(args: Args): Promise<string>;
  /** For tools of connectors, of which the model is offered either each or the pair that stands for all. */
  form?: 'each' | 'pair';
}

type Declaration = Pick<AgentTool, 'name' | 'label' | 'description'> & { parameters: object };

const contentOf = ({ text, images = [] }: Reply): AgentToolResult<ResultDetails | undefined>['content'] => [
  { type: 'text', text },
  ...images.map((image) => ({ type: 'image' as const, ...image })),
];

export function botTool<Input extends object = Args>(
  declaration: Declaration,
  binding: BotTool['binding'],
  run: (args: Input, call: CallContext) => Promise<string | Reply> | string | Reply,
): BotTool {
  return {
    binding,
    tool: {
      ...(declaration as AgentTool),
      executionMode: 'sequential',
      async execute(id, args, signal, update) {
        const progress = (text: string) => update?.({ content: [{ type: 'text', text }], details: undefined });
        const answer = await run((args ?? {}) as Input, { id, signal, progress });
        const reply = typeof answer === 'string' ? { text: answer } : answer;
        return { content: contentOf(reply), details: reply.details };
      },
    },
  };
}
