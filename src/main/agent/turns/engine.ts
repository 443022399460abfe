import type { Message } from '@lumivane/ai/messages';
import type { ContextBreakdown, PromptImage, PromptOptions, SteerMode } from '@lumivane/core/channels';
import type { AppWindow } from '@lumivane/runtime';
import type { Turn } from './turn.ts';

export interface Prompt {
  text: string;
  images: PromptImage[];
  options: PromptOptions;
}

export interface Interjection {
  id: string;
  text: string;
  images: PromptImage[];
  mode: SteerMode;
  /** Sent by the application, such as a report from the background. */
  auto?: boolean;
  /** The user's own words, where the message also tells something else. */
  typed?: string;
}

/** What can run a conversation's turns. */
export interface ConversationEngine {
  /** Rejects only when the turn cannot start, and has then sent no event. The caller sends `done`. */
  prompt(turn: Turn, prompt: Prompt): Promise<void>;
  steer(sid: string, interjection: Interjection): Promise<boolean>;
  unqueue(sid: string, id: string): boolean;
  context(sid: string, window: AppWindow): Promise<ContextBreakdown>;
  history(sid: string): Message[] | undefined;
  /** What has come of a reply that the history lacks yet, as if it ended here. */
  openReply?(sid: string): Message | undefined;
  /** Gives a conversation that went on elsewhere, or has no session here, the history to go on from. */
  seed(sid: string, messages: Message[]): void | Promise<void>;
  forget(sid: string): void | Promise<void>;
  /** For a conversation that goes on with another engine, where more than its history is worth keeping. */
  setAside?(sid: string): Promise<void>;
}
