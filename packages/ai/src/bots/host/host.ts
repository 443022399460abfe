import {
  BOT_MAX,
  type BotId,
  DEFAULT_LIMITS,
  type HostSummary,
  LOCAL_DEVICE,
  type RpcRequest,
  type RpcResponse,
  type RunId,
} from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { createQueue } from '@lumivane/core/queue';
import type { LockResult, VaultRef } from '../ports/index.ts';
import { createUsageLedger } from '../usage/index.ts';
import { delegationOwnerChanged } from './chats/delegations.ts';
import { jobDone } from './chats/wakes.ts';
import { createClients, type HostClient } from './clients.ts';
import type { Engine } from './engine.ts';
import { expireSlept, remindOwner } from './expiry.ts';
import { leaveLibrary, mountLibrary, quitLibrary } from './mount.ts';
import { createNotices } from './notices.ts';
import type { HostOptions } from './options.ts';
import { createPhonePushes, pushPhones } from './push.ts';
import { handleRequest } from './requests.ts';
import { runDueRoutines } from './routines/routine-runs.ts';
import { stopWatching } from './screens/screen-frames.ts';
import { createScreenDesk, onScreenState, screenInput, screensOf } from './screens/screens.ts';
import { summaryChanged, summaryOf } from './status.ts';
import { resumeAll, stopAll } from './stopping.ts';

const TICK = 30_000;
/** Until a library whose bots could not be read is tried again. */
const RETRY = 60_000;

/** Keeps the bots of the open library alive. One per computer. */
export interface BotHost {
  /** Once, before the first library. */
  start(): Promise<LockResult>;
  /** Tries again later, and tells the owner, where its bots can't be read. */
  mount(library: VaultRef): Promise<void>;
  /** Answers what detaches the client. */
  attach(client: Omit<HostClient, 'info' | 'sub' | 'active'>): () => void;
  handle(clientId: string, request: RpcRequest): Promise<RpcResponse>;
  /** What a person does on a bot's screen. It counts only from the client that has taken the screen over. */
  input(clientId: string, botId: BotId, events: unknown): void;
  /** A background command of a bot has ended. Without `net` its output is the computer's own. */
  jobDone(key: string, title: string, output: string, net?: boolean): boolean;
  /** The owner has taken over a conversation that a bot delegated, or given it back. */
  delegationOwnerChanged(
    library: VaultRef,
    run: { id: RunId; botId: BotId; chatId: string },
    delegation: string,
    human: boolean,
  ): Promise<void>;
  /** Looks for due routines at once, as after sleep. */
  tick(): Promise<void>;
  summary(): HostSummary;
  stopAll(): Promise<void>;
  resumeAll(): Promise<void>;
  /** Every run stops after its step, and goes on with the next start. */
  quit(): Promise<void>;
}

export function createBotHost(options: HostOptions): BotHost {
  const { ports } = options;
  const { store, clock, log, presence } = ports;
  const host: Engine = {
    options,
    ports,
    boot: ports.newId(),
    status: 'ok',
    crashed: false,
    limits: DEFAULT_LIMITS,
    usage: createUsageLedger(clock),
    clients: createClients(ports),
    notices: createNotices(),
    pushes: createPhonePushes(),
    widgets: new Map(),
    screens: createScreenDesk(),
    uploads: new Map(),
    stores: new Map(),
  };
  const mounting = createQueue();
  const ticking = createQueue();

  let wasSoon = false;
  /** A routine comes near with time alone, and the computer must not fall asleep before it. */
  function watchDue(): void {
    const { dueSoon } = summaryOf(host);
    if (dueSoon !== wasSoon) summaryChanged(host);
    wasSoon = dueSoon;
  }

  let ticked = clock.now();
  const tick = () =>
    ticking(async () => {
      watchDue();
      const now = clock.now();
      const hasSlept = now - ticked > 2 * TICK;
      ticked = now;
      if (!host.current) return;
      if (hasSlept) await expireSlept(host.current);
      remindOwner(host.current);
      await runDueRoutines(host.current);
    }).catch((error) => log('bot-tick', String(error).slice(0, 300)));

  let wanted: VaultRef | undefined;
  async function mount(library: VaultRef): Promise<void> {
    wanted = library;
    try {
      await mounting(() => mountLibrary(host, library));
      host.failure = undefined;
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      log('bot-mount', reason.slice(0, 300));
      if (wanted !== library) return;
      const title = tx('这台电脑上的 Bot 没能启动');
      const body = tx('过一分钟会自动再试：{reason}', { reason });
      if (host.failure === undefined) ports.notify.show({ kind: 'problem', title, body });
      host.failure = reason;
      clock.after(RETRY, () => wanted === library && void mount(library));
      // Whoever worked on in it would write over what could not be read.
      await mounting(() => leaveLibrary(host, library)).catch((error) => log('bot-mount', String(error).slice(0, 300)));
    }
  }

  function onPresence(online: boolean): void {
    store.presence
      .put({ lastSeen: clock.now(), online })
      .catch((error) => log('bot-presence', String(error).slice(0, 300)));
    if (!online) void pushPhones(host);
  }

  /** Bots that were told to stop must not work because nobody can read that. */
  async function wasStopped(): Promise<boolean> {
    try {
      return await store.stopped.get();
    } catch (error) {
      log('bot-stopped', String(error).slice(0, 300));
      const title = tx('所有 Bot 都先停着');
      ports.notify.show({ kind: 'problem', title, body: tx('读不出你上次有没有让它们停下。可以恢复它们') });
      return true;
    }
  }

  return {
    async start() {
      const lock = await store.acquireLock();
      host.crashed = lock.crashed;
      const crashes = lock.crashes.length;
      host.limits = await store.limits().catch(() => DEFAULT_LIMITS);
      host.settings = await store.settings().catch(() => undefined);
      if (await wasStopped()) host.status = 'stopped-all';
      else if (lock.crashed && crashes >= (options.safeCrashes ?? BOT_MAX.safeCrashes)) {
        host.status = 'safe-mode';
        host.safe = { crashes };
      }
      presence.onChange(onPresence);
      const month = new Date(clock.now());
      month.setDate(1);
      month.setHours(0, 0, 0, 0);
      host.usage.load(await store.usage.list({ since: month.getTime() }).catch(() => []));
      clock.every(TICK, () => void tick());
      screensOf(host)?.onState((state) => onScreenState(host, state));
      return lock;
    },
    mount,
    attach(given) {
      const client: HostClient = { ...given };
      const detach = host.clients.attach(client);
      return () => {
        detach();
        stopWatching(host, client);
      };
    },
    handle: (clientId, request) => handleRequest(host, clientId, request),
    input: (clientId, botId, events) => screenInput(host, clientId, botId, events),
    jobDone: (...job) => jobDone(host, ...job),
    async delegationOwnerChanged({ key }, run, delegation, human) {
      if (host.current?.v.key === key) await delegationOwnerChanged(host.current, run, delegation, human);
    },
    tick,
    summary: () => summaryOf(host),
    stopAll: () => stopAll(host, LOCAL_DEVICE),
    resumeAll: () => resumeAll(host, LOCAL_DEVICE),
    async quit() {
      wanted = undefined;
      await mounting(() => quitLibrary(host));
      await store.releaseLock().catch((error) => log('bot-lock', String(error).slice(0, 300)));
    },
  };
}
