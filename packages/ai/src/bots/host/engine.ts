import type {
  BotCard,
  BotChat,
  BotChatCard,
  BotConfig,
  BotEvent,
  BotId,
  BotLimits,
  BotListEntry,
  HostRef,
  HostSettings,
  HostStatus,
  InboxItem,
  PendingCard,
  RunId,
  RunStatus,
  TaintEntry,
} from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import type { Queue } from '@lumivane/core/queue';
import type {
  AuditEvent,
  BotPorts,
  DefinitionStore,
  EditLedger,
  ReleasedBot,
  ToolsetPort,
  UsageRow,
  VaultRef,
} from '../ports/index.ts';
import type { BotRuns, RunEnd } from '../runs/index.ts';
import { mergeTaint } from '../taint/index.ts';
import type { UsageLedger } from '../usage/index.ts';
import type { QuestionAnswer } from './chats/connector-questions.ts';
import type { ChatTexts } from './chats/search.ts';
import type { WidgetChange } from './chats/widget-states.ts';
import type { Clients } from './clients.ts';
import type { Upload } from './file-requests.ts';
import type { Notices } from './notices.ts';
import type { HostOptions } from './options.ts';
import { HostError } from './params.ts';
import type { PhonePushes } from './push.ts';
import type { SafeStore } from './rules.ts';
import type { ScreenDesk } from './screens/screens.ts';

/** All that one host knows. The parts of the engine are functions over it. */
export interface Engine {
  options: HostOptions;
  ports: BotPorts;
  /** Changes with every start, so that clients notice a restart. */
  boot: string;
  status: HostStatus;
  /** Of safe mode: how many crashes led to it. */
  safe?: { crashes: number };
  /** The last process ended without releasing the lock, and no library has counted that yet. */
  crashed: boolean;
  limits: BotLimits;
  settings?: HostSettings;
  usage: UsageLedger;
  clients: Clients;
  notices: Notices;
  pushes: PhonePushes;
  /** Changes of widgets that are about to be written, by chat and widget. */
  widgets: Map<string, WidgetChange>;
  screens: ScreenDesk;
  /** By library. */
  stores: Map<string, SafeStore>;
  uploads: Map<string, Upload>;
  current?: VaultState;
  /** Why the bots of the library could not be read. */
  failure?: string;
}

export interface BotEntry {
  bot: BotCard;
  /** This computer runs it. */
  mine: boolean;
  config?: BotConfig;
  handover?: BotListEntry['handover'];
  state: BotListEntry['state'];
}

export interface LiveChat {
  chat: BotChat;
  /** Numbers, writes and pushes its lines in their order. */
  q: Queue;
  /** The same for single lines, of which many may be on their way to the disk. */
  lines: Queue;
  /** `lastSeq` has been compared with the stored lines. */
  seqOk: boolean;
  /** The ids of the messages that its log holds, once somebody has asked. */
  said?: Promise<Set<string>>;
  /** A title was tried. */
  titling: boolean;
  /** Its record has changed since it was last stored. */
  isStale: boolean;
  /** In a group: who has answered last, and how often members have called on each other since the owner spoke. */
  lastSpeaker?: BotId;
  botTurns?: number;
}

export interface LiveRun {
  botId: BotId;
  chatId: string;
  status: RunStatus;
}

export interface WaitingRun {
  since: number;
  reminded: boolean;
  botId: BotId;
  chatId: string;
}

/** A library's bots while it is open. */
export interface VaultState {
  host: Engine;
  v: VaultRef;
  /** False once another library is open: its late work then starts and tells nothing any more. */
  active: boolean;
  /** What the last process left is settled: new work may begin. */
  isMounted: boolean;
  /** The keychain was, when the bots' settings were read: these lack all rights since. */
  isLocked: boolean;
  vs: SafeStore['store'];
  defs: DefinitionStore;
  rt: BotRuns;
  toolset: ToolsetPort;
  bots: Map<BotId, BotEntry>;
  chats: Map<string, LiveChat>;
  texts: Map<string, ChatTexts>;
  runs: Map<RunId, LiveRun>;
  /** By bot, the step that one of its runs has reached. */
  doing: Map<BotId, { runId: RunId | undefined; text: string }>;
  /** By chat: the run that owns it, or the empty text while one is being started. */
  liveRun: Map<string, RunId>;
  lastRun: Map<string, RunId>;
  dones: Map<RunId, Promise<RunEnd>>;
  /** What cancels the expiry of a paused run. */
  timers: Map<RunId, () => void>;
  /** Paused runs that wait for as long as it takes. */
  waits: Map<RunId, WaitingRun>;
  /** Cards that wait for the owner, and those whose wait has expired. */
  cards: Map<string, PendingCard>;
  expired: Map<string, PendingCard>;
  /** Drafts that are pending or on their way. */
  drafts: Map<string, PendingCard>;
  answering: Set<string>;
  /** By card, the questions of connectors whose calls wait for the answer. */
  questions: Map<string, QuestionAnswer>;
  /** Messages of the owner's that are being taken in, by chat and id: the same may come twice over a bad line. */
  receiving: Map<string, Promise<{ runId?: RunId }>>;
  /** Messages in the inbox that a run is just taking. */
  steering: Set<string>;
  sends: Map<string, { botId: BotId; done: Promise<void> }>;
  /** Who last answered a run's card. */
  by: Map<RunId, string>;
  inbox: InboxItem[];
  /** How often bots have handed something on, by chain. */
  handed: Map<string, number>;
  edits: EditLedger;
  /** Hashes of the host's own writes that the watcher may still report. */
  wrote: Map<string, Set<string>>;
  released: Record<BotId, ReleasedBot>;
  /** Bots that are about to be released, whose last runs still end. */
  leaving: Set<BotId>;
  lineage: Record<BotId, string[]>;
  due: { on: number; next: number };
  /** For bot definitions and claims, for the routines, and for the rule book. */
  defQ: Queue;
  routineQ: Queue;
  rq: Queue;
  memoryQ: Queue;
  inboxQ: Queue;
  draftQ: Queue;
  /** Ends watchers and timers with the library. */
  closing: (() => void)[];
  /** What the rest of the host learns from a chat's new line. */
  heard(botId: BotId, event: BotEvent): void;
  /** Goes on in a chat with what has come for it, once the chat is free. */
  wake(chatId: string): void;
}

/** This computer, by the name that its owner has given it. */
export const thisHost = ({ ports, settings }: Engine): HostRef => ({
  id: ports.host.id,
  name: settings?.name || ports.host.name,
});

export function currentLibrary({ current }: Engine): VaultState {
  if (!current) throw new HostError('offline', tx('尚未打开书库'));
  return current;
}

export function botOf(library: VaultState, id: BotId): BotEntry {
  const entry = library.bots.get(id);
  if (!entry) throw new HostError('not-found', tx('没有这个 Bot 了'));
  return entry;
}

export function chatOf(library: VaultState, id: string): LiveChat {
  const live = library.chats.get(id);
  if (!live) throw new HostError('not-found', tx('没有这段对话了'));
  return live;
}

/** A bot that this computer may run now. */
export function ownBotOf(library: VaultState, id: BotId): BotEntry & { config: BotConfig } {
  const entry = botOf(library, id);
  if (!entry.mine || !entry.config) throw new HostError('not-mine', tx('这个 Bot 不在这台电脑上运行'));
  return entry as BotEntry & { config: BotConfig };
}

/** Adds a model call to what the bots have cost. */
export function countUsage({ usage, ports }: Engine, row: UsageRow): void {
  usage.settle(row);
  ports.store.usage.append(row).catch((error) => ports.log('bot-usage', String(error).slice(0, 300)));
}

export const isWorking = (library: VaultState): boolean => library.active && library.host.status === 'ok';

/** Whether the record was written. */
export function writeAudit(
  library: VaultState,
  event: Omit<AuditEvent, 'at' | 'hostId'> & Pick<AuditEvent, 'by' | 'k'>,
): Promise<boolean> {
  const { ports } = library.host;
  return library.vs.audit.append({ ...event, at: ports.clock.now(), hostId: ports.host.id } as AuditEvent);
}

export const saveChat = (library: VaultState, { chat }: LiveChat): Promise<void> => library.vs.chats.put(chat);

/** Notes what a chat has read. */
export async function taintChat({ rt, host }: VaultState, chatId: string, taint: readonly TaintEntry[]): Promise<void> {
  if (taint.length === 0) return;
  const at = host.ports.clock.now();
  await rt.grants(chatId, (old) => ({
    ...(old ?? { chatId, grants: [], okHosts: [] }),
    taint: mergeTaint(old?.taint, taint),
    at,
  }));
}

export const isWaitingCard = ({ kind, status }: BotChatCard): boolean =>
  status === 'pending' || (status === 'human' && ['computer', 'secret'].includes(kind));

/** Whether a person has the bot’s screen. */
export const isHeld = ({ screens }: Engine, botId: BotId): boolean =>
  (screens.states.get(botId)?.holder ?? 'bot') !== 'bot';
