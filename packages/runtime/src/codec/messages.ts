/** From the page to the main process. */
export type FromPage =
  ['call', id: number, channel: string, args: unknown[]] | ['tell', channel: string, args: unknown[]];

/** From the main process to the page. */
export type ToPage =
  | ['done', id: number, result: unknown]
  | ['failed', id: number, text: string, code?: string]
  | ['event', channel: string, args: unknown[]];

/** Channels of the runtime itself, beside those of the application. */
export const own = {
  /** The page has handed over everything it had to say before it goes. */
  left: 'runtime:left',
  leave: 'runtime:leave',
  /** After a broken connection: what the page still waits for, as pairs of number and channel, and how many messages it had. */
  resumed: 'runtime:resumed',
  /** How many of the page's messages have come. Those after them went with a broken connection. */
  arrived: 'runtime:arrived',
  /** From the page's own end to its listeners: whether the main process can be reached. */
  connection: 'runtime:connection',
  outside: 'runtime:outside',
  quit: 'runtime:quit',
  paths: 'runtime:paths',
  portOpened: 'runtime:port-opened',
  portMessage: 'runtime:port-message',
  portClosed: 'runtime:port-closed',
  /** A port to a utility process: the page opens it with a ticket. Either side says when it has come to its end. */
  portOffered: 'runtime:port-offered',
  portEnded: 'runtime:port-ended',
} as const;
