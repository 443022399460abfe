// The neutral form in which a conversation moves between shells and engines: what was said and what was called.
// Thinking never enters, since no other vendor could read it.
import type { FallbackReason } from '@lumivane/core/channels';

export { textOf as str } from '@lumivane/core/formats';

/** `at` is in milliseconds since the epoch. An optional field is left out, never null. */
export type HistoryItem = { at?: number } & (
  | {
      kind: 'user';
      text: string;
      /** Data URLs. */
      images?: string[];
      /** Not typed by the user: sent by the application, or left by a compaction. */
      tag?: 'auto' | 'summary';
    }
  | { kind: 'assistant'; text: string }
  // A command has `shell`, any other tool `input`.
  | { kind: 'call'; id: string; tool: string; shell?: { command: string; cwd?: string }; input?: unknown }
  | { kind: 'result'; id: string; text: string; isError?: true }
);

export type ItemOf<Kind extends HistoryItem['kind']> = Extract<HistoryItem, { kind: Kind }>;

/** Counts what a reader has left behind. */
export const emptyDropped = () => ({
  thinking: 0,
  /** Rows that the shell wrote itself. */
  injected: 0,
  /** Rows of subagents. */
  sidechain: 0,
  imagesDropped: 0,
  /** Items that the source's own compaction had swallowed. */
  compacted: 0,
  encryptedSummaries: 0,
  /** Results without a call. */
  orphanResults: 0,
  unknownRows: 0,
  reminders: 0,
});

export type Dropped = ReturnType<typeof emptyDropped>;

export interface HistoryRead {
  items: HistoryItem[];
  dropped: Dropped;
  meta: {
    /** The shell's, as the source records it. */
    version?: string;
    cwd?: string;
    session?: string;
    file?: string;
    size?: number;
    modifiedAt?: number;
    /** The source holds several branches, and the items are those of the last. */
    branched?: true;
    /** The user items that are no summary. */
    turns: number;
    compactedSession?: true;
    /** How often a compaction has replaced the items before it, which makes their indices start anew. */
    compactions?: number;
  };
}

export const LIMITS = {
  /** Also for a tool's input that is shown as text. */
  toolOutputBytes: 64 * 1024,
  imageBytes: 4 * 1024 * 1024,
  imagesTotalBytes: 16 * 1024 * 1024,
};

/** A writer throws it when the shell can't take a session file this time, and must get its context as text. */
export class FallbackPortable extends Error {
  readonly reason: FallbackReason;

  constructor(reason: FallbackReason, message = `fallback to portable context: ${reason}`) {
    super(message);
    this.reason = reason;
  }
}

/** Stands between a history that is handed over as text and the user's own words. */
export const USER_MESSAGE_MARK = '\n\nUser message:\n';

export const withInlineContext = (context: string | undefined, text: string): string =>
  context ? context + USER_MESSAGE_MARK + text : text;

/** With this tool a shell's model reads what such a text had no room for. */
export const THREAD_TOOL = 'app_thread_read';

export interface ThreadQuery {
  turn?: number;
  /** The turn's number, a dot, and the item's within the turn. */
  item?: string;
  textOffset?: number;
  maxChars?: number;
  /** The list of turns goes on behind this one. */
  afterTurn?: number;
}

/** Nothing for a text that is no image data URL. */
export function parseDataUrl(url: string): { mediaType: string; data: string } | undefined {
  // One character class: a repeated group overflows the stack on a large image.
  const [, mediaType, payload = ''] = /^data:(image\/[\w.+-]+);base64,([A-Za-z\d+/=\s]*)$/.exec(url) ?? [];
  return mediaType ? { mediaType, data: payload.replace(/\s+/g, '') } : undefined;
}

/** The decoded size of an image data URL. */
export function dataUrlBytes(url: string): number | undefined {
  const data = parseDataUrl(url)?.data;
  return data === undefined ? undefined : Buffer.byteLength(data, 'base64');
}

/** Cuts to at most so many UTF-8 bytes, between characters, and tells how many bytes went. */
export function clipBytes(text: string, most: number): [text: string, cut: number] {
  const size = Buffer.byteLength(text);
  if (size <= most) return [text, 0];
  const { read, written } = new TextEncoder().encodeInto(text, new Uint8Array(most));
  return [text.slice(0, read), size - written];
}
