import type {
  Command,
  EngineEvent,
  EngineInfo,
  HostOptions,
  Method,
  Params,
  PatchEvent,
  Reply,
  Result,
  Tables,
  ToolSpec,
  Transacted,
} from '@lumivane/core/music';

/** What the host gives the engine. */
export interface EnginePorts {
  emit(event: EngineEvent, bin?: Uint8Array): void;
  /** The safe save. Rejects, and leaves the old file whole, when the disk won't take the new one. */
  save(path: string, content: Uint8Array): Promise<void>;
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
  progress(fraction: number, text?: string): void;
}

/** An answer with bytes beside it. */
export interface WithBytes<T> {
  result: T;
  bin: Uint8Array;
}

/** Methods that one part of the engine answers. A refusal is a thrown `TessikError`. */
export type Methods = {
  [M in Method]?: (
    params: Params<M>,
    call: Call,
  ) => Result<M> | WithBytes<Result<M>> | Promise<Result<M> | WithBytes<Result<M>>>;
};

/** A tool for views (`human`) and agents: everything about it in one record, so that no path can be forgotten. */
export interface Tool {
  spec: { zh: ToolSpec; en: ToolSpec };
  run(song: Song, args: Record<string, unknown>, call: Call & { actor: string }): Promise<unknown> | unknown;
}

export interface Song {
  /** The handle of the project. */
  readonly id: string;
  readonly path: string;
  readonly folder: string;
  readonly version: number;
  /** Rows are replaced, never changed in place. */
  readonly tables: Tables;
  transact(commands: Command[], options?: { actor?: string; label?: string; expectedVersion?: number }): Transacted;
  /** Called after each commit, undo and redo; gives the function that ends it. */
  onChange(listener: (change: PatchEvent) => void): () => void;
  onClose(listener: () => void): void;
}

/** The songs that are open. */
export interface Songs {
  /** Throws `project.not_open`. */
  get(id: string): Song;
  all(): Song[];
}

/** What every part of the engine is made with. */
export interface Context {
  options: HostOptions;
  ports: EnginePorts;
  songs: Songs;
  clockMs(): number;
}

/** One part of the engine: the document, the sound, and so on. */
export interface Part {
  methods: Methods;
  tools?: Tool[];
  features?: string[];
  shutdown?(): Promise<void>;
}
