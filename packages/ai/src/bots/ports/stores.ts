import type {
  BotChat,
  BotConfig,
  BotEvent,
  BotId,
  BotLimits,
  BotRoutine,
  ChatGrants,
  HostSettings,
  InboxItem,
  PendingCard,
  RuleBook,
  RunId,
  RunStatus,
} from '@lumivane/core/bots';
import type { Message } from '../../messages/index.ts';
import type {
  AuditCheck,
  AuditEvent,
  AuditQuery,
  EditLedger,
  EffectRecord,
  LockResult,
  PresenceLog,
  ReleasedBot,
  RunFile,
  RunHead,
  UsageRow,
  VaultRef,
} from './records.ts';

export interface RunFilter {
  botId?: BotId;
  status?: RunStatus[];
}

export interface AuditSink {
  /** False instead of a failure. */
  append(event: AuditEvent): Promise<boolean>;
  verify(): Promise<AuditCheck>;
  /** Newest first. */
  list(query: AuditQuery): Promise<AuditEvent[]>;
}

/** The host's state of one library. Whole files are replaced safely; a rejected write has changed nothing. */
export interface VaultStore {
  config: {
    list(): Promise<BotConfig[]>;
    get(bot: BotId): Promise<BotConfig | null>;
    put(config: BotConfig): Promise<void>;
    remove(bot: BotId): Promise<void>;
  };
  chats: {
    /** Most recently updated first. */
    list(bot: BotId): Promise<BotChat[]>;
    put(chat: BotChat): Promise<void>;
    append(bot: BotId, chat: string, lines: BotEvent[]): Promise<void>;
    /** In the order of `seq`; with `after` the first `limit`, else the last. */
    events(bot: BotId, chat: string, range?: { after?: number; before?: number; limit?: number }): Promise<BotEvent[]>;
    snapshot(bot: BotId, chat: string): Promise<unknown>;
    saveSnapshot(bot: BotId, chat: string, snapshot: unknown): Promise<void>;
    transcript(bot: BotId, chat: string): Promise<Message[] | null>;
    saveTranscript(bot: BotId, chat: string, messages: Message[]): Promise<void>;
    remove(bot: BotId, chat: string): Promise<void>;
  };
  runs: {
    get(run: RunId): Promise<RunFile | null>;
    /** The former file stays in its place until `after` has resolved. */
    put(file: RunFile, after?: Promise<unknown>): Promise<void>;
    list(filter?: RunFilter): Promise<RunFile[]>;
    /**
     * The runs that aren't over or whose file holds more than the run itself. They are few, and a start has many questions
     * about them, so they should be found without reading the others or any conversation.
     */
    open(filter?: RunFilter): Promise<RunHead[]>;
    remove(run: RunId): Promise<void>;
  };
  /** Resolves only when the record would survive a power cut; `list` rejects unless the ledger could be read whole. */
  effects: {
    append(record: EffectRecord): Promise<void>;
    list(filter?: { runId?: RunId; since?: number }): Promise<EffectRecord[]>;
  };
  audit: AuditSink;
  /** Of which lists nothing could be read since it was last asked, since their files are damaged. */
  damaged(): Promise<('routines' | 'drafts')[]>;
  routines(): Promise<BotRoutine[]>;
  saveRoutines(routines: BotRoutine[]): Promise<void>;
  rules(): Promise<RuleBook>;
  saveRules(book: RuleBook): Promise<void>;
  rulesExists(): Promise<boolean>;
  watchRules(changed: () => void): () => void;
  drafts: { get(): Promise<PendingCard[]>; put(drafts: PendingCard[]): Promise<void> };
  grants: {
    get(chat: string): Promise<ChatGrants | null>;
    put(grants: ChatGrants): Promise<void>;
    remove(chat: string): Promise<void>;
  };
  edits(): Promise<EditLedger>;
  saveEdits(ledger: EditLedger): Promise<void>;
  inbox: { get(): Promise<InboxItem[]>; put(items: InboxItem[]): Promise<void> };
  released: { get(): Promise<Record<BotId, ReleasedBot>>; put(released: Record<BotId, ReleasedBot>): Promise<void> };
  lineage: { get(): Promise<Record<BotId, string[]>>; put(lineage: Record<BotId, string[]>): Promise<void> };
  /** Library paths that outside content has reached. */
  libraryTaint: { add(paths: string[]): Promise<void>; list(): Promise<string[]> };
  removeBot(bot: BotId): Promise<void>;
}

/** What belongs to the host, whatever library is open. */
export interface BotStore {
  acquireLock(): Promise<LockResult>;
  releaseLock(): Promise<void>;
  limits(): Promise<BotLimits>;
  saveLimits(limits: BotLimits): Promise<void>;
  settings(): Promise<HostSettings>;
  saveSettings(settings: HostSettings): Promise<void>;
  presence: { get(): Promise<PresenceLog | null>; put(log: PresenceLog): Promise<void> };
  stopped: { get(): Promise<boolean>; set(stopped: boolean): Promise<void> };
  pushDevices: { get(): Promise<string[]>; set(devices: string[]): Promise<void> };
  usage: { append(row: UsageRow): Promise<void>; list(filter: { since: number; botId?: BotId }): Promise<UsageRow[]> };
  vault(library: VaultRef): VaultStore;
}

/** The library's `.bots` folder, which syncs with it. Paths are relative to it. */
export interface DefinitionStore {
  list(): Promise<BotId[]>;
  /** Null only when there is no such file; a file that can't be read rejects. */
  read(path: string): Promise<string | null>;
  write(path: string, text: string): Promise<void>;
  has(path: string): Promise<boolean>;
  remove(path: string): Promise<void>;
  /** The texts of the file's copies that sync could not merge. */
  conflicts(path: string): Promise<string[]>;
  trash(bot: BotId): Promise<void>;
  /** Tells of every change, the host's own included. */
  watch(changed: (path: string) => void): () => void;
}
