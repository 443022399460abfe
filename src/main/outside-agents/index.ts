/*
 * Builds the store, the cards, the bridge and the socket server once, as shared module state, and
 * connects them to the application's channels on registration. Changes in the store, in
 * connections or in the server reach the windows as `ext:changed`, which carries no data. A window
 * gets the details by asking for the status, which is put together anew each time. Requests that
 * change settings go through `handleSetting`, which answers with that same status.
 */
import { join } from 'node:path';
import type { Events, ExtStatus, Requests } from '@lumivane/core/channels';
import { isPackaged, onApp, showInFolder } from '@lumivane/runtime';
import { extDataDir, extSocketPath, extToolsCache } from '../../agent-socket/index.ts';
import { loadOutsideExecutor } from '../agent/index.ts';
import { bringBack } from '../background/index.ts';
import { handle, sendTo } from '../channels/index.ts';
import { corvashMcpProvide } from '../corvash/index.ts';
import { currentVaultRoot } from '../library/index.ts';
import { realWindows } from '../window-list/index.ts';
import { createCards } from './cards.ts';
import { createBridge } from './connections.ts';
import { createSocketServer } from './server.ts';
import { cleanName, clientStore, projectsOf } from './store.ts';
import { extClientLabel, extToolsForCorvash, writeToolsCache } from './tools.ts';
import { execWindow, readyWindows } from './windows.ts';

export { cliRequest, cliTurn, type TurnHooks } from './cli-turn.ts';
export { execWindow };

function tell<E extends keyof Events>(channel: E, ...args: Events[E]): void {
  for (const window of realWindows()) sendTo(window, channel, ...args);
}

const changed = () => tell('ext:changed');
/**
 * Imported on use, so that the start of the application doesn't load the installer's code.
 */
const installer = () => import('./install.ts');

const store = clientStore(join(extDataDir(), 'agent-clients.json'), changed);
const cards = createCards({
  show(card) {
    bringBack().catch(console.error);
    tell('ext:ask', card);
  },
  remove: (id) => tell('ext:settled', id),
});
const bridge = createBridge({
  store,
  ask: cards.ask,
  execWindow,
  library: currentVaultRoot,
  executor: loadOutsideExecutor,
  changed,
});
const server = createSocketServer(extSocketPath(), bridge.accept, changed);

async function status(): Promise<ExtStatus> {
  // The slow part is awaited first. The server's state, the mode, the clients and who is online
  // are then read in one go and fit together.
  const cli = { ...(await (await installer()).cliStatus()), dev: !isPackaged() };
  const { mode, clients } = store.read();
  return {
    ...server.status(),
    mode,
    clients: clients.map((client) => {
      const { id, created, lastSeen } = client;
      const name = cleanName(client.name);
      const label = extClientLabel(name);
      return { id, name, label, created, lastSeen, online: bridge.isOnline(id), projects: projectsOf(client) };
    }),
    cli,
  };
}

/**
 * Requests from a window that isn't in the list get null, an empty list or no effect, depending on
 * the channel.
 */
const isUsers = ({ window }: { window: unknown }) => realWindows().some((own) => own === window);

type Setting = `ext:${'status' | 'set' | 'revoke' | 'revokeProject' | 'installCli' | 'uninstallCli'}`;

/** Makes the change and answers the new status. */
function handleSetting<C extends Setting>(channel: C, change: (...args: Parameters<Requests[C]>) => unknown): void {
  handle<Setting>(channel, async (sender, ...args) => {
    if (!isUsers(sender)) return null;
    // Only null counts as a refusal. A change that returns undefined is answered with the status,
    // even if it did nothing, as `ext:set` does for an unknown mode.
    return (await change(...(args as Parameters<Requests[C]>))) === null ? null : status();
  });
}

export function registerExtAgents(): void {
  // A failed write of the cache must not keep the socket and the channels from starting.
  writeToolsCache(extToolsCache()).catch(() => {});
  corvashMcpProvide({ tools: extToolsForCorvash, run: bridge.runExtTool });
  void server.listen();
  onApp('willQuit', () => {
    // Closing a server only stops new connections; those already open have to be destroyed
    // separately.
    bridge.closeAll();
    server.close();
  });

  handle('ext:ready', ({ window }) => void (window && readyWindows.add(window)));
  handle('ext:pending', (sender) => (isUsers(sender) ? cards.pending() : []));
  handle('ext:answer', (sender, id, allow) => void (isUsers(sender) && cards.answer(id, allow)));
  handle('ext:reveal', async (sender) => {
    const path = isUsers(sender) && (await (await installer()).installedAt());
    if (path) await showInFolder(path);
  });
  handleSetting('ext:status', () => {});
  handleSetting('ext:set', (change) => {
    const mode = change?.mode;
    if (mode === 'auto' || mode === 'manual') store.change((stored) => Object.assign(stored, { mode }));
  });
  handleSetting('ext:revoke', bridge.revoke);
  handleSetting('ext:revokeProject', (id, project) => {
    if (typeof id !== 'string' || typeof project !== 'string') return null;
    // The consent check of the next turn reads this list, so the removed project has to be allowed
    // again then.
    store.changeClient(id, (client) => ({ cliProjects: projectsOf(client).filter((other) => other !== project) }));
  });
  // `changed` runs only after success and tells the other windows, while the caller gets the
  // status as its answer.
  handleSetting('ext:installCli', async () => (await installer()).installCli().then(changed));
  handleSetting('ext:uninstallCli', async () => (await installer()).uninstallCli().then(changed));
}
