import { StringDecoder } from 'node:string_decoder';

export const EXT_PROTO = 1;

/** The name under which the command calls single tools. */
export const CLI_CLIENT = 'lumivane-cli';
/** The only client name that may start agent turns, and the tool by which it does. */
export const CLI_SESSION_CLIENT = 'lumivane-session-cli';
export const CLI_SESSION_TOOL = 'cli_session_turn';

export type ExtContent = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string };

export interface ExtTool {
  name: string;
  description: string;
  /** A JSON Schema. */
  inputSchema: object;
  /** Changes the library. */
  write?: true;
  /** Always asks the user. */
  confirm?: true;
}

/** The content of `agent-tools.json`. */
export interface ToolsCache {
  v: 1;
  instructions?: string;
  tools: ExtTool[];
}

export interface CallResult {
  ok: boolean;
  content?: ExtContent[];
  error?: string;
  /** Of a failed agent turn whose conversation exists. */
  session?: string;
}

export type InputMode = 'steer' | 'followUp';

export type ClientMsg =
  | { t: 'hello'; v: number; name: string; token?: string }
  | { t: 'list' }
  | { t: 'call'; id: number; tool: string; args: Record<string, unknown> }
  | { t: 'cancel'; id: number }
  | { t: 'cli_input'; text: string; mode: InputMode };

/** Replies to `hello` and `list` carry no id: each kind answers the oldest open request of its kind. */
export type AppMsg =
  | { t: 'welcome'; token?: string; label: string }
  | { t: 'denied' | 'badtoken' | 'revoked'; error: string }
  | { t: 'tools'; tools: ExtTool[] }
  | ({ t: 'result'; id: number } & CallResult)
  | { t: 'cli_event'; text: string };

export type ExtMsg = ClientMsg | AppMsg;

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const frame = (message: ExtMsg): string => `${JSON.stringify(message)}\n`;

function parse(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}

/**
 * Gives the function to feed with a connection's chunks. Lines that hold no JSON object are skipped; the fields of a
 * message are not checked. It throws when more than `cap` characters are pending.
 */
export function lineReader<Message extends ExtMsg>(onMessage: (message: Message) => void, cap = 64 * 1024 * 1024) {
  const decoder = new StringDecoder('utf8');
  let pending = '';
  return (chunk: Uint8Array | string): void => {
    const text = typeof chunk === 'string' ? chunk : decoder.write(chunk);
    if (pending.length + text.length > cap) throw new Error('message too large');
    // Only the new chunk is searched, so that a long line costs linear time.
    const lines = text.split('\n');
    lines[0] = pending + lines[0];
    pending = lines.pop()!;
    for (const value of lines.map(parse)) if (isRecord(value)) onMessage(value as Message);
  };
}
