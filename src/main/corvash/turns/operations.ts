// Operations on a whole conversation that run no turn. They can't be stopped, and exclude all else in their chat.
import type { ChatRef, ForkOpts, RollbackOpts } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { capsOf, type KvDeps, type ShellAdapter } from '../adapter/index.ts';
import { runEnv } from '../settings/index.ts';
import type { Core } from './live.ts';
import { detect, isUsable, notFoundText } from './preparation.ts';
import { busyError } from './request.ts';

const NEEDS = {
  fork: {
    cap: 'fork',
    unsupported: () => tx('这个外壳不支持分叉'),
    noSession: () => tx('这段对话还没有外壳会话，不能分叉'),
  },
  rollback: {
    cap: 'rollback',
    unsupported: () => tx('这个外壳不支持回退'),
    noSession: () => tx('这段对话还没有外壳会话，不能回退'),
  },
  goalOp: {
    cap: 'goal',
    unsupported: () => tx('这个外壳不支持目标'),
    noSession: () => tx('这段对话还没有外壳会话，没有目标'),
  },
} as const;

type Target = Omit<Parameters<NonNullable<ShellAdapter['goalOp']>>[1], 'op'>;

export function createOperations({ deps, chats }: Core) {
  async function exclusive<T>(sid: string, operation: () => Promise<T>): Promise<T> {
    if (chats.isBusy(sid)) throw busyError();
    chats.operating.add(sid);
    try {
      return await operation();
    } finally {
      chats.operating.delete(sid);
    }
  }

  const onSession = <T>(
    method: keyof typeof NEEDS,
    { sid, root, harness: { shell, session } }: ChatRef,
    call: (adapter: ShellAdapter, ports: KvDeps, target: Target) => Promise<T>,
  ): Promise<T> =>
    exclusive(sid, async () => {
      const adapter = deps.adapters.require(shell);
      const { stateError, configEnv } = adapter.meta;
      const info = await detect(deps, shell);
      if (!isUsable(info))
        throw new Error(stateError?.[info.state]?.(info.name, info.version) ?? notFoundText(info.name));
      const { cap, unsupported, noSession } = NEEDS[method];
      if (!capsOf(adapter, info)[cap] || !adapter[method]) throw new Error(unsupported());
      if (!session) throw new Error(noSession());
      const env = { ...deps.env, ...runEnv(deps.settings?.get(shell), configEnv) };
      return call(adapter, { ...deps, env }, { sid, root, session, info });
    });

  return {
    /** Fails while the chat is busy, and keeps it busy until the operation has ended. */
    exclusive,
    /** The session that it gives is for a new chat; this one keeps its own. */
    fork: ({ head, atTurn, as, ...chat }: ForkOpts) =>
      onSession('fork', chat, (adapter, ports, target) => {
        const fork = () => adapter.fork!(ports, { ...target, head, atTurn });
        return (as && deps.handoff?.fork?.(chat, as, fork)) || fork();
      }),
    /** Gives the session to use from now on. It runs during a restore too, which calls it. */
    rollback: ({ turns = 1, drop, keep, ...chat }: RollbackOpts) =>
      onSession('rollback', chat, (adapter, ports, target) => {
        const rollBack = () => adapter.rollback!(ports, { ...target, turns, drop, keep });
        return deps.handoff?.rollback?.(chat, rollBack) ?? rollBack();
      }),
    goalOp: ({ op, ...chat }: ChatRef & { op: 'pause' | 'clear' | 'get' }) =>
      onSession('goalOp', chat, (adapter, ports, target) => adapter.goalOp!(ports, { ...target, op })),
  };
}
