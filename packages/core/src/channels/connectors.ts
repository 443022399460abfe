import type { Rights } from './rights.ts';

/** An MCP server: one on the network when it has a `url`, else a program that speaks on its standard streams. */
export interface ServerRecord {
  command?: string;
  args?: string[];
  /** Laid over the application's own environment. */
  env?: Record<string, string>;
  cwd?: string;
  url?: string;
  type?: 'stdio' | 'http' | 'sse';
  headers?: Record<string, string>;
  /** Its id in the catalog of connectors. */
  connector?: string;
  auth?: 'oauth' | 'token';
}

/** `project` is a project's `.mcp.json`; `local` is what the user has set up for one project elsewhere. */
export type ServerSource = 'claude' | 'codex' | 'app' | 'project' | 'local';

export interface McpRow {
  name: string;
  source: ServerSource;
  /** The address, or the command line. */
  command: string;
  enabled: boolean;
  /** It has not answered yet; ask again. */
  connecting: boolean;
  tools: string[] | null;
  /** What the declarations of its tools cost. */
  tokens: number | null;
  error: string | null;
  needsAuth: boolean;
  loggedIn: boolean;
  /** The ways to sign in to it. */
  signIn: ('token' | 'browser')[];
  connector?: string;
}

/** Why the server could not be connected; null when it is. */
type Verdict = string | null;

export interface ConnectorRequests {
  /** Only a probe starts servers. */
  'mcp:list': (probe?: boolean) => McpRow[];
  'mcp:toggle': (name: string, on: boolean) => void;
  /** Holds `env` and `headers` as the user typed them, keys included. */
  'mcp:get': (name: string) => ServerRecord | null;
  'mcp:save': (name: string, record: ServerRecord, oldName?: string) => void;
  'mcp:remove': (name: string) => void;
  'mcp:importJson': (text: string, name?: string) => string[];
  'mcp:login': (name: string) => Verdict;
  'mcp:cancelLogin': () => void;
  'mcp:setToken': (name: string, token: string) => Verdict;
  'mcp:logout': (name: string) => void;
  'mcp:restart': (name: string) => Verdict;
}

export const rights: Rights<ConnectorRequests> = {
  'mcp:list': 'view',
  'mcp:toggle': 'approve',
  'mcp:get': 'view',
  'mcp:save': 'approve',
  'mcp:remove': 'approve',
  'mcp:importJson': 'approve',
  'mcp:login': 'approve',
  'mcp:cancelLogin': 'operate',
  'mcp:setToken': 'approve',
  'mcp:logout': 'approve',
  'mcp:restart': 'approve',
};
