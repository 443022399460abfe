import type { ComponentType } from 'react';
import { create } from 'zustand';
import type { Icon } from '../../frame/app/index.ts';
import type { ChatMessage, ToolCall } from '../chat/index.ts';

export interface ToolViewProps {
  call: ToolCall;
  collection: string;
  sessionKey: string;
}

/** How the calls of one tool are shown. */
export interface ToolView {
  label?: () => string;
  icon?: Icon;
  /** Stands in place of the chip, and is never folded away with other calls. */
  component?: ComponentType<ToolViewProps>;
}

export interface MessageSlotProps {
  sessionKey: string;
  message: ChatMessage;
  index: number;
}

interface MessageSlot {
  id: string;
  role: ChatMessage['role'];
  /** May render nothing. */
  component: ComponentType<MessageSlotProps>;
}

export const useThreadSlots = create<{
  tools: ReadonlyMap<string, ToolView>;
  buttons: MessageSlot[];
  extras: MessageSlot[];
}>(() => ({ tools: new Map(), buttons: [], extras: [] }));

export const registerToolView = (name: string, view: ToolView): void =>
  useThreadSlots.setState(({ tools }) => ({ tools: new Map(tools).set(name, view) }));

export const toolViewOf = (name: string): ToolView | undefined => useThreadSlots.getState().tools.get(name);

const withSlot = (slots: MessageSlot[], slot: MessageSlot) => [...slots.filter(({ id }) => id !== slot.id), slot];

/** Adds a button beside "复制" under every finished message of a role. */
export const registerMessageButton = (slot: MessageSlot): void =>
  useThreadSlots.setState(({ buttons }) => ({ buttons: withSlot(buttons, slot) }));

/** Adds something between the content of every message of a role and its buttons. */
export const registerMessageExtra = (slot: MessageSlot): void =>
  useThreadSlots.setState(({ extras }) => ({ extras: withSlot(extras, slot) }));
