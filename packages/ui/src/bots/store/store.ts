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
}

export interface BotsFields {
  /** The bots' host has answered, and the fields below hold. */
  ready: boolean;
  /** Why it has not. */
  error: string | null;
  status: HostStatus;
  /** Rises whenever the rules have changed. */
  rulesRev: number;
  bots: Record<BotId, BotListEntry>;
  chats: Record<string, BotChat>;
  routines: Record<string, BotRoutine>;
  /** By bot, where a view has asked for it. */
  memory: Record<string, BotMemory>;
  /** What the bots' host can do. */
  caps: string[];
  /** How the host knows this window. */
  me: { device: string; client: string };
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
}

export const useBotsStore = create<BotsFields>(() => ({
  ready: false,
  error: null,
  status: 'ok',
  rulesRev: 0,
  bots: {},
  chats: {},
  routines: {},
  memory: {},
  caps: [],
  me: { device: '', client: '' },
  screens: {},
  pending: [],
  views: {},
  bot: null,
  open: {},
}));

export const botsState = useBotsStore.getState;
