import { createHash } from 'node:crypto';
import type { Harness, RemoteKvrChoice, RemoteKvrMode, RemoteKvrPerm } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { LedgerEntry } from '../hub-ledger/index.ts';
import type { SavedChat } from './saved-chat.ts';

/** Gives the device that asks, for as long as it may operate this computer. */
export type Operator = () => string | null;

/** What a window is to do, by this computer's own records. */
export interface Target {
  id: string;
  project: string;
  shell: string;
  /** The shell's own conversation, for any but the first message. */
  session?: string;
  harness?: RemoteKvrChoice;
  firstPerm?: RemoteKvrPerm;
  perm?: RemoteKvrPerm;
  steer?: RemoteKvrMode;
  settingsOnly?: true;
}

export interface Submission {
  device: string;
  /** The library's folder. */
  vault: string;
  text: string;
  /** The message is stored under it, by which one that comes again is known. */
  receipt: string;
  target: Target;
}

export interface TransferSubmission {
  device: string;
  vault: string;
  id: string;
  project: string;
  receipt: string;
  /** Empty for a chat of our own engines, whose shell is `zazeduz`. */
  session: string;
  shell: string;
  from: 'harness' | 'zazeduz';
  to?: string;
  undo?: { id: string; force: boolean };
}

/** The chat that goes on. `removed` when the undo has deleted the one that the transfer had made. */
export interface TransferOutcome {
  chat: string;
  shell: string;
  name?: string;
  removed?: true;
}

export type ShapedChoice = Record<string, unknown> & { shell: string };

export interface KvrPorts<Window> {
  vault(): string;
  /** A chat as it stands now, which its file may not say yet. */
  chat(root: string, id: string): Promise<SavedChat | undefined>;
  /** Has the file say it. */
  save(id: string): Promise<void>;
  ledger: {
    get(root: string, id: string): Promise<LedgerEntry | undefined>;
    note(root: string, id: string, project: string, shell: string): void;
  };
  isProjectRoot(value: unknown): value is string;
  projectAllowed(project: string, device: string, root: string): Promise<boolean>;
  /** Throws when the folder can't be opened. */
  checkWorkspace(project: string): Promise<void>;
  /** Both throw for what a phone may not choose. `stored` belongs to a chat that has begun. */
  choiceShape(choice: unknown): ShapedChoice;
  choose(choice: ShapedChoice, stored?: Partial<Harness>): Promise<RemoteKvrChoice>;
  /** A window that can run a turn of the conversation. */
  window(sid: string): Promise<Window>;
  busy(sid: string): boolean;
  /** Resolves when the window has stored the message, or applied the settings, and can take the chat's next one. */
  start(window: Window, submission: Submission): Promise<void>;
  /** Resolves as soon as the message of that id stands in its file, and at the latest with the work that puts it there. */
  onceStored(receipt: string, work: Promise<void>): Promise<void>;
  transfer(window: Window, submission: TransferSubmission): Promise<TransferOutcome>;
}

export const sidOf = (id: string): string => `.vibe::${id}`;

export const receiptOf = (...parts: string[]): string =>
  createHash('sha256').update(JSON.stringify(parts)).digest('hex').slice(0, 32);

/** Who asks and in which library, and the test that both still hold. */
export interface Asking {
  device: string;
  vault: string;
  /** Waits, and throws when the device or the library is another one by then. */
  still<T>(work: Promise<T>): Promise<T>;
}

export function askingOf(operator: Operator, vaultNow: () => string): Asking {
  const device = operator();
  if (!device) throw new Error(tx('需要已配对设备的操作权限'));
  const vault = vaultNow();
  return {
    device,
    vault,
    async still(work) {
      const result = await work;
      if (operator() !== device || vaultNow() !== vault) throw new Error(tx('设备权限或当前书库已变更'));
      return result;
    },
  };
}

export const foreignChat = () => new Error(tx('这段对话不是由这台电脑或已配对手机创建的，请先在电脑上继续一次'));
export const noSession = () => new Error(tx('这段对话没有可继续的原 Corvash 会话'));
