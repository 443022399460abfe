/*
 * Joins the connector service to the application. The definitions are built at once, while the
 * service and OAuth modules load only when `connectors()` is first called. All the request
 * handlers but `mcp:get` go through that function, and it hands out the same promise each time.
 * Who answers a server's question is kept in two replaceable variables, which are read anew for
 * each question.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { getFolder, onApp, openOutside } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { loadConfig, saveConfig } from '../config/index.ts';
import { keychain } from '../keychain/index.ts';
import type { ElicitHandler } from './connections.ts';
import { createDefinitions } from './definitions.ts';
import { createLogins } from './logins.ts';
import type { Connectors } from './service.ts';

export type { Elicitation, ElicitResult } from './results.ts';

const definitions = createDefinitions({ env: process.env, home: homedir(), load: loadConfig, save: saveConfig });

export const { hasMcpServers, connectorServer } = definitions;

/** The servers that belong to no project and are switched on. */
export const enabledMcpNames = (): string[] => [...definitions.enabledServers().keys()];

/**
 * Until a handler is set, a question is declined at once, so the call that raised it does not wait
 * for an answer nobody will give.
 */
let elicit: ElicitHandler = async () => ({ action: 'decline' });
let elicitFirst: (...question: Parameters<ElicitHandler>) => ReturnType<ElicitHandler> | null = () => null;

/** Sets who is asked before them, and answers null for calls that are not theirs. */
export function askElicitFirst(handler: typeof elicitFirst): void {
  elicitFirst = handler;
}

/** Sets who answers a server's questions during a call. */
export function setElicitHandler(handler: ElicitHandler): void {
  elicit = handler;
}

const signIns = keychain(() => tx('系统钥匙串锁着、拒绝了访问或者没有启动。请解锁后再试；连接器的登录没有动'));

async function load(): Promise<Connectors> {
  const [{ createConnectors }, { PORT }] = await Promise.all([import('./service.ts'), import('./oauth.ts')]);
  const service = createConnectors({
    definitions,
    logins: createLogins(join(getFolder('userData'), 'mcp-auth.bin'), signIns),
    port: PORT,
    // Only null or undefined passes the question on to `elicit`. A promise counts as taken, even
    // if it later resolves to a decline.
    elicit: (...question) => elicitFirst(...question) ?? elicit(...question),
    openInBrowser: openOutside,
  });
  // Registered only after the service exists, so quitting without having used it does not load it.
  onApp('willQuit', () => void service.shutdownMcp());
  return service;
}

/**
 * Holds the promise, not the finished service: two requests that arrive during the load share one
 * service and one quit handler.
 */
let loading: Promise<Connectors> | undefined;

/** The MCP client. */
export const connectors = (): Promise<Connectors> => (loading ??= load());

export function registerMcp(): void {
  // Answered from the definitions alone, without loading the service.
  handle('mcp:get', (_, name) => definitions.get(name));
  handle('mcp:list', async (_, probe) => (await connectors()).list(probe));
  handle('mcp:toggle', async (_, name, on) => (await connectors()).toggle(name, on));
  handle('mcp:save', async (_, name, record, oldName) => (await connectors()).save(name, record, oldName ?? undefined));
  handle('mcp:remove', async (_, name) => (await connectors()).remove(name));
  handle('mcp:importJson', async (_, text, name) => (await connectors()).importJson(text, name ?? undefined));
  handle('mcp:login', async (_, name) => (await connectors()).login(name));
  handle('mcp:cancelLogin', async () => (await connectors()).cancelLogin());
  handle('mcp:setToken', async (_, name, token) => (await connectors()).setToken(name, token));
  handle('mcp:logout', async (_, name) => (await connectors()).logout(name));
  handle('mcp:restart', async (_, name) => (await connectors()).restart(name));
}
