// Checkpoints and working copies as a page asks for them: nothing in a request is trusted, and nothing throws.
import { errorText } from '@lumivane/ai/subagents';
import type { CpChat, CpFailure, CpRestoreOut, Harness, RollbackSpec, RolledBack } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type Checkpoints, copyAround, createWorktree, finishWorktree, isRemovedCopy } from '../checkpoint/index.ts';
import { type Corvash, cutOf, harnessOf, placeOf } from '../turns/index.ts';

const MAX_ERROR = 500;

/** Each field may be absent, or of any type. */
export type CpReq = {
  [Field in
    | keyof CpChat
    | 'turn'
    | 'token'
    | 'undo'
    | 'harness'
    | 'rollback'
    | 'force'
    | 'shown'
    | 'also'
    | 'as']?: unknown;
};

function shaped(value: unknown, shape: RegExp, refusal: string): string {
  if (typeof value === 'string' && shape.test(value)) return value;
  throw new Error(refusal);
}

const turnOf = (turn: unknown) => shaped(turn, /^[\w.-]{1,64}$/, tx('找不到这一轮的位置'));

/** Names that fit no turn or file match none. */
const namesOf = (names: unknown): string[] =>
  Array.isArray(names) ? names.filter((name) => typeof name === 'string') : [];

function rewindOf({ rollback, harness }: CpReq): (RollbackSpec & { harness: Harness }) | undefined {
  if (rollback === undefined) return undefined;
  if (!isRecord(rollback)) throw new Error(tx('找不到这一轮的位置'));
  return { ...cutOf(rollback), harness: harnessOf(harness) };
}

const answering =
  <Result>(operate: (chat: CpChat, request: CpReq) => Promise<Result> | Result) =>
  async (request?: CpReq | null): Promise<Result | CpFailure> => {
    try {
      return await operate(placeOf(request ?? {}), request ?? {});
    } catch (error) {
      return { ok: false, error: errorText(error).slice(0, MAX_ERROR) };
    }
  };

/** Both are called at each request, so what they give may be made on first use. */
export function createCpOps(
  service: () => Checkpoints,
  core: () => Pick<Corvash, 'rollback' | 'othersAt' | 'holdRestore'>,
) {
  const ok = true as const;

  /** No turn starts in the folder while its files are written. */
  async function holding<T>({ sid, root }: CpChat, write: () => Promise<T>): Promise<T> {
    const release = core().holdRestore(sid, root);
    try {
      return await write();
    } finally {
      release();
    }
  }

  const finishCopy = answering(async ({ sid, root }, { force }) => ({
    ok,
    ...(await finishWorktree(sid, root, force === true)),
  }));

  return {
    list: answering(async ({ sid, root }) => {
      const list = await service().list(sid, root);
      const { interrupted, latest } = await service().undoPoints(sid, root);
      // An undo point is named by its time. Who has gone on since has taken the files as they were.
      const turnsSince = (id: string) =>
        list.filter(({ at, phase }) => phase === 'pre' && at * 1000 > Number(id)).length;
      const isOpen = interrupted && turnsSince(interrupted) === 0;
      // That the restore took too much may show only in the next answer.
      const isRecent = latest && turnsSince(latest) < 2;
      return { ok, list, ...(isOpen && { interrupted }), ...(isRecent && { restored: latest }) };
    }),
    turn: answering(async ({ sid, root }, { turn }) => ({
      ok,
      ...(await service().turnDiff(sid, root, turnOf(turn))),
    })),
    plan: answering(({ sid, root }, { turn, shown }) =>
      service().plan(sid, root, turnOf(turn), shown === undefined ? undefined : namesOf(shown)),
    ),
    notShown: answering(async ({ sid, root }, { turn, shown }) => ({
      ok,
      files: await service().notShown(sid, root, turnOf(turn), namesOf(shown)),
    })),

    restore: answering<CpRestoreOut>(async (chat, request) => {
      const token = shaped(request.token, /^[0-9a-f]{24}$/, tx('还原的确认已经过期，请重新查看改动'));
      const rewind = rewindOf(request);
      let rolledBack: RolledBack | undefined;
      const rollback =
        rewind &&
        (async () => {
          rolledBack = await core().rollback({ ...chat, ...rewind });
        });
      const result = await holding(chat, () =>
        service().restore(chat.sid, chat.root, token, rollback, namesOf(request.also)),
      );
      return result.ok ? { ...result, ...rolledBack } : result;
    }),

    undo: answering((chat, { undo }) => {
      const id = shaped(undo, /^\d{1,16}$/, tx('撤销点已经不存在了'));
      return holding(chat, () => service().undo(chat.sid, chat.root, id));
    }),

    copy: answering(async ({ sid, root }, { as }) => ({
      ok,
      copied: await service().copy(sid, root, shaped(as, /^.{1,200}$/, tx('找不到这段对话'))),
    })),
    prune: answering(async ({ sid, root }) => ({ ok, removed: await service().prune(sid, root) })),

    worktree: answering(async ({ sid, root }) => {
      const copy = await createWorktree(sid, root);
      if (!copy) throw new Error(tx('独立工作副本只能用在有提交的 git 项目里'));
      return { ok, root: copy.root, branch: copy.branch };
    }),

    /** Also when the project's folder in the copy is gone: the chat could then neither go on there nor leave. */
    async worktreeFinish(request?: CpReq | null) {
      const copy = copyAround(request?.root);
      if (copy && isRemovedCopy(copy)) return { ok, removed: true as const };
      return finishCopy({ ...request, ...(copy && { root: copy }) });
    },

    shared: answering(({ sid, root }) => ({ ok, others: core().othersAt(root, sid).length })),
  };
}
