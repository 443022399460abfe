import type { BotToolScope } from './agent.ts';
import type { ModelRef } from './models.ts';
import type { RemoteKvrChoice, RemoteKvrMode, RemoteKvrPerm } from './phone-chats.ts';
import type { Rights } from './rights.ts';

/** `manual` asks for every change that an outside client makes. */
export type ExtMode = 'auto' | 'manual';

/** A question to the user on behalf of an outside client. */
export interface Ask {
  id: number;
  kind: 'pair' | 'confirm';
  /** The name that the client gave itself. */
  client: string;
  title: string;
  detail: string;
}

export interface ExtClient {
  id: string;
  name: string;
  label: string;
  /** Milliseconds since the epoch. */
  created: number;
  lastSeen: number;
  online: boolean;
  /** The folders in which it may run agent turns. */
  projects: string[];
}

export interface ExtStatus {
  /** The socket is listening. */
  running: boolean;
  error: string | null;
  mode: ExtMode;
  clients: ExtClient[];
  /** The installed command. A stale one names an executable that is gone. */
  cli: { path: string | null; onPath: boolean; dev: boolean; stale: boolean };
}

/** How a bot's task begins. The last five only look, and come with `list`. */
export type DelegatedAction =
  | 'start'
  | 'adopt'
  | 'resume'
  | 'fork'
  | 'side'
  | 'transfer'
  | 'read'
  | 'stop_background'
  | 'find'
  | 'projects'
  | 'capabilities';

/** What a bot wants of a window's page. The main process has checked that the session is the bot's. */
export interface DelegatedTurn {
  action: DelegatedAction;
  /** The session to go on with, or to begin another one from. */
  session?: string;
  /** The bot's chat that owns the task. */
  owner?: { botId: string; chatId: string };
  readOnly?: boolean;
  /** It may change files, but run no command. */
  noCommit?: boolean;
  model?: ModelRef;
  scope?: BotToolScope;
  /** Only so many of the session's turns count, from the first on. */
  upTo?: number;
  /** The engine or shell to move to. */
  target?: string;
}

/** An agent turn that starts outside a window and runs in one. */
export interface CliTurnRequest {
  /** Asks for the project's sessions instead of a turn. */
  list: boolean;
  /** Canonical and absolute. */
  project: string;
  prompt: string;
  /** A person is at the terminal. */
  interactive: boolean;
  /** The chat id of the conversation to continue. */
  resume?: string;
  engine?: 'lightning' | 'zazeduz' | 'storm' | 'corvash';
  /** The hub's shell. */
  shell?: string;

  /** A phone's command, which the main process has checked. With one of the next three it runs beside the session's turn. */
  remoteReply?: boolean;
  /** For `promote` and `withdraw` the prompt is the id of a queued message. */
  remoteSteer?: RemoteKvrMode;
  remoteSettings?: boolean;
  remoteTransfer?: { to?: string; undo?: { id: string; force: boolean } };
  /** The id under which the message is stored, so that one that comes again is known. */
  remoteReceipt?: string;
  /** The session must still be on these. */
  expectedSession?: string;
  expectedShell?: string;
  remoteHarness?: RemoteKvrChoice;
  /** Its message is the session's first. */
  remoteFirst?: RemoteKvrPerm;
  remotePerm?: RemoteKvrPerm;
  /** The phone may also answer the cards of outside shells, and so let the session do more unasked. */
  remoteApproves?: boolean;
  /** What runs the session that moves. */
  remoteFrom?: 'harness' | 'zazeduz';

  /** A bot's delegation. */
  botTask?: true;
  operation?: DelegatedTurn;
}

/** What the page posts on a turn's port. The last two kinds end the turn. */
export type CliTurnReply =
  | { progress: string }
  | { started: string }
  | { receipt: string; accepted: boolean }
  | { id: string; text: string }
  /** `stopped` when the user has ended the turn. */
  | { error: string; id?: string; stopped?: true };

/** What the main process posts on it. */
export type CliTurnInput =
  | 'cancel'
  /** A bot's task is on record and held to its rights, so its turn may begin. */
  | 'begin'
  | { text: string; mode: 'steer' | 'followUp' }
  /** Of a bot, which waits for the receipt. `withdraw` names a message that was queued. */
  | { text: string; mode: 'steer' | 'followUp' | 'withdraw'; receipt: string };

/** Only the user's own library windows are served; any other gets null. */
export interface OutsideAgentRequests {
  'ext:ready': () => void;
  'ext:pending': () => Ask[];
  'ext:answer': (cardId: number, allow: boolean) => void;
  'ext:status': () => ExtStatus | null;
  'ext:set': (change: { mode: ExtMode }) => ExtStatus | null;
  'ext:revoke': (clientId: string) => ExtStatus | null;
  'ext:revokeProject': (clientId: string, project: string) => ExtStatus | null;
  'ext:installCli': () => ExtStatus | null;
  'ext:uninstallCli': () => ExtStatus | null;
  'ext:reveal': () => void;
}

export const rights: Rights<OutsideAgentRequests> = {
  'ext:ready': 'never',
  'ext:pending': 'never',
  'ext:answer': 'never',
  'ext:status': 'never',
  'ext:set': 'never',
  'ext:revoke': 'never',
  'ext:revokeProject': 'never',
  'ext:installCli': 'never',
  'ext:uninstallCli': 'never',
  'ext:reveal': 'never',
};

export interface OutsideAgentEvents {
  /** Sent for browser extensions and for outside agents alike. */
  'ext:changed': [];
  'ext:ask': [card: Ask];
  'ext:settled': [cardId: number];
  /** Comes with a port. */
  'ext:cli-turn': [request: CliTurnRequest];
}
