/** Arguments and result are not fixed yet. */
export type Loose = (...args: never[]) => unknown;

/**
 * Requests of features that have no channel file of their own yet. Whoever builds one types its channels there and
 * takes its line out of here.
 */
export interface UnbuiltRequests {
  [channel: `agent:${string}`]: Loose;
  [channel: `bookmarks:${string}`]: Loose;
  [channel: `bot:${string}`]: Loose;
  [channel: `botc:${string}`]: Loose;
  [channel: `coding:${string}`]: Loose;
  [channel: `corvash:${string}`]: Loose;
  [channel: `desktop:${string}`]: Loose;
  [channel: `ext:${string}`]: Loose;
  [channel: `mcp:${string}`]: Loose;
  [channel: `music:${string}`]: Loose;
  [channel: `notion:${string}`]: Loose;
  [channel: `remote:${string}`]: Loose;
  [channel: `shortcuts:${string}`]: Loose;
  [channel: `terminal:${string}`]: Loose;
}

/** Events of the same features. */
export interface UnbuiltEvents {
  /** Sent for browser extensions and for outside agents alike. */
  'ext:changed': [];
  'ext:ask': [card: unknown];
  'ext:settled': [cardId: string];
  'ext:cli-turn': [request: unknown];
  'remote:changed': [];
  'shortcut:forward': [
    key: {
      code: string;
      key: string;
      alt: boolean;
      shift: boolean;
      meta: boolean;
      control: boolean;
      repeat: boolean;
    },
  ];
  'coding:log': [line: string];
  'coding:exit': [];
  'terminal:data': [terminal: string, data: string, total: number];
  'terminal:exit': [terminal: string, code: number];
  'music:state': [status: unknown];
  'agent:proProgress': [percent: number];
  'agent:bgChanged': [];
  'agent:clone': [job: unknown];
  'notion:progress': [progress: unknown];
  'bot:event': [event: unknown];
  'bot:open': [notice: { botId: string; chatId?: string }];
  'bot:frame': [frame: { botId: string; n: number }, jpeg: Uint8Array];
  'bot:app-tool': [call: string, tool: string, args: Record<string, unknown>];
  'botc:changed': [];
  'botc:event': [message: { link: string; ev: unknown }];
  'botc:state': [message: { link: string; state: unknown }];
  'botc:frame': [message: { link: string; f: { botId: string; n: number } }, jpeg: Uint8Array];
  'desktop:changed': [status: unknown];
  'desktop:live-port': [];
  'desktop:live-state': [state: unknown];
  'desktop:activity': [activity: unknown];
  'tessik:port': [message: { gen?: number }];
  'tessik:state': [status: unknown];
}
