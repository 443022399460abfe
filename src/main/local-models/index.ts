/*
 * Connects the `local:` channels, the host given to `provideLocalHost` and two exported helpers to
 * one local-model service. Registration only hands over functions; whichever of them runs first
 * makes `service()` import the module and create the service, and later calls share that promise.
 * The handlers keep no state: they turn loosely typed channel arguments into strings, numbers,
 * booleans or null where needed, and pass the service's result or rejection back.
 */
import { handle } from '../channels/index.ts';
import { provideLocalHost } from '../models/index.ts';
import type { LocalService } from './service.ts';

/**
 * Holds the promise and not the finished service, so calls that arrive during the import wait for
 * the same instance instead of creating a second one.
 */
let loading: Promise<LocalService> | undefined;

const service = () => (loading ??= import('./service.ts').then(({ createLocalService }) => createLocalService()));

/**
 * Undefined, null and '' all become null; a bare String() would turn a missing argument into the
 * text 'undefined'.
 */
const textOrNull = (value: unknown) => (value ? String(value) : null);

/** For a proxy in front of the engine: loads the model that a request names, and holds it until `release`. */
export const localPrepare = (fallbackKey: string) => async (body: Uint8Array, signal: AbortSignal) =>
  (await service()).localPrepare(fallbackKey)(body, signal);

/** Loads the model if it is a local one. */
export const prepareLocal = async (model: { provider: string; id: string }) => (await service()).prepareLocal(model);

export function registerLocalModels(): void {
  provideLocalHost(async () => {
    const { localHost, models } = await service();
    // models() must have finished before localHost is handed out; if it rejects, so does this
    // callback.
    await models();
    return localHost;
  });
  handle('local:status', async () => (await service()).status());
  handle('local:search', async (_, query) => (await service()).search(query ?? {}));
  handle('local:detail', async (_, repo) => (await service()).detail(String(repo)));
  handle('local:download', async (_, repo, variant) => (await service()).download(String(repo), textOrNull(variant)));
  // The job is passed on as it came, without the conversion that paths and keys get.
  handle('local:pause', async (_, job) => (await service()).downloads.pause(job));
  handle('local:resume', async (_, job) => (await service()).downloads.resume(job));
  handle('local:cancel', async (_, job) => (await service()).downloads.cancel(job));
  handle('local:delete', async (_, path) => (await service()).remove(String(path)));
  handle('local:load', async (_, key) => (await service()).load(String(key)));
  handle('local:unload', async () => (await service()).unload());
  handle('local:setCtx', async (_, tokens) => (await service()).setCtx(Number(tokens)));
  handle('local:loading', async () => (await service()).loading());
  handle('local:cancelLoad', async () => (await service()).cancelLoad());
  handle('local:setIdle', async (_, minutes) => (await service()).setIdle(Number(minutes)));
  handle('local:warm', async (_, key) => (await service()).warm(textOrNull(key)));
  handle('local:use', async ({ window }, owner, key) => (await service()).use(window, String(owner), textOrNull(key)));
  handle('local:setTools', async (_, key, on) => (await service()).setTools(String(key), Boolean(on)));
  handle('local:chooseDir', async ({ window }) => (await service()).chooseDir(window));
  handle('local:resetDir', async () => (await service()).setDir());
  handle('local:installEngine', async () => (await service()).installJob.start());
  handle('local:cancelInstall', async () => (await service()).installJob.cancel());
  handle('local:reveal', async (_, path) => (await service()).reveal(textOrNull(path)));
}
