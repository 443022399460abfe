import type { AutoEngine } from '@lumivane/ai/full-auto';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { withMainClient } from '../../music/index.ts';
import { type MusicProject, projectOf } from '../music/index.ts';

/** The engine's driver on one song. It stays with the engine until `release`, however long a model thinks. */
export function driverOf({ open }: MusicProject): AutoEngine & { release(): void } {
  const { promise: released, resolve: release } = Promise.withResolvers<void>();
  // Whoever asks first hears of an engine that can't be had.
  withMainClient(() => released).catch(() => {});
  const on = <T>(run: (project: ProjectClient) => Promise<T> | T) =>
    withMainClient(async (client) => run(await projectOf(client, open)));
  return {
    release,
    status: () => on((project) => (project.supports('agent.harnessRunOpen') ? project.stageStatus() : null)),
    open: (config) => on((project) => project.harnessRunOpen(config)),
    next: (runId, signal) => on((project) => project.call('agent.harnessNext', { runId }, { signal })),
    feed: (runId, feed, signal) => on((project) => project.call('agent.harnessFeed', { runId, ...feed }, { signal })),
    close: (runId) => on((project) => project.harnessClose(runId)),
  };
}
