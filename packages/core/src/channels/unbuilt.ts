/** Arguments and result are not fixed yet. */
export type Loose = (...args: never[]) => unknown;

/**
 * Requests of features that have no channel file of their own yet. Whoever builds one types its channels there and
 * takes its line out of here.
 */
export interface UnbuiltRequests {
  [channel: `agent:${string}`]: Loose;
  [channel: `bot:${string}`]: Loose;
  [channel: `botc:${string}`]: Loose;
  [channel: `desktop:${string}`]: Loose;
  [channel: `ext:${string}`]: Loose;
  [channel: `music:${string}`]: Loose;
  [channel: `remote:${string}`]: Loose;
}

/** Events of the same features. */
export interface UnbuiltEvents {
  'remote:changed': [];
  'music:state': [status: unknown];
  'agent:bgChanged': [];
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
