/*
 * Runs the sync engine on a worker thread and answers, from this thread, the calls it sends back
 * for file changes, stored states, progress and the cloud drive. The answers work on variables
 * that each run sets at its start, so two runs of one returned function must not overlap. A WebDAV
 * remote crosses over as plain settings, while a cloud drive stays here and is reached call by
 * call. The worker is kept between runs until it has been idle.
 */
import { Worker } from 'node:worker_threads';
import { getLang, tx } from '@lumivane/core/i18n';
import { Dav, type Remote, type RemoteStat, type SyncResult } from '@lumivane/core/sync';
import { idleThread } from '../thread-calls/index.ts';
import { nodeLocal } from './local.ts';
import type { GivenRemote, GivenRun } from './run-worker.ts';
import { noteFailure, type RunPorts } from './runs.ts';

/** So many files of a cloud drive take a millisecond to hand over. */
const LISTED_AT_ONCE = 2000;

/**
 * Gives the function that runs the engine on a thread of its own: for a large library it works for seconds, in which no
 * window would get an answer. Files are changed here, each in its turn.
 */
export function runsInThread(dataFolder: string): (ports: RunPorts) => Promise<SyncResult | null> {
  let ports: RunPorts;
  let local: ReturnType<typeof nodeLocal>;
  let cloud: Remote;
  // Filled by 'cloud.walk' and used up by 'cloud.listed', so the walk has to come first.
  let listed: Iterator<[string, RemoteStat]>;

  async function givenRemote(): Promise<GivenRemote | null> {
    const remote = await ports.remote();
    if (!remote) return null;
    if (remote instanceof Dav) return remote.settings;
    cloud = remote;
    // Functions can't be posted to a thread, so flags tell the worker which optional methods it
    // may offer the engine.
    return { concurrency: cloud.concurrency, has: Boolean(cloud.has), hasSameContent: Boolean(cloud.hasSameContent) };
  }

  /** Each call reaches what the run of this moment uses. */
  const passedOn = (target: string, object: () => object, ...names: string[]) =>
    Object.fromEntries(
      names.map((name) => [
        `${target}.${name}`,
        (...args: never[]) =>
          (object() as Record<string, ((...args: never[]) => unknown) | undefined>)[name]?.(...args),
      ]),
    );

  // The names here are those that run-worker.ts calls. An optional method that is absent, such as
  // releaseSong, answers undefined instead of failing.
  const answers = {
    identity: () => local.shared.identity(),
    noteFolders: (found: string[]) => local.shared.noteFolders(found),
    remote: givenRemote,
    ...passedOn('local', () => local, 'isGone', 'write', 'flush', 'trash', 'remove', 'move'),
    ...passedOn('states', () => ports.states, 'read', 'replace', 'undivided', 'last', 'noteRun', 'forget'),
    ...passedOn('told', () => ports, 'onProgress', 'tellWindows', 'sourceMoved', 'releaseSong'),
    ...passedOn('cloud', () => cloud, 'check', 'get', 'put', 'remove', 'has', 'hasSameContent'),
    async 'cloud.walk'() {
      const files = await cloud.walk((done) => {
        const reason = ports.stopReason();
        // Throwing from the progress callback is how a stop reaches a listing that is still under
        // way here.
        if (reason) throw new Error(reason);
        ports.onProgress({ phase: 'scan', done, total: 0 });
      });
      listed = files.entries();
    },
    'cloud.listed'() {
      // The worker asks until it gets an empty batch: 4500 files come as 2000, 2000, 500 and then
      // none.
      const some: [string, RemoteStat][] = [];
      while (some.length < LISTED_AT_ONCE) {
        const { done, value } = listed.next();
        if (done) break;
        some.push(value);
      }
      return some;
    },
    'cloud.getWith': (path: string) => cloud.getWith(path, local.download),
    'cloud.putWith': (path: string, source: Parameters<typeof local.uploader>, expected: RemoteStat, size: number) =>
      cloud.putWith(path, local.uploader(...source), expected, size),
  };

  const thread = idleThread(
    () => new Worker(new URL('./run-worker.ts', import.meta.url), { workerData: dataFolder }),
    answers,
    (error) => (error as Error | undefined) ?? new Error(tx('同步停下了。已经传好的都在，下次从这里接着来')),
  );

  return async (given) => {
    const used = thread.use();
    const { worker, calls, idle } = used;
    // A running sync keeps the process alive; the idle thread, released again below, does not.
    worker.ref();
    ports = given;
    const { root, computer, key, remoteName, resolve, only, states } = given;
    local = nodeLocal(root, computer);
    // The stop reason and the disconnection go along as values of this moment. The listener below
    // is added in the same synchronous step, so no change can fall between the two.
    const run: GivenRun = {
      ...{ root, computer, key, remoteName, resolve, only },
      ...{ stateFile: states.file, lang: getLang() },
      ...{ stopReason: given.stopReason(), isDisconnected: given.isDisconnected() },
    };
    // The thread holds its own copies of both values, so each change is sent to it. A thread that
    // has ended can't take the call, and that failure doesn't matter.
    given.onStop?.(() => void calls.call('stop', given.stopReason(), given.isDisconnected()).catch(() => {}));
    try {
      return await calls.call<SyncResult | null>('run', run);
    } catch (error) {
      // Else the thread has noted it.
      if (used.hasEnded) await noteFailure(given, error);
      throw error;
    } finally {
      worker.unref();
      idle.refresh();
    }
  };
}
