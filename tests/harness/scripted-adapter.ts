// A shell that lives in the test's own process, whose every turn the test plays by hand.
import type { ShellCaps } from '@lumivane/core/channels';
import type {
  KvDeps,
  RunTurn,
  Send,
  ShellAdapter,
  TurnCtl,
  TurnRequest,
  TurnResult,
} from '../../src/main/corvash/adapter/index.ts';
import { metaOf, type ShellMeta } from '../../src/main/corvash/catalog/index.ts';

export interface ScriptedTurn {
  deps: KvDeps;
  req: TurnRequest;
  /** Its `abort` ends the turn as stopped, until the test replaces it. */
  ctl: TurnCtl;
  send: Send;
  end(result?: Partial<TurnResult>): void;
  reject(error: Error): void;
}

export interface AdapterScript {
  meta?: Partial<ShellMeta>;
  caps?: Partial<ShellCaps>;
  /** Plays every turn. Without it a turn waits until the test ends it. */
  play?(turn: ScriptedTurn): unknown;
}

/** Its id is `scripted`; it can do all that a shell can, and a project configures it by `.mcp.json`. */
export function scriptedAdapter({ meta, caps, play }: AdapterScript = {}) {
  const base = metaOf('claude')!;
  const turns: ScriptedTurn[] = [];
  const begun: PromiseWithResolvers<ScriptedTurn>[] = [];
  const slot = (index: number) => (begun[index] ??= Promise.withResolvers());

  const runTurn: RunTurn = (deps, req, ctl, send) =>
    new Promise((resolve, reject) => {
      const end: ScriptedTurn['end'] = (result) => resolve({ aborted: false, failed: false, ...result });
      const turn = { deps, req, ctl, send, end, reject };
      ctl.abort = () => end({ aborted: true });
      slot(turns.push(turn) - 1).resolve(turn);
      Promise.resolve(play?.(turn)).catch(reject);
    });

  const adapter: ShellAdapter = {
    meta: {
      ...base,
      ...{ id: 'scripted', name: 'Scripted', trust: { files: ['.mcp.json'], plainChoice: true } },
      caps: { ...base.caps, goal: true, ...caps },
      ...meta,
    },
    runTurn,
    models: async () => ({ models: [{ id: 'default', name: 'Default', default: true }] }),
    mcpAttach: (servers) => ({ config: { servers } }),
  };

  return {
    adapter,
    /** Those that have begun. */
    turns,
    /** Waits until the turn of this number, from 0, has begun. */
    turn: (index = 0): Promise<ScriptedTurn> => slot(index).promise,
  };
}
