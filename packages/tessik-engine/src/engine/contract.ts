import type {
  BarMap,
  Command,
  EngineEvent,
  EngineInfo,
  HostOptions,
  Issue,
  LibraryReply,
  LibraryRequest,
  Method,
  Params,
  PatchEvent,
  Reply,
  Result,
  Rows,
  SongOutline,
  TableName,
  Tables,
  ToolSpec,
  Transacted,
} from '@lumivane/core/music';

export interface SaveOptions {
  /** Runs once everything is written, right before it replaces the old file. */
  beforeReplacing(): Promise<void>;
}

/** What the host gives the engine. */
export interface EnginePorts {
  emit(event: EngineEvent, bin?: Uint8Array): void;
  /** The safe save. Rejects, and leaves the old file whole, when the disk won't take the new one. */
  save(path: string, content: Uint8Array, options?: SaveOptions): Promise<void>;
  /** For decoded sound, stretched loops and peaks; its content may vanish at any time. */
  cacheFolder: string;
  log(line: string): void;
}

/** The engine, as the host drives it. A native module would export the same. */
export interface Engine {
  info: EngineInfo;
  clockMs(): number;
  /** Answers once, never before it has returned; the number cancels. */
  request(method: string, params: object, reply: (answer: Reply) => void): number;
  cancel(handle: number): void;
  /** Saves every song, closes the sound device, and then calls back. */
  shutdown(done: () => void): void;
}

export type CreateEngine = (options: HostOptions, ports: EnginePorts) => Engine;

/** What runs one request knows beside its parameters. */
export interface Call {
  signal: AbortSignal;
  progress(fraction: number, text?: string, outline?: SongOutline): void;
}

/** An answer with bytes beside it. */
export interface WithBytes<T> {
  result: T;
  bin: Uint8Array;
}

/** Methods that one part of the engine answers. A refusal is a thrown `TessikError`, best made by `refusal`. */
export type Methods = {
  [M in Method]?: (
    params: Params<M>,
    call: Call,
  ) => Result<M> | WithBytes<Result<M>> | Promise<Result<M> | WithBytes<Result<M>>>;
} & {
  [verb: `library.${string}`]: (params: LibraryRequest, call: Call) => LibraryReply | Promise<LibraryReply>;
};

/** A tool for views (`human`) and agents: everything about it in one record, so that no path can be forgotten. */
export interface Tool {
  spec: ToolSpec;
  run(song: Song, args: Record<string, unknown>, call: ToolCall): Promise<unknown> | unknown;
}

export interface ToolCall extends Call {
  actor: string;
  /** The tool's name in the user's language, for the history. */
  label: string;
}

export interface TransactOptions {
  /** `human`, or `agent:` and the turn's mark. */
  actor?: string;
  /** What the history shows. */
  label?: string;
  expectedVersion?: number;
}

export interface Song {
  /** The handle of the project. */
  readonly id: string;
  readonly path: string;
  readonly folder: string;
  readonly version: number;
  /** Rows are replaced, never changed in place. */
  readonly tables: Tables;
  /** Where the song's bars begin; another one after each change of its length or meters. */
  readonly bars: BarMap;
  /**
   * The rows that belong to another one: a track's `clips`, `audioClips` and `lanes`, a clip's `notes`, a lane's
   * `controlPoints`. In no order. Lanes belong to the strip or track that they move.
   */
  rowsOf<T extends OwnedTable>(table: T, owner: string): Rows[T][];
  /** What the song's file keeps beside the tables, by name. It is no part of any step of undo. */
  record(name: string): unknown;
  /** Replaces such a record; it has to be one that JSON can hold. */
  keep(name: string, record: object): void;
  /**
   * For commands that add sound files: reads from them what the commands leave out, and copies those that lie elsewhere
   * into the project.
   */
  withSound(commands: Command[], options?: { actor?: string; signal?: AbortSignal }): Promise<Command[]>;
  /** Throws a `TessikError`, and then has changed nothing. */
  transact(commands: Command[], options?: TransactOptions): Transacted;
  /** Called after each commit, undo and redo; gives the function that ends it. */
  onChange(listener: (change: PatchEvent) => void): () => void;
  onClose(listener: () => void): void;
  /** The song is saved and closed only after this. */
  beforeClose(finish: () => Promise<unknown>): void;
}

export type OwnedTable = Extract<TableName, 'clips' | 'audioClips' | 'notes' | 'lanes' | 'controlPoints'>;

/** The songs that are open. */
export interface Songs {
  /** Throws `project.not_open`. */
  get(id: string): Song;
  /** Of a song that clients know already while it is still being read. */
  whenRead(id: string): Promise<unknown> | undefined;
  all(): Song[];
  /** Resolves when the song is on the disk. */
  save(id: string): Promise<void>;
}

export interface ToolRun {
  song: Song;
  name: string;
  actor: string;
  reply: unknown;
  /** The song is another one since. */
  edited: boolean;
}

/** All tools of all parts. */
export interface Tools {
  specs(): ToolSpec[];
  /** Of the tools that only agents have. */
  agentSpecs(): ToolSpec[];
  /** Runs one as `project.tool` does, with the same checks. */
  run(params: Params<'project.tool'>, call: Call): Promise<unknown>;
  /** Hears of each that has run without a refusal. */
  onRun(listener: (run: ToolRun) => void): void;
}

/** What every part of the engine is made with. */
export interface Context {
  options: HostOptions;
  ports: EnginePorts;
  songs: Songs;
  tools: Tools;
  /** Hears all that clients are told; gives the function that ends it. */
  onEvent(listener: (event: EngineEvent) => void): () => void;
  /** Milliseconds; the same in every thread of the process. */
  clockMs(): number;
  lang(): 'zh' | 'en';
}

/** One part of the engine: the document, the sound, and so on. */
export interface Part {
  methods: Methods;
  tools?: Tool[];
  /** Tools that only agents have, and of which `engine.toolSpecs` doesn't tell. */
  agentTools?: Tool[];
  features?: string[];
  /** What an agent should know of the changes that it has just made, beside what their tool says. */
  remarksOn?(song: Song, changes: readonly PatchEvent[]): Promise<Issue[]>;
  shutdown?(): Promise<void>;
}

export type MakePart = (context: Context) => Part;

/** The part that holds the songs for all others. */
export type MakeDocument = (context: Omit<Context, 'songs' | 'tools' | 'onEvent'>) => Part & { songs: Songs };
