// The host loads when a hub chat first needs it. Until then nothing of the hub runs or waits.
import { existsSync } from 'node:fs';
import { hubPath } from './folder/index.ts';
import type { CorvashHost } from './host/index.ts';
import type { McpProvider } from './mcp/index.ts';

type Host = typeof import('./host/index.ts');

let loadFunctions: (() => Promise<CorvashHost>) | undefined;
let libraryTools: McpProvider | undefined;
let loading: Promise<Host> | undefined;
let loaded: Host | undefined;

/** For the agent sessions: how the hub gets at the guard, the cards and the run log. */
export function initCorvash(load: () => Promise<CorvashHost>): void {
  loadFunctions = load;
}

/** Hands over the library's tools, which every later turn's shell is offered. */
export function corvashMcpProvide(provider: McpProvider): void {
  libraryTools = provider;
}

async function load(): Promise<Host> {
  if (!loadFunctions) throw new Error('corvash host missing');
  const [host, functions] = await Promise.all([import('./host/index.ts'), loadFunctions()]);
  host.startHost(functions, () => libraryTools);
  loaded = host;
  return host;
}

/** One promise for all callers, so that their requests take effect in the order in which they came. */
export function loadCorvash(): Promise<Host> {
  loading ??= load().catch((error) => {
    loading = undefined;
    throw error;
  });
  return loading;
}

export const corvashIfLoaded = (): Host | undefined => loaded;

/** Takes effect at once where the host is loaded, and loads nothing for a user who has never had a hub chat. */
export async function corvashReset(sid: string): Promise<void> {
  if (loaded) loaded.corvashReset(sid);
  else if (existsSync(hubPath('runs'))) (await loadCorvash()).corvashReset(sid);
}
