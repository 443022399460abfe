import type { AppWindow } from '@lumivane/runtime';
import type { Ask, GateCard, GateDecision, KvDeps } from '../adapter/index.ts';
import type { HubMcp } from '../mcp/index.ts';
import type { PhoneHost } from '../reminders/index.ts';
import type { DudorReader } from '../transfer/index.ts';
import type { CoreDeps } from '../turns/index.ts';

/** What the hub shares with the other engines. */
export interface CorvashHost extends Pick<KvDeps, 'check' | 'getPerm' | 'setPerm' | 'log' | 'delegatedReadOnly'> {
  disk: CoreDeps['disk'];
  /** Both show one card in one window, and withdraw it when the signal aborts. */
  ask(window: AppWindow, sid: string, card: Ask, signal: AbortSignal): Promise<string | null>;
  gate(window: AppWindow, sid: string, card: GateCard, signal: AbortSignal): Promise<GateDecision>;
  dudorHistory: DudorReader;
  phone?: PhoneHost;
  /** The library tools that a bot's delegation may use; nothing for a chat that may use all. */
  delegatedAppTools?(sid: string): string[] | undefined;
}

export const ports: { host?: CorvashHost; endpoint?: HubMcp } = {};

export function requireHost(): CorvashHost {
  if (!ports.host) throw new Error('corvash host missing');
  return ports.host;
}
