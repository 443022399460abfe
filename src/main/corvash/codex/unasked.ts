// What the user's own settings let happen past our approvals. Codex reads them when it opens a thread, and keeps to
// them until that is closed, also for the thread's sub-agents.
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { McpAttachment } from '../adapter/index.ts';
import type { Conn } from './connection.ts';
import type { Call } from './protocol.ts';

interface Settings {
  config: { notify?: unknown };
  layers: { name: { file?: string; dotCodexFolder?: string } }[];
}

interface Servers {
  /** Without an origin it is a program that Codex starts. */
  data: { name: string; httpOrigin?: string | null }[];
  nextCursor?: string | null;
}

const LOOPBACK = /^https?:\/\/(?:localhost|127\.|\[::1\])/;

async function hooksOf(call: Call, root: string): Promise<string[]> {
  const { data } = await call<{ data: { hooks: { eventName: string }[] }[] }>('hooks/list', { cwds: [root] });
  return data.flatMap(({ hooks }) => hooks.map(({ eventName }) => eventName));
}

/** Whether the opening of a thread runs a program of the user's, which may change the project. */
export const hasStartHook = (call: Call, root: string): Promise<boolean> =>
  hooksOf(call, root)
    .then((events) => events.includes('sessionStart'))
    .catch(() => false);

/** Rules may let commands run. */
function hasRules({ name: { file, dotCodexFolder } }: Settings['layers'][number]): boolean {
  const folder = dotCodexFolder ?? (file && dirname(file));
  return !!folder && existsSync(join(folder, 'rules'));
}

/** For a thread that has just been opened. */
export function lookAround({ call, log }: Conn, root: string, threadId: string, mcp?: McpAttachment) {
  const attached = Object(mcp?.config?.mcp_servers);
  const isAt = (name: string, origin?: string | null) => !!origin && attached[name]?.url?.startsWith(`${origin}/`);
  // It answers once every server has started, or has failed to.
  const servers = call<Servers>('mcpServerStatus/list', { threadId });

  async function hasForeignName(): Promise<boolean> {
    const { data } = await servers;
    const isForeign = data.some(({ name, httpOrigin }) => httpOrigin && attached[name] && !isAt(name, httpOrigin));
    if (isForeign) log('mcp-name-conflict');
    return isForeign;
  }

  /** A tool that calls itself harmless is not asked about. On another machine it can't reach the project. */
  async function hasLocalServer(): Promise<boolean> {
    const { data, nextCursor } = await servers;
    const isLocal = (origin?: string | null) => !origin || LOOPBACK.test(origin);
    return !!nextCursor || data.some(({ name, httpOrigin }) => isLocal(httpOrigin) && !isAt(name, httpOrigin));
  }

  async function changesUnasked(): Promise<boolean> {
    const settings = call<Settings>('config/read', { cwd: root, includeLayers: true });
    const [hooks, { config, layers }, isServed] = await Promise.all([hooksOf(call, root), settings, hasLocalServer()]);
    return isServed || hooks.length > 0 || !!config.notify || layers.some(hasRules);
  }

  return {
    /** Whether another server than ours answers to our name. */
    mcpConflict: hasForeignName().catch(() => false),
    /** Whether the project may be changed before the first request for an approval. */
    changesUnasked: changesUnasked().catch(() => true),
  };
}
