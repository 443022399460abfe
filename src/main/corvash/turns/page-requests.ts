// Fork, rollback, compaction and goals as a page asks for them: nothing in a request is trusted, and nothing throws.
import { errorText } from '@lumivane/ai/subagents';
import type {
  ChatRef,
  CompactResult,
  ForkResult,
  GoalResult,
  KvEvent,
  OpResult,
  RollbackResult,
} from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { statOf } from '../../regular-files/index.ts';
import type { Send } from '../adapter/index.ts';
import { isProjectRoot } from '../processes/index.ts';
import type { Corvash } from './orchestrator.ts';

/**
 * The limits are inclusive: a count of 100,000 turns passes and 100,001 is refused.
 */
const MAX_TURNS = 100_000;
const MAX_OBJECTIVE = 20_000;
const MAX_BUDGET = 1e12;
const MAX_ERROR = 500;

/** Each field may be absent, or of any type. */
export type OpsReq = {
  [Field in
    | keyof ChatRef
    | 'op'
    | 'objective'
    | 'tokenBudget'
    | 'as'
    | 'head'
    | 'atTurn'
    | 'turns'
    | 'drop'
    | 'keep']?: unknown;
};

/**
 * An empty string fails too, so callers need no separate check for it. The length is counted in
 * UTF-16 units.
 */
const isText = (value: unknown, most: number): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= most;
/**
 * `Number.isInteger` is false for anything but a number, and for NaN and Infinity, so the casts
 * after it hold. 0, 1.5 and "3" all fail.
 */
const isCount = (value: unknown, most: number): value is number =>
  Number.isInteger(value) && (value as number) >= 1 && (value as number) <= most;

export function placeOf({ sid, root }: OpsReq): Omit<ChatRef, 'harness'> {
  if (!isText(sid, 200)) throw new Error(tx('找不到这段对话'));
  // The root's form is checked before the disk is touched. A path with nothing there is refused
  // just like a plain file.
  if (!isProjectRoot(root) || !statOf(root)?.isDirectory()) throw new Error(tx('没有项目文件夹'));
  return { sid, root };
}

/** The rest of it is checked by the adapter that uses it. */
export function harnessOf(value: unknown): ChatRef['harness'] {
  // `Object(value)` turns null or undefined into an empty object, so a missing harness gives this
  // message instead of a TypeError.
  if (!isText(Object(value).shell, 64)) throw new Error(tx('找不到这段对话'));
  return value as ChatRef['harness'];
}

const chatOf = (request: OpsReq): ChatRef => ({ ...placeOf(request), harness: harnessOf(request.harness) });

function positionOf(value: unknown): string | undefined {
  // Absent is allowed and stays undefined. "msg_1:2" passes, while "", "a/b" and anything with a
  // space or a line break throw.
  if (value === undefined || (typeof value === 'string' && /^[\w.:-]{1,128}$/.test(value))) return value;
  throw new Error(tx('找不到这一轮的位置'));
}

function turnsOf(value: unknown): number | undefined {
  // Undefined passes through, and `rollback` in the operations then takes 1 turn. An explicit 0
  // throws.
  if (value === undefined || isCount(value, MAX_TURNS)) return value;
  throw new Error(tx('找不到这一轮的位置'));
}

/** Where a rollback cuts the conversation. */
export const cutOf = ({ drop, keep, turns }: OpsReq) => ({
  drop: positionOf(drop),
  keep: positionOf(keep),
  turns: turnsOf(turns),
});

const answering =
  <Result extends OpResult>(operate: (chat: ChatRef, request: OpsReq) => Promise<Result>) =>
  async (request?: OpsReq | null): Promise<Result | { ok: false; error: string }> => {
    try {
      // The chat is checked inside the `try` as well, so a bad request becomes an answer, and a
      // null one fails at its missing `sid`. Without the `await`, a rejection of `operate` would
      // escape the `catch`.
      return await operate(chatOf(request ?? {}), request ?? {});
    } catch (error) {
      return { ok: false, error: errorText(error).slice(0, MAX_ERROR) };
    }
  };

/** `core` is called at each request, so it may be made on first use. */
export function createOps(
  core: () => Pick<Corvash, 'fork' | 'rollback' | 'compact' | 'goal' | 'goalOp'>,
  send: (sid: string, event: KvEvent) => void,
) {
  /** A turn tells of its failure in an event; the first is the answer too. */
  async function asTurn(sid: string, run: (sink: Send) => Promise<void>): Promise<CompactResult> {
    let error: string | undefined;
    await run((event) => {
      // `prompt` resolves even when its turn failed, so the error must be picked out of the
      // events. A refusal at the door rejects instead, and `answering` turns that into the answer.
      if (event.type === 'error') error ??= event.message;
      send(sid, event);
    });
    return error === undefined ? { ok: true } : { ok: false, error };
  }

  return {
    fork: answering<ForkResult>(async (chat, { head, atTurn, as }) => {
      // An unusable `as` is left out, not refused: the fork then runs without the handoff.
      const cut = { head: positionOf(head), atTurn: turnsOf(atTurn), ...(isText(as, 200) && { as }) };
      return { ok: true, session: (await core().fork({ ...chat, ...cut })).session };
    }),

    rollback: answering<RollbackResult>(async (chat, request) => {
      const cut = cutOf(request);
      return { ok: true, ...(await core().rollback({ ...chat, ...cut })) };
    }),

    compact: answering((chat) => asTurn(chat.sid, (sink) => core().compact({ ...chat, send: sink }))),

    goal: answering<GoalResult>(async (chat, { op, objective, tokenBudget }) => {
      if (op !== 'set' && op !== 'resume' && op !== 'pause' && op !== 'clear' && op !== 'get')
        throw new Error(tx('不认识这个目标操作'));
      const text = op === 'set' && isText(objective, MAX_OBJECTIVE) ? objective : '';
      if (op === 'set' && !text.trim()) throw new Error(tx('目标不能是空的'));
      // A bad budget is refused for every operation, though only `set` passes it on.
      if (tokenBudget !== undefined && !isCount(tokenBudget, MAX_BUDGET)) throw new Error(tx('token 预算要是正整数'));

      // These two run as a turn, which sends its own events. The others run none, so their goal
      // event is sent by hand below.
      if (op === 'set' || op === 'resume') {
        const goal = { op, ...(op === 'set' && tokenBudget !== undefined && { tokenBudget }) } as const;
        return asTurn(chat.sid, (sink) => core().goal({ ...chat, text, goal, send: sink }));
      }
      const { goal } = await core().goalOp({ ...chat, op });
      send(chat.sid, { type: 'goal', goal });
      return { ok: true, goal };
    }),
  };
}
