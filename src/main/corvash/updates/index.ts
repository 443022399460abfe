// Updates the outside shells with the tools that installed them, and keeps chats away from a shell meanwhile.
import type { ShellId } from '@lumivane/core/channels';
import { onApp, openPath } from '@lumivane/runtime';
import { detectMissing, envFor, registry, runPath, shell } from '../shells/index.ts';
import { createUpdates } from './service.ts';

let runningChats: (id?: ShellId) => number = () => 0;

/** For the hub's core: how many chats run on a shell, or without one on all. An update waits for them. */
export function countChatsWith(count: typeof runningChats): void {
  runningChats = count;
}

export const { updater, overview, latest, run, guardOp, updatingMsg } = createUpdates({
  ...{ shell, detectMissing, envFor, runPath, openPath },
  adapter: (id) => registry.get(id),
  runningChats: (id) => runningChats(id),
  log: (line) => console.log('[corvash-update]', line),
});

onApp('willQuit', updater.stopAll);
