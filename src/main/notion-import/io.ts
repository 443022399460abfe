export interface NotionTool {
  name: string;
  readOnly: boolean;
  inputSchema: Record<string, unknown>;
}

export interface NotionAnswer {
  text: string;
  structured?: unknown;
  isError: boolean;
}

export interface Download {
  data: Uint8Array;
  /** The content type. */
  type: string;
}

/** All that the import reaches. Paths are those of the library. */
export interface NotionIO {
  tools: NotionTool[];
  call(tool: string, args: object, signal?: AbortSignal): Promise<NotionAnswer>;
  /** Null for whatever can't be had. */
  download(url: string, signal?: AbortSignal): Promise<Download | null>;
  /** The names in the library's own folder. */
  topNames(): Promise<string[]>;
  /** Makes a folder; false when something has that name already. */
  claimFolder(path: string): Promise<boolean>;
  readText(path: string): Promise<string | null>;
  /** The paths of a set's notes. */
  notes(set: string): Promise<string[]>;
  write(path: string, data: string | Uint8Array): Promise<void>;
  remove(path: string): Promise<void>;
  /** Ends early with the signal, and never rejects. */
  sleep(ms: number, signal?: AbortSignal): Promise<void>;
}
