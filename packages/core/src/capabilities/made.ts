import type { BotFrame } from '../bots/index.ts';
import type { Events, LinkInfo, LinkState, ToolReply } from '../channels/index.ts';

type Unsubscribe = () => void;
type Subscribe<A extends unknown[]> = (handler: (...args: A) => void) => Unsubscribe;

type Secret = (botId: string, cardId: string, value: string, submit?: boolean) => Promise<unknown>;
/** Sends input events to a bot's screen; never repeated, gives nothing back. */
type ScreenInput = (botId: string, events: unknown) => void;
/** Rejects with the error's code, a colon, a blank and its message. */
type BotRpc = (method: string, params?: unknown) => Promise<unknown>;

/** The bots of one linked computer; the same object for the same link every time. */
export interface LinkBridge {
  rpc: BotRpc;
  on: Subscribe<[event: unknown]>;
  onState: Subscribe<[state: LinkState]>;
  onFrame: Subscribe<[frame: BotFrame]>;
  state(): LinkState;
  input: ScreenInput;
  secret: Secret;
}

export interface BotLinks {
  list(): Promise<LinkInfo[]>;
  onChanged: Subscribe<[]>;
  bridge(link: string): LinkBridge;
  addrs(host: string): Promise<string[]>;
  pair(addr: string | string[], code: string): Promise<LinkInfo>;
  forget(link: string): Promise<void>;
  wake(): void;
}

/** `reply` ends the turn unless its record has a `progress`, `started` or `receipt` field. */
export type CliTurnHandler = (
  request: unknown,
  reply: (message: unknown) => void,
  setInput: (input: (message: unknown) => void) => void,
) => void;

/** The members that the bridge computes itself, by their place in the capability object. */
export interface MadeMembers {
  'extAgents.onCliTurn': Subscribe<Parameters<CliTurnHandler>>;
  /** Local path of a dropped file of the instrument library, or null. */
  'music.libPathFor': (file: unknown) => string | null;
  /** The same, of a file dropped on a web page. */
  'guests.pathFor': (file: unknown) => string | null;
  /** Address of a project file, from its absolute path. */
  'agent.fileUrl': (path: string) => string;
  'agent.toolResult': (call: number, reply: ToolReply) => Promise<void>;
  'agent.sync.on': (handlers: {
    changed?: (...args: Events['chat:changed']) => void;
    aside?: (...args: Events['chat:aside']) => void;
    state?: (...args: Events['chat:state']) => void;
    request?: (...args: Events['chat:request']) => void;
    approvalDone?: (...args: Events['agent:approval-done']) => void;
    windows?: (...args: Events['chat:windows']) => void;
    op?: (...args: Events['chat:op']) => void;
    queue?: (...args: Events['chat:queue']) => void;
  }) => Unsubscribe;
  'bots.rpc': BotRpc;
  'bots.secret': Secret;
  'bots.input': ScreenInput;
  /** One handler at a time; a notice that came before it is handed over at once. */
  'bots.onOpen': Subscribe<Events['bot:open']>;
  'bots.onFrame': Subscribe<[frame: BotFrame]>;
  botLinks: BotLinks;
  'desktop.moveBack': (windowId?: unknown) => Promise<unknown>;
  'desktop.onFrame': Subscribe<[frame: unknown]>;
}
