import type {
  BotChat,
  BotEvent,
  BotId,
  BotListEntry,
  BotMemory,
  BotMessage,
  BotRoutine,
  HostStatus,
  PendingCard,
  ScreenState,
} from '@lumivane/core/bots';
import { create } from 'zustand';

/** The stored lines of a chat that a view shows, and what they say. */
export interface ChatView {
  lines: BotEvent[];
  messages: BotMessage[];
  /** There are older lines. */
  more: boolean;
  /** The last lines are on their way, which from a phone can take a while. */
  loading?: true;
}

/** This computer among those whose bots show. */
export const LOCAL_HOST = 'local';

/** A computer whose bots show here. */
export interface HostView {
  name: string;
  /** Its own id, once it has answered. */
  id: string;
  online: boolean;
  /** It has removed this computer. */
  revoked: boolean;
  error: string | null;
  /** What it can do. */
  caps: string[];
  /** How it knows this window. */
  me: { device: string; client: string };
}

export interface BotsFields {
  /** This computer's bots have answered. */
  ready: boolean;
  /** Why it has not. */
  error: string | null;
  status: HostStatus;
  /** By computer, rises whenever its rules have changed. */
  rulesRev: Record<string, number>;
  bots: Record<BotId, BotListEntry>;
  chats: Record<string, BotChat>;
  routines: Record<string, BotRoutine>;
  /** By bot, where a view has asked for it. */
  memory: Record<string, BotMemory>;
  /** The computers whose bots these are. */
  hosts: Record<string, HostView>;
  /** By bot, the computer that runs it or knows of it. */
  via: Record<BotId, string>;
  /** Why the computers that this one is paired with are not known. */
  linksError: string | null;
  /** By bot, once it has used one. */
  screens: Record<BotId, ScreenState>;
  /** The cards that wait for the owner, the oldest first. */
  pending: PendingCard[];
  /** By chat, while a view shows it. */
  views: Record<string, ChatView>;
  /** The bot whose chat shows. */
  bot: BotId | null;
  /** By bot, the chat that showed last. */
  open: Record<BotId, string>;
  /** A stored line to which its chat's view goes as soon as it shows. */
  sought: { chatId: string; seq: number } | null;
}

export const useBotsStore = create<BotsFields>(() => ({
  ready: false,
  error: null,
  status: 'ok',
  rulesRev: {},
  bots: {},
  chats: {},
  routines: {},
  memory: {},
  hosts: {},
  via: {},
  linksError: null,
  screens: {},
  pending: [],
  views: {},
  bot: null,
  open: {},
  sought: null,
}));

export const botsState = useBotsStore.getState;

/** The key of the computer through which a bot is reached. */
export const useHostOfBot = (botId: BotId): string => useBotsStore(({ via }) => via[botId] ?? LOCAL_HOST);

/** The same computer as it stands. */
export const hostOf = ({ hosts, via }: Pick<BotsFields, 'hosts' | 'via'>, botId: BotId): HostView | undefined =>
  hosts[via[botId] ?? LOCAL_HOST];
