// What the user's own settings let happen past our approvals. Codex reads them when it opens a thread, and keeps to
// them until that is closed, also for the thread's sub-agents.
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { mt } from '@lumivane/core/i18n';
import type { McpAttachment } from '../adapter/index.ts';
import type { Conn } from './connection.ts';
import type { Call, OpenedThread } from './protocol.ts';

interface Settings {
  config: { notify?: unknown };
  layers: {
    name: { file?: string; dotCodexFolder?: string };
    config?: { mcp_servers?: Record<string, { command?: string }>; plugins?: object };
  }[];
}

interface Servers {
  /** Without an origin it is a program that Codex starts. */
  data: { name: string; httpOrigin?: string | null }[];
  nextCursor?: string | null;
}

/** Without encryption it may well be this machine, by whatever name. */
const FAR = /^https:\/\/(?!localhost\b|127\.|\[)/;

const ACTING = ['apps', 'plugins', 'hooks', 'browser_use', 'computer_use'];

const settingsOf = (call: Call, root: string) => call<Settings>('config/read', { cwd: root, includeLayers: true });

async function hasHooks(call: Call, root: string): Promise<boolean> {
  const { data } = await call<{ data: { hooks: object[] }[] }>('hooks/list', { cwds: [root] });
  return data.some(({ hooks }) => hooks.length > 0);
}

/**
 * Whether the opening of a thread starts a program of the user's, which may change the project. It also puts a project's
 * own settings in force that were not so far.
 */
export const startsServers = (call: Call, root: string): Promise<boolean> =>
  settingsOf(call, root)
    .then(({ layers }) =>
      layers.some(
        ({ config: { mcp_servers = {}, plugins = {} } = {} }) =>
          Object.keys(plugins).length > 0 || Object.values(mcp_servers).some(({ command }) => command),
      ),
    )
    .catch(() => true);

/** Rules may let commands run. */
function hasRules({ name: { file, dotCodexFolder } }: Settings['layers'][number]): boolean {
  const folder = dotCodexFolder ?? (file && dirname(file));
  return !!folder && existsSync(join(folder, 'rules'));
}

/**
 * The settings of a thread that may only look: without what acts outside the sandbox and is not asked about. Fails where
 * the user's rules let commands do so, since nothing turns them off.
 */
export async function lookingOnly(call: Call, root: string) {
  const { layers } = await settingsOf(call, root);
  if (layers.some(hasRules))
    throw new Error(
      mt(
        'Codex 自己的规则允许一些命令直接运行，只读任务里也拦不住。请换 Lumivane 的引擎',
        "Codex's own rules let commands run, and nothing stops them in a read-only task; choose a Lumivane engine",
      ),
    );
  const servers = layers.flatMap(({ config }) => Object.keys(config?.mcp_servers ?? {}));
  return {
    servers: Object.fromEntries(servers.map((name) => [name, { enabled: false }])),
    features: Object.fromEntries(ACTING.map((name) => [`features.${name}`, false])),
  };
}

/** For a thread that has just been opened. An administrator may have set another policy than ours. */
export function lookAround({ call, log }: Conn, root: string, opened: OpenedThread, mcp?: McpAttachment) {
  const { thread, approvalPolicy } = opened;
  const attached = Object(mcp?.config?.mcp_servers);
  const isAt = (name: string, origin?: string | null) => !!origin && attached[name]?.url?.startsWith(`${origin}/`);
  // It answers once every server has started, or has failed to.
  const servers = call<Servers>('mcpServerStatus/list', { threadId: thread?.id });

  async function hasForeignName(): Promise<boolean> {
    const { data } = await servers;
    const isForeign = data.some(({ name, httpOrigin }) => httpOrigin && attached[name] && !isAt(name, httpOrigin));
    if (isForeign) log('mcp-name-conflict');
    return isForeign;
  }

  /** A tool that calls itself harmless is not asked about. On another machine it can't reach the project. */
  async function hasLocalServer(): Promise<boolean> {
    const { data, nextCursor } = await servers;
    return !!nextCursor || data.some(({ name, httpOrigin }) => !FAR.test(httpOrigin ?? '') && !isAt(name, httpOrigin));
  }

  async function changesUnasked(): Promise<boolean> {
    if (approvalPolicy !== 'untrusted') return true;
    const looking = [hasHooks(call, root), settingsOf(call, root), hasLocalServer()] as const;
    const [isHooked, { config, layers }, isServed] = await Promise.all(looking);
    return isServed || isHooked || !!config.notify || layers.some(hasRules);
  }

  return {
    /** Whether another server than ours answers to our name. */
    mcpConflict: hasForeignName().catch(() => false),
    /** Whether the project may be changed before the first request for an approval. */
    changesUnasked: changesUnasked().catch(() => true),
  };
}
