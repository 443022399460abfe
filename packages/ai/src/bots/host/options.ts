import type { BotConfig, BotId, HostSummary, RunId } from '@lumivane/core/bots';
import type { BotPorts, Gateway, ToolsetContext, ToolsetPort, VaultRef } from '../ports/index.ts';
import type { BotTool } from '../tools/index.ts';

export interface SetRef {
  id: string;
  name: string;
}

export interface SavedSkill {
  name: string;
  description: string;
  body: string;
}

/** A delegated conversation whose result a chat has not had yet. */
export interface PendingDelegation {
  runId: RunId;
  session: string;
  receipt: string;
  text: string;
  acknowledge(): void | Promise<void>;
}

/** True once the report is in the chat. With the same receipt it is written once. */
export type DelegationReport = (
  run: { id: RunId; botId: BotId; chatId: string },
  delegation: string,
  text: string,
  finished: boolean,
  receipt?: string,
) => Promise<boolean>;

/** What the application adds to the tools of a library's bots. */
export interface RunTools {
  skill?(name: string): Promise<{ source: string; body: string } | null>;
  more?(context: ToolsetContext): BotTool[] | Promise<BotTool[]>;
}

export interface HostOptions {
  ports: BotPorts;
  /** What the bots of a library can do, in place of the engine's own tools. */
  toolset?(library: VaultRef): ToolsetPort;
  /** Decides about each call of a bot, in place of the owner's rules. */
  gateway?(library: VaultRef): Gateway;
  /** So many crashes put the host into safe mode. */
  safeCrashes?: number;
  /** How long a card may stay unseen before phones are told. */
  pushMs?: number;
  /** Whether a device may only write to the bots, and not approve what they do. */
  isRestricted?(device: string): boolean;
  /** A new bot's work folder. */
  workspace(name: string): string;
  /** Whether a folder may be a bot's own, or one that it may read. */
  workspaceOk(path: string, library: VaultRef): boolean | Promise<boolean>;
  extraReadOk(path: string, library: VaultRef): boolean | Promise<boolean>;
  /** Tells the computer which folders a bot has. */
  bind?(config: BotConfig): void;
  unbind?(bot: BotId): void;
  sets?(library: VaultRef): SetRef[] | Promise<SetRef[]>;
  stopZarize?(library: VaultRef, bot?: BotId, chat?: string, session?: string): void;
  pendingZarize?(
    library: VaultRef,
    bot: BotId,
    chat: string,
  ): readonly PendingDelegation[] | Promise<readonly PendingDelegation[]>;
  tools?(library: VaultRef, report: DelegationReport): RunTools;
  saveSkill?(library: VaultRef, skill: SavedSkill): Promise<void>;
  changed?(summary: HostSummary): void;
  /** What bots that are set up from elsewhere can choose from. */
  catalog?(): unknown;
  devices?(): unknown;
}
