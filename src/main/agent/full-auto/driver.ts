import type { AutoEngine } from '@lumivane/ai/full-auto';
import { mt } from '@lumivane/core/i18n';
import { ENGINE_ERRORS, TessikError } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { withMainClient } from '../../music/index.ts';
import { type ClientRunner, type MusicProject, musicToolSpecs, projectOf } from '../music/index.ts';

/** Runs end with the engine's process. The song stays. */
const LOST = new Set<string>(['flow.run_gone', ENGINE_ERRORS.disconnected, ENGINE_ERRORS.notOpen]);

function explained(error: unknown): unknown {
  if (!(error instanceof TessikError) || !LOST.has(error.code)) return error;
  const text = mt(
    '音乐引擎中途重新启动了，歌还在，可以接着自动',
    'the music engine has started anew; the song is there, and full auto can be resumed',
  );
  return new Error(text, { cause: error });
}

/** The engine's driver on one song. It stays with the engine until `release`, however long a model thinks. */
export function driverOf({ open }: MusicProject, isQuitting: () => boolean): AutoEngine & { release(): void } {
  const { promise: released, resolve: release } = Promise.withResolvers<void>();
  // Whoever asks first hears of an engine that can't be had.
  withMainClient(() => released).catch(() => {});
  const client: ClientRunner = async (run) => {
    if (isQuitting()) throw new Error('The application is quitting');
    return withMainClient(run);
  };
  const on = <T>(run: (project: ProjectClient) => Promise<T> | T) =>
    client(async (engine) => run(await projectOf(engine, open)));
  const step = <T>(run: (project: ProjectClient) => Promise<T>) =>
    on(run).catch((error) => {
      throw explained(error);
    });
  return {
    release,
    async status() {
      // By these the user's rules are judged, before anything begins.
      await musicToolSpecs(client);
      return on((project) => (project.supports('agent.harnessRunOpen') ? project.stageStatus() : null));
    },
    open: (config) => on((project) => project.harnessRunOpen(config)),
    next: (runId, signal) => step((project) => project.call('agent.harnessNext', { runId }, { signal })),
    feed: (runId, feed, signal) => step((project) => project.call('agent.harnessFeed', { runId, ...feed }, { signal })),
    close: (runId) => on((project) => project.harnessClose(runId)),
  };
}
