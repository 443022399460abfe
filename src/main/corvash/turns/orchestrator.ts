import type { KvEvent, ShellId } from '@lumivane/core/channels';
import { isInside, realOf } from '../../workspace/index.ts';
import type { Img, Send } from '../adapter/index.ts';
import { type Core, createChats, isStopped } from './live.ts';
import { createOperations } from './operations.ts';
import type { CoreDeps, PromptOpts } from './ports.ts';
import { abort, lateEvent, prompt, shielded } from './request.ts';
import { type Steer, steer } from './steering.ts';

export type Corvash = ReturnType<typeof createCorvash>;

/** Runs the requests of all hub chats. It decides by a shell's capabilities and its adapter's methods, never by its id. */
export function createCorvash(deps: CoreDeps) {
  const chats = createChats(deps);
  const core: Core = { deps, chats };
  const { running, restores, lastRuns } = chats;
  const registry = deps.adapters;

  return {
    registry,
    ...createOperations(core),

    /**
     * Resolves when the request has ended, its queued messages included, with exactly one `done`. It rejects, without
     * any event, only while the chat is busy or files are being restored in a related folder.
     */
    prompt: (opts: PromptOpts): Promise<void> => prompt(core, opts),
    goal: (opts: Omit<PromptOpts, 'compact'> & Required<Pick<PromptOpts, 'goal'>>): Promise<void> => prompt(core, opts),
    compact: (opts: Omit<PromptOpts, 'text' | 'compact'>): Promise<void> =>
      prompt(core, { ...opts, text: '', compact: true }),

    /** False when no request is running, or it ended meanwhile: the message is then the caller's again. */
    steer: (sid: string, id: string, text: string, images: Img[] | undefined, mode: Steer['mode'], send: Send) =>
      steer(core, { sid, id, text, images, mode, send }),

    unqueue(sid: string, id: string): boolean {
      const queue = running.get(sid)?.queue ?? [];
      const position = queue.findIndex((item) => item.id === id);
      if (position >= 0) queue.splice(position, 1);
      return position >= 0;
    },

    abort: (sid: string): void => abort(core, sid),

    stopAll(): void {
      for (const sid of [...running.keys()]) abort(core, sid);
      for (const adapter of registry.list()) shielded(core, '', 'stop', () => adapter.stopAll?.());
    },

    /** For a chat that was deleted. The shells' own session files stay. */
    reset(sid: string): void {
      chats.forget(sid);
      abort(core, sid);
      for (const adapter of registry.list()) shielded(core, sid, 'stop', () => adapter.stop?.(sid));
    },

    /** For a chat that goes on in another shell. What the former one still did could be neither seen nor stopped. */
    leftShell(sid: string): void {
      const former = !running.has(sid) && registry.get(lastRuns.get(sid)?.harness.shell ?? '');
      if (former) {
        shielded(core, sid, 'stop', () => former.stopBg?.(sid));
        shielded(core, sid, 'stop', () => former.stop?.(sid));
      }
      lastRuns.delete(sid);
    },

    /** Whether there were background tasks to stop. */
    stopBg(sid: string): boolean {
      const live = running.get(sid);
      if (live) return !isStopped(live) && (live.ctl.stopBg?.() ?? false);
      return registry.list().some((adapter) => adapter.stopBg?.(sid));
    },

    /** Puts an event among those of the running request; without one it is dropped. */
    note: (sid: string, event: KvEvent): void => running.get(sid)?.exit.push(event),
    /** The same, but between requests it goes to the sink of the last one. */
    lateEvent: (sid: string, event: KvEvent): void => lateEvent(core, sid, event),

    running: (sid: string): boolean => running.has(sid),
    runningCount: (): number => running.size,
    runningOf: (shell: ShellId): number =>
      [...running.values()].filter(({ opts }) => opts.harness.shell === shell).length,
    /** The other chats that run in this folder, inside it or around it. */
    othersAt(root: string, sid: string, onlyWithin = false): string[] {
      const real = realOf(root);
      const others = chats.othersAt(real, sid).filter((live) => !onlyWithin || isInside(live.root, real));
      return others.map(({ opts }) => opts.sid);
    },

    /** Until the result is called, no request but a compaction starts in a related folder. */
    holdRestore(sid: string, root: string): () => void {
      restores.set(sid, realOf(root));
      return () => void restores.delete(sid);
    },
  };
}
