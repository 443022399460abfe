// The hub's seat in the main process: it ties the core to windows, the data folder, the permission guard and reminders.
import { existsSync } from 'node:fs';
import type { PushInfo, StatusMap, SteerMode, Usage } from '@lumivane/core/channels';
import { type AppWindow, onApp, type Sender } from '@lumivane/runtime';
import { showCardsBy } from '../../guard/index.ts';
import { hearAgent } from '../../open-chats/index.ts';
import { statOf } from '../../regular-files/index.ts';
import {
  anyPhoneConnected,
  linkForDevice,
  onDeviceRevoked,
  onVirtualKeepAlive,
  remoteDevices,
  sayToDevice,
  virtualConnected,
  virtualDevice,
} from '../../remote/index.ts';
import type { Img } from '../adapter/index.ts';
import { runs } from '../events/index.ts';
import { hubPath, sweepRunDir } from '../folder/index.ts';
import type { McpProvider, ProjectTools } from '../mcp/index.ts';
import { mcpAllowOf } from '../mcp-allow/index.ts';
import { pruneImageStash, setImageStash } from '../media/index.ts';
import { privacyGate } from '../privacy/index.ts';
import { asks } from '../questions/index.ts';
import { pushSettings } from '../reminders/index.ts';
import { sweepUnfinished } from '../transcript/index.ts';
import { createTransferOps, type DudorReader } from '../transfer/index.ts';
import { createOps, type PromptOpts } from '../turns/index.ts';
import { updatingMsg } from '../updates/index.ts';
import { createCpOps } from './checkpoint-ops.ts';
import { coreIfBuilt, emit, ensure, isRunning, resetInCore } from './core.ts';
import { corvashGate, journal, kvrHub, media, reminders, startedAt, waitingCards } from './delivery.ts';
import { createEndpoint } from './endpoint.ts';
import { ports } from './ports.ts';

export { isProjectRoot } from '../processes/index.ts';
export { choiceShape, remoteKvrChoices, validateKvrChoice } from '../shells/index.ts';
export { guardOp } from '../updates/index.ts';
export { isRunning, woundDown } from './core.ts';
export { kvrHub } from './delivery.ts';

/** Counts a chat's prompts. An interjection is known as a repeat only within one. */
const turnEpoch = new Map<string, number>();

/** Once, before anything else here. */
export function startHost(
  dudorHistory: DudorReader,
  provider: () => McpProvider | undefined,
  projectTools: ProjectTools,
): void {
  ports.dudorHistory = dudorHistory;
  showCardsBy(corvashGate);
  ports.endpoint = createEndpoint(provider, projectTools);
  ports.phone = {
    devices: remoteDevices,
    connected: ({ id }) => virtualConnected(id),
    deviceOf: virtualDevice,
    anyConnected: anyPhoneConnected,
    linkFor: linkForDevice,
    sayTo: sayToDevice,
  };
  onDeviceRevoked(corvashDeviceRevoked);
  onVirtualKeepAlive(corvashWindowBusy);
  setImageStash(hubPath('images'));
  void pruneImageStash();
  for (const folder of ['run', 'tmp']) sweepRunDir(hubPath(folder));
  sweepUnfinished(hubPath('unfinished'));
  journal.prune();
  onApp('willQuit', corvashStopAll);
}

type HubPrompt = Omit<PromptOpts, 'send' | 'follow' | 'goal' | 'compact'> & { win: AppWindow };

/** Resolves when the turn has sent its `done`. It rejects, without any event, when the core refuses it at the door. */
export async function corvashPrompt({ win, ...request }: HubPrompt): Promise<void> {
  const { sid, root, harness } = request;
  function refuse(message: string): void {
    hearAgent(win, sid, { type: 'error', message });
    hearAgent(win, sid, { type: 'done' });
  }
  if (!statOf(root)?.isDirectory()) return refuse('No project folder');
  turnEpoch.set(sid, (turnEpoch.get(sid) ?? 0) + 1);
  const updating = updatingMsg(harness.shell);
  if (updating) return refuse(updating);
  if (!win.isDestroyed()) kvrHub.setOwner(sid, win);
  await ensure().core.prompt({ ...request, send: (event) => emit(sid, event) });
}

/** Whether the running turn has taken the message. */
export async function corvashSteer(sid: string, id: string, text: string, images: Img[] | undefined, mode: SteerMode) {
  if (!kvrHub.owner(sid) || !isRunning(sid)) return false;
  if (kvrHub.seen(sid, ['steer', turnEpoch.get(sid) ?? 0, id, mode].join(':'))) return true;
  return ensure().core.steer(sid, id, text, images, mode, (event) => emit(sid, event));
}

export const corvashSeen = kvrHub.seen;
export const corvashOwnerWindow = kvrHub.owner;
export const corvashAbort = (sid: string): void => coreIfBuilt()?.abort(sid);
export const corvashStopBg = (sid: string): boolean => coreIfBuilt()?.stopBg(sid) ?? false;
export const corvashUnqueue = (sid: string, id: string): boolean => coreIfBuilt()?.unqueue(sid, id) ?? false;
export const corvashBusy = (sid: string): boolean => isRunning(sid) || waitingCards(sid) > 0;
/** Whether this device has run a turn of the chat lately. */
export const corvashHasRun = (sid: string): boolean => existsSync(journal.file(sid));
export const corvashKnows = (sid: string): boolean => !!kvrHub.owner(sid) || corvashHasRun(sid);
export const corvashDeviceRevoked = pushSettings.drop;
export const corvashMcpRecent = () => ports.endpoint?.recent() ?? [];

export const corvashWindowBusy = (window: AppWindow): boolean =>
  kvrHub.owned().some((sid) => kvrHub.owner(sid) === window && corvashBusy(sid));

/** Adds what was paid beside the shell to the running turn. */
export const corvashPaid = (sid: string, usage: Usage): void => coreIfBuilt()?.lateEvent(sid, { type: 'usage', usage });

/** Puts the pictures and pages that a command has written onto its card. */
export function corvashFilesChanged(sid: string, paths: string[]): void {
  const event = media.changed(sid, paths);
  if (event) coreIfBuilt()?.lateEvent(sid, event);
}

export const status = (): StatusMap =>
  runs.snapshot(
    (sid) => ({ run: isRunning(sid), appr: kvrHub.pendingCount(sid), ask: asks.count(sid) }),
    kvrHub.owned(),
  );

export function pushInfo({ page }: Sender): PushInfo {
  const { mode, server } = pushSettings.get();
  const device = ports.phone?.deviceOf(page);
  return { mode, ...(mode === 'custom' && server && { server }), link: device ? pushSettings.linkFor(device) : null };
}

/** For a chat that is deleted or cleared. The shells' own session files stay. */
export function corvashReset(sid: string): void {
  privacyGate.cancel(sid);
  resetInCore(sid);
  ports.endpoint?.revokeChat(sid);
  asks.cancel(sid);
  mcpAllowOf(hubPath()).forget(sid);
  for (const keeper of [runs, reminders, media]) keeper.forget(sid);
  startedAt.delete(sid);
  kvrHub.forget(sid);
}

function corvashStopAll(): void {
  reminders.stop();
  coreIfBuilt()?.stopAll();
  ports.endpoint?.stop();
}

/** Gives a chat without an owner a window for its events and cards. */
export function adopt(window: AppWindow | null, sid: unknown): void {
  if (!window || window.isDestroyed() || typeof sid !== 'string') return;
  if (kvrHub.owner(sid)?.isDestroyed() ?? true) kvrHub.setOwner(sid, window);
}

export const ops = createOps(() => ensure().core, emit);

export const transferOps = createTransferOps(
  () => ensure().transfer,
  (sid) => ports.dudorHistory(sid),
);

export const cpOps = createCpOps(
  () => ensure().checkpoints,
  () => ensure().core,
);
