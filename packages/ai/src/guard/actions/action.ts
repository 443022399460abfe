import { hashText } from '../../messages/index.ts';
import type { PageFacts, PagePort } from './page-port.ts';

export type Input = Record<string, unknown>;

export type PermEffect =
  | 'read_local'
  | 'read_external'
  | 'write_workspace'
  | 'write_app'
  | 'delete'
  | 'exec_sandboxed'
  | 'exec_net'
  | 'exec_unsandboxed'
  | 'download'
  | 'browser_view'
  | 'browser_open'
  | 'browser_interact'
  | 'browser_commit'
  | 'desktop_view'
  | 'desktop_interact'
  | 'desktop_commit'
  | 'desktop_screen'
  | 'desktop_pointer'
  | 'mcp_read'
  | 'mcp_write'
  | 'outbound_message'
  | 'network_private'
  | 'memory_write'
  | 'spawn'
  /** Hands coding work in a project to an agent of the user's. */
  | 'delegate'
  | 'bot_admin'
  | 'secret'
  | 'payment'
  | 'security_setting'
  | 'persistence'
  /** The system's own bookkeeping, which no rule matches. */
  | 'internal';

export interface ActionTarget {
  /** Absolute with forward slashes, or as written when it cannot be made so. */
  path?: string;
  outside?: boolean;
  set?: string;
  setName?: string;
  url?: string;
  host?: string;
  hosts?: string[];
  /** The address is of the model's own making, so it may carry out what the model knows. */
  composed?: true;
  command?: string;
  segments?: string[];
  opaque?: boolean;
  mcp?: { server: string; tool: string };
  to?: string[];
  app?: string;
  /** Of an action that reaches from one program into another. */
  apps?: string[];
  /** One line on what is clicked, typed or shown. */
  element?: string;
  steps?: string[];
  /** The steps as people say them. */
  words?: string;
  /** A phone app's package id. */
  appId?: string;
}

/** What a call would do, in terms that a person and a rule can judge. */
export interface PermAction {
  tool: string;
  effect: PermEffect;
  /** `floor` needs the owner's confirmation every time: no rule, grant or earlier answer covers it. */
  risk: 'low' | 'medium' | 'high' | 'floor';
  target?: ActionTarget;
  /** What the owner must know besides, such as to whom it goes. */
  about?: string;
  reversible: boolean;
  leavesComputer: boolean;
  /** Risky once the run has read outside content. */
  taintSensitive: boolean;
  /** Denials and grants are remembered under it. */
  family: string;
  /** Only where a chat-wide grant may allow later calls of the same kind. */
  grantKey?: string;
  /** Equal for the same tool and input, and the same thing that it would touch; different otherwise. */
  key: string;
  /** Why nobody can carry it out as it stands, for the model. Such a call is to be refused. */
  refusal?: string;
  /** Differs with what stands around the thing that is pressed. An answer on a card holds for no other. */
  around?: string;
  /** What a page showed when the call was judged. Whoever acts on the page looks again. */
  seen?: PageFacts;
}

/** A bot's own folder and the one that all bots share. */
export interface BotRoots {
  own: string;
  shared?: string;
  /** Whether they lie on a Windows computer, whose paths and commands mean something else. */
  windows: boolean;
}

export interface ClassifyContext {
  botId?: string;
  chatId?: string;
  runId?: string;
  /** The call comes from a subagent. */
  sub?: boolean;
  /** Nobody is watching the run. */
  unattended?: boolean;
  /** The run has read outside content. */
  tainted?: boolean;
  /** What this computer's command sandbox can do. */
  caps: { confineWrites: boolean; blockNetwork: boolean };
  roots: BotRoots;
  /** Hosts that the chat already trusts. */
  okHosts: ReadonlySet<string>;
  /** Whether neither the user nor anybody whom the run has read has written this web address. */
  isComposed?(url: string): boolean;
  /** MCP servers already used in this run. */
  mcpUsed: ReadonlySet<string>;
  resolveSet?(nameOrId: string): { id: string; name: string } | null;
  /** The run's browser. A subagent has none. */
  page?: PagePort;
}

export type Classification = Pick<PermAction, 'effect' | 'risk' | 'family'> & Partial<Omit<PermAction, 'tool' | 'key'>>;

export const IRREVERSIBLE_SENDING = { reversible: false, leavesComputer: true, taintSensitive: true };

const sortedKeys = (_: string, value: unknown) =>
  value && typeof value === 'object' && !Array.isArray(value)
    ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
    : value;

export const keyOfCall = (tool: string, input: unknown): string => hashText(JSON.stringify([tool, input], sortedKeys));

export const actionOf = (tool: string, input: unknown, classification: Classification): PermAction => ({
  tool,
  reversible: true,
  leavesComputer: false,
  taintSensitive: false,
  ...classification,
  key: keyOfCall(tool, input),
});

/** One host as `host`, and any number as `hosts`. */
export const hostFields = (hosts: string[]): ActionTarget => ({
  ...(hosts.length === 1 && { host: hosts[0] }),
  ...(hosts.length > 0 && { hosts }),
});
