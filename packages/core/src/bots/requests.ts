import type { ContextBreakdown } from '../channels/index.ts';
import { botMethods, type DevicePerm } from '../device-rights/index.ts';
import type { BotChat, BotEvent } from './chats.ts';
import type { BotAvatar, BotCard, BotConfig, BotId, BotMemory, MemoryEntry, RunId } from './files.ts';
import type { BotLimits, BotListEntry, ClientInfo, HostRef, HostSettings, HostSnapshot, ScreenState } from './host.ts';
import type { BotRule, RuleMatch, RulesView } from './rules.ts';
import type { BotRoutine } from './runs.ts';

type BotCardPatch = Partial<Pick<BotCard, 'name' | 'label' | 'instructions'>> & { avatar?: BotAvatar };
type RoutinePatch = Partial<Pick<BotRoutine, 'name' | 'prompt' | 'spec' | 'enabled' | 'allow' | 'model'>>;

/** The outcome of an answer that may come too late. */
export type CardAnswer = { ok: true; filled?: boolean } | { ok: false; why: string };

export interface BotSearchHit {
  botId: BotId;
  chatId: string;
  title: string;
  seq: number;
  at: number;
  text: string;
}

/** Counts of what an import brought along. */
export interface BotImported {
  chats: number;
  routines: number;
  rules: number;
  pendingRules: number;
}

/**
 * What a bot host answers. Windows, phones and other computers send the same requests; handlers trust none of them, so
 * these types are for whoever sends.
 */
export interface BotRequests {
  'host.hello': (params: { proto: number; client: ClientInfo }) => {
    host: HostRef;
    proto: number;
    you: string;
    /** Names this very window, where `you` names its device. */
    client: string;
    seq: number;
    caps: string[];
    boot: string;
  };
  'host.subscribe': (params: { since?: number; chats: string[]; deltas?: boolean }) => { seq: number; reset?: true };
  'host.snapshot': () => HostSnapshot;
  /** `fakeIp`: a proxy answers names with made-up addresses. Not known before it has been asked for once. */
  'host.settings.get': () => { settings: HostSettings; limits: BotLimits; fakeIp?: boolean };
  'host.settings.set': (params: { settings?: Partial<HostSettings>; limits?: Partial<BotLimits> }) => {
    settings: HostSettings;
    limits: BotLimits;
  };
  'host.presence': (params: { active: boolean }) => void;
  /** Whether the asking phone is told of what waits; `link` is what its ntfy app subscribes with. */
  'host.push': (params?: { on?: boolean }) => { on: boolean; link?: string };
  'host.stopAll': () => void;
  'host.resumeAll': () => void;
  'bots.create': (params: BotCardPatch & { name: string; config?: Partial<BotConfig> }) => BotListEntry;
  /** `former` are the duties that the new ones were written over. What others have changed there since then stays. */
  'bots.update': (params: { id: BotId; patch: BotCardPatch; former?: string }) => BotListEntry;
  'bots.remove': (params: { id: BotId }) => void;
  'bots.setPrimary': (params: { id: BotId | null }) => void;
  'bots.config.get': (params: { id: BotId }) => BotConfig;
  'bots.config.set': (params: { id: BotId; patch: Partial<BotConfig> }) => BotConfig;
  /** `seen` is the hash of what the owner was shown. */
  'bots.confirmEdit': (params: { id: BotId; seen?: Record<string, string> }) => void;
  'bots.release': (params: { id: BotId; to: HostRef; token: string }) => unknown;
  'bots.claim': (params: { id: BotId; pack?: unknown }) => { bot: BotCard; imported?: BotImported };
  'bots.unrelease': (params: { id: BotId; token?: string }) => void;
  /** Leaves the bot in the library, locked with a code that its owner takes to another computer. */
  'bots.handOver': (params: { id: BotId }) => { code: string };
  'bots.takeOver': (params: { id: BotId; code: string }) => { bot: BotCard; imported?: BotImported };
  'bots.export': (params: { id: BotId }) => unknown;
  'bots.import': (params: { pack: unknown }) => { entry: BotListEntry; imported: BotImported };
  /**
   * `free` has the message wait until the bot has time. By its `id`, which its sender makes, the host knows one that comes
   * again.
   */
  'chat.send': (params: {
    chatId: string;
    id?: string;
    text: string;
    images?: string[];
    files?: string[];
    mode?: 'new' | 'steer' | 'free';
    replyTo?: BotId;
  }) => { runId?: RunId };
  /** Of a message that waits: tells the bot at once, or takes it back. Without an `id` the queue goes on after a stop. */
  'chat.queue': (params: { chatId: string; id?: string; change: 'steer' | 'take' | 'go' }) => void;
  /** With `zarize` only that conversation, to which the chat's bot has handed work. */
  'chat.stop': (params: { chatId: string; runId?: RunId; zarize?: string }) => void;
  /** Goes on with what a crash or a stop interrupted. */
  'chat.resume': (params: { chatId: string; runId: RunId }) => { runId: RunId };
  'chat.context': (params: { chatId: string }) => ContextBreakdown;
  'chat.widgetState': (params: { chatId: string; id: string; state?: Record<string, unknown>; h?: number }) => void;
  'chats.create': (params: { botId: BotId }) => BotChat;
  'chats.update': (params: { chatId: string; title?: string; pinned?: boolean; archived?: boolean }) => BotChat;
  /** The last lines, or those before `before` or after `after`. */
  'chats.tail': (params: { chatId: string; before?: number; after?: number; limit?: number }) => {
    events: BotEvent[];
    more: boolean;
  };
  'chats.remove': (params: { chatId: string }) => void;
  'chats.search': (params: { q: string; limit?: number; before?: number }) => { hits: BotSearchHit[]; more: boolean };
  'cards.answer': (params: { cardId: string; choice: string; extra?: Record<string, unknown> }) => CardAnswer;
  'cards.secret': (params: { cardId: string; value?: string; sealed?: string; submit?: boolean }) => CardAnswer;
  'groups.create': (params: { title?: string; members: BotId[] }) => BotChat;
  'groups.update': (params: { chatId: string; title?: string; members?: BotId[] }) => BotChat;
  'screen.watch': (params: { botId: BotId; fps: number; maxWidth: number; quality?: number }) => ScreenState | null;
  'screen.unwatch': (params: { botId: BotId }) => void;
  'screen.last': (params: { botId: BotId }) => { jpeg: Uint8Array; at: number; w: number; h: number } | null;
  'screen.wake': (params: { botId: BotId }) => ScreenState | null;
  'screen.take': (params: { botId: BotId }) => ScreenState | null;
  'screen.release': (params: { botId: BotId }) => ScreenState | null;
  'screen.openWindow': (params: { botId: BotId; url?: string }) => void;
  'desktop.preview': (params: { botId: BotId; maxWidth?: number }) => {
    open: boolean;
    mine: boolean;
    jpeg?: Uint8Array;
    w?: number;
    h?: number;
  };
  'memory.get': (params: { botId: BotId }) => BotMemory;
  /** `before` is what the entries were made from: what was noted since then stays. */
  'memory.put': (params: {
    botId: BotId;
    entries: (Omit<MemoryEntry, 'id'> & { id?: string })[];
    before?: MemoryEntry[];
  }) => BotMemory;
  /** Has back what a bot changed or forgot; with `drop` those former words are gone for good. */
  'memory.undo': (params: { botId: BotId; id: string; text: string; drop?: boolean }) => BotMemory;
  'routines.list': () => BotRoutine[];
  'routines.create': (params: RoutinePatch & { botId: BotId; draft?: RoutinePatch & { botId: BotId } }) => BotRoutine;
  'routines.update': (params: { id: string; patch: RoutinePatch }) => BotRoutine;
  'routines.remove': (params: { id: string }) => void;
  'routines.runNow': (params: { id: string; test?: boolean }) => { runId: RunId };
  'rules.get': () => RulesView;
  /** Reads a sentence of the owner's. Nothing is stored; without a match only the words would count. */
  'rules.read': (params: { text: string; list: BotRule['list'] }) => {
    match: RuleMatch | null;
    bots?: BotId[];
    failed?: 'unclear' | 'no-model';
  };
  'rules.upsert': (params: { rule: Partial<BotRule> & Pick<BotRule, 'list' | 'text'> }) => BotRule;
  'rules.accept': (params: { ids: string[]; accept: boolean }) => RulesView;
  'rules.remove': (params: { id: string }) => void;
  'rules.resolveSeal': (params: { trust: boolean; rev?: string }) => RulesView;
  'files.list': (params: {
    botId: BotId;
    path: string;
  }) => { name: string; dir: boolean; size?: number; mtime?: number }[];
  'files.read': (params: {
    botId: BotId;
    path: string;
    /** Asks for bytes instead of text with numbered lines. */
    raw?: { offset: number; length: number };
    range?: { offset?: number; limit?: number };
  }) => unknown;
  'files.put': (params: { botId: BotId; bytes: Uint8Array; name?: string; upload?: string; done?: boolean }) => {
    upload: string;
    path?: string;
  };
  'usage.get': (params: { botId?: BotId; days?: number }) => unknown;
  'activity.list': (params: {
    limit?: number;
    botId?: BotId;
    runId?: RunId;
    effects?: string[];
    verdicts?: string[];
    before?: number;
  }) => { items: unknown[]; more: boolean; broken?: { file: string; line: number } };
  'activity.rewindLibrary': (params: { runId: RunId }) => { restored: string[]; skipped: string[]; failed?: string[] };
  /** What a file of the library held before the run changed it. */
  'activity.formerText': (params: { runId: RunId; path: string }) => { text: string | null };
  'catalog.get': () => unknown;
}

export type BotMethod = keyof BotRequests;

/** The rights of paired devices, with one for each request. */
export const botMethodRights: { readonly [Method in BotMethod]: DevicePerm } = botMethods;
