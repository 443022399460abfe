/*
 * Where features add themselves to a conversation. Nothing here loads any of the chat, so a `register.ts` may import it.
 */
import type { WidgetRecord } from '@lumivane/ai/widgets';
import type { ComponentType, ReactNode } from 'react';
import type { Icon } from '../../frame/app/index.ts';

export interface ChatViewProps {
  sessionKey: string;
}

/** The side panel's tab with the open Zarize chat, in browser mode. */
export const BROWSER_CHAT_TAB = 'browser-chat';

/**
 * - `header`: buttons at the end of a Zarize chat's header;
 * - `bar`: lines above the composer;
 * - `control`: small controls below the composer's text;
 * - `sidebar`: buttons below the chat list, given the open chat.
 */
export type ChatPlace = 'header' | 'bar' | 'control' | 'sidebar';

export interface ChatView {
  id: string;
  /** Renders nothing for a conversation that it does not fit. */
  component: ComponentType<ChatViewProps>;
}

/** An entry of a menu that belongs to one conversation. */
export interface ChatAction {
  id: string;
  label: () => string;
  /** A few words under the label, where the menu has room for them. */
  note?: () => string;
  icon: Icon;
  when?: (key: string) => boolean;
  /** A rejection is shown to the user. */
  run: (key: string) => unknown;
}

export interface SlashCommand {
  /** Without the slash. */
  name: string;
  desc: () => string;
  /** Whether text may follow the name. Picking such a command only completes it; any other runs at once. */
  takesText?: boolean;
  when?: (key: string) => boolean;
  /** A rejection is shown to the user, and the command returns to the composer. */
  run: (key: string, text: string) => unknown;
}

export interface SlashItem {
  /** Of a file, its path in the chat's folder. */
  name: string;
  desc: string;
  /** Skills and an engine's commands are sent as they are typed. */
  kind: 'command' | 'skill' | 'reference' | 'file';
  /** Where a skill comes from. */
  src?: string;
}

/** Asked whenever the composer's text becomes a slash word. */
export type SlashSource = (key: string, project: string | undefined) => Promise<SlashItem[]>;

export interface EngineBoxProps extends ChatViewProps {
  placeholder: string;
  /** The application's own commands that fit the text. */
  suggestions: SlashItem[];
  onPick: (item: SlashItem) => void;
  onSend: (mode: 'steer' | 'followUp') => void;
  start: ReactNode;
}

export interface UsageMenuProps extends ChatViewProps {
  x: number;
  y: number;
  /** `y` is its lower edge. */
  up?: boolean;
  onClose: () => void;
}

/** For an engine with models, commands and a context of its own. They stand in place of the usual ones. */
export interface EngineViews {
  box: ComponentType<EngineBoxProps>;
  /** What follows the engine's name below the composer. */
  meter: ComponentType<ChatViewProps>;
  /** In place of the context inspector. */
  usage: ComponentType<UsageMenuProps>;
  /** Lines above the composer. */
  bar: ComponentType<ChatViewProps>;
}

export interface ChatEngine {
  id: string;
  name: string;
  note: () => string;
  icon: Icon;
  /** Whether the conversation runs on it. Later engines are asked first. */
  runs: (session: { engine?: string; vibeMode?: string }) => boolean;
  /** `shell` is the hub's shell that the command line named. The command line also finds an engine by its `id`. */
  choose: (key: string, shell?: string) => unknown;
  /** For an engine that keeps its histories to itself: gives the conversation that can go on with the engine `to`. */
  leave?: (key: string, to: string) => Promise<string>;
  views?: EngineViews;
}

export interface ChatMenuPartProps extends ChatViewProps {
  onClose: () => void;
}

/** The views of a conversation's move to another engine or shell. */
export interface ChatTransfers {
  /** The end of the conversation's menu. */
  menu: ComponentType<ChatMenuPartProps>;
  /** Stands for the message at `index`, which marks a move. */
  card: ComponentType<ChatViewProps & { index: number }>;
}

/** What stands beside the open Zarize chat. */
export interface ChatSidePane {
  component: ComponentType<ChatViewProps>;
  /** The text by which the pane's notes reach the model. */
  notesAsContext(notes: { ref: string; title: string }[]): Promise<string | undefined>;
}

export interface WidgetSlotProps {
  record: WidgetRecord;
  /** Its message is still being written. */
  live: boolean;
}

/** Tells the model where the user is while sending a Zarize message. Where it has nothing to say, it says so at once. */
export type DraftContext = (key: string) => Promise<string | undefined> | string | undefined;

/** Entries keep the order in which they were registered. */
export const chatPlaces = {
  views: { header: [], bar: [], control: [], sidebar: [] } as Record<ChatPlace, ChatView[]>,
  chatMenu: [] as ChatAction[],
  slashCommands: [] as SlashCommand[],
  slashSources: [] as SlashSource[],
  draftContexts: [] as DraftContext[],
  engines: [] as ChatEngine[],
  sidePane: undefined as ChatSidePane | undefined,
  transfers: undefined as ChatTransfers | undefined,
  widget: undefined as ComponentType<WidgetSlotProps> | undefined,
  siteIcon: undefined as ComponentType<{ url: string; size?: number }> | undefined,
};

export const registerChatView = (place: ChatPlace, view: ChatView): void => void chatPlaces.views[place].push(view);
export const registerChatMenuEntry = (entry: ChatAction): void => void chatPlaces.chatMenu.push(entry);
export const registerSlashCommand = (command: SlashCommand): void => void chatPlaces.slashCommands.push(command);
export const registerSlashSource = (source: SlashSource): void => void chatPlaces.slashSources.push(source);
export const registerDraftContext = (context: DraftContext): void => void chatPlaces.draftContexts.push(context);
export const registerChatEngine = (engine: ChatEngine): void => void chatPlaces.engines.push(engine);

export function setChatSidePane(pane: ChatSidePane): void {
  chatPlaces.sidePane = pane;
}

export function setChatTransfers(views: ChatTransfers): void {
  chatPlaces.transfers = views;
}

/** Draws the widgets that stand in answers. */
export function setWidgetView(view: ComponentType<WidgetSlotProps>): void {
  chatPlaces.widget = view;
}

/** Draws the icon of a web page's site, as far as it is known already. */
export function setSiteIcon(view: typeof chatPlaces.siteIcon): void {
  chatPlaces.siteIcon = view;
}

export const offeredFor = <T extends { when?: (key: string) => boolean }>(key: string, entries: readonly T[]): T[] =>
  entries.filter(({ when }) => when?.(key) ?? true);
