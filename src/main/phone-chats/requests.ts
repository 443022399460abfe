// What phones send, as far as it is sound by itself. Whether it may be done is judged where it is done.
import type { RemoteKvrMode, RemoteKvrPerm, RemoteQueueChange } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';

const MAX_TEXT = 128_000;
const MAX_SESSION = 4096;
const PERMS: readonly unknown[] = ['auto', 'edits', 'manual', 'plan'] satisfies RemoteKvrPerm[];
const QUEUE_CHANGES: readonly unknown[] = ['promote', 'withdraw', 'resume'] satisfies RemoteQueueChange[];
const MODES: readonly unknown[] = ['steer', 'followUp', ...QUEUE_CHANGES];

export const isId = (value: unknown): value is string => typeof value === 'string' && /^[\w-]{1,128}$/.test(value);
/**
 * A command id follows the rules of `isId` but needs at least 8 characters: 'command-1' has nine
 * and passes, 'short' has five and does not.
 */
const isCommand = (value: unknown): value is string => isId(value) && value.length >= 8;
export const isQueueChange = (mode: unknown): mode is RemoteQueueChange => QUEUE_CHANGES.includes(mode);
const isPerm = (value: unknown): value is RemoteKvrPerm => PERMS.includes(value);

/** A shell's own conversation that can be resumed. */
export const isSession = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= MAX_SESSION && !value.includes('\0');

const hasOnly = (value: unknown, ...names: string[]): value is Record<string, unknown> =>
  isRecord(value) && Object.keys(value).every((name) => names.includes(name));

/** Without the places at the end that an optional argument leaves empty. */
export const given = (args: unknown[]): unknown[] =>
  args.slice(0, args.findLastIndex((each) => each !== undefined) + 1);

export interface Update {
  expectedSession: string;
  /**
   * Not judged by `updateOf`, which accepts whatever stands here, so a reader has to check its
   * shape before use.
   */
  harness?: unknown;
  perm?: RemoteKvrPerm;
  mode?: RemoteKvrMode;
}

/**
 * `names` are further fields that the caller permits. `messageOf` passes 'mode'; without that, an
 * update that carries a mode is refused as having an unexpected field.
 */
export function updateOf(value: unknown, ...names: string[]): Update {
  // The order matters: `hasOnly` proves that the value is a record before its fields are read. An
  // empty session passes with 'promote', 'withdraw' or 'resume', but not with 'steer' or without a
  // mode.
  const isSound =
    hasOnly(value, 'expectedSession', 'harness', 'perm', ...names) &&
    typeof value.expectedSession === 'string' &&
    // What waits may be changed before the shell has told its session.
    (value.expectedSession !== '' || isQueueChange(value.mode)) &&
    value.expectedSession.length <= MAX_SESSION &&
    (value.perm === undefined || isPerm(value.perm)) &&
    (value.mode === undefined || MODES.includes(value.mode));
  if (!isSound) throw new Error(tx('无效的 Corvash 会话设置'));
  return value as unknown as Update;
}

export interface Message {
  id: string;
  text: string;
  command: string;
  update: Update | undefined;
  /** Of a chat's first message. */
  first?: { project: string; perm: RemoteKvrPerm };
  /** As it came. */
  choice: unknown;
}

/**
 * A first message comes as id, project, text, command, choice and permission; a reply as id, text,
 * command and perhaps an update. Both are brought to one shape, and `first` tells them apart.
 */
export function messageOf(args: unknown[], isFirst: boolean, isProjectRoot: (value: unknown) => boolean): Message {
  const list = given(args);
  const [id, text, command] = isFirst ? [list[0], list[2], list[3]] : list;
  // Counted after `given` has dropped undefined values at the end: a reply with four arguments,
  // the last undefined, counts as three. A first message without its permission falls short of six
  // and is refused.
  const isWhole = isFirst ? list.length === 6 : list.length === 3 || list.length === 4;
  const isText = typeof text === 'string' && text.trim() !== '' && text.length <= MAX_TEXT;
  if (!isWhole || !isId(id) || !isText || !isCommand(command)) throw new Error(tx('无效的远程回复'));
  if (isFirst) {
    const [, project, , , choice, perm] = list;
    if (!isProjectRoot(project) || !isPerm(perm)) throw new Error(tx('无效的远程工程或权限'));
    return { id, text, command, update: undefined, first: { project: project as string, perm }, choice };
  }
  const update = list.length === 4 ? updateOf(list[3], 'mode') : undefined;
  return { id, text, command, update, choice: update?.harness };
}

export interface Transfer {
  id: string;
  command: string;
  to?: string;
  undo?: { id: string; force: boolean };
  expectedSession: unknown;
}

export function transferOf(args: unknown[], isUndo: boolean): Transfer {
  // A move comes as id, target shell, command and change. An undo has no target, so its command
  // stands second and its change third.
  const list = given(args);
  const [id, command, change] = isUndo ? list : [list[0], list[2], list[3]];
  const refusal = () => new Error(tx('无效的转接请求'));
  if (list.length !== (isUndo ? 3 : 4) || !isId(id) || !isCommand(command)) throw refusal();
  if (isUndo) {
    // The length is checked again because `isId` permits 128 characters, twice what a transfer id
    // may have.
    if (!hasOnly(change, 'transferId', 'force') || !isId(change.transferId) || change.transferId.length > 64)
      throw refusal();
    if (change.force !== undefined && typeof change.force !== 'boolean') throw refusal();
    // An undo that leaves `force` out is treated as one that says false.
    const undo = { id: change.transferId, force: change.force === true };
    return { id, command, undo, expectedSession: undefined };
  }
  const to = list[1];
  // Dots are allowed in a shell's name but slashes are not, so '../x' is refused.
  if (typeof to !== 'string' || !/^[\w.-]{1,64}$/.test(to) || !hasOnly(change, 'expectedSession')) throw refusal();
  const { expectedSession } = change;
  // May be absent, since a chat outside the harness engine has no session to name. For a move,
  // `hubSource` later compares it with the saved one.
  if (expectedSession !== undefined && !(typeof expectedSession === 'string' && expectedSession.length <= MAX_SESSION))
    throw refusal();
  return { id, command, to, expectedSession };
}
