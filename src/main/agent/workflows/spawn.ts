import { Worker } from 'node:worker_threads';
import type { ScriptPort } from '@lumivane/ai/sandbox';

/** Each frame of a script takes far more of the thread's stack than of the engine's, which must be the first to run out. */
const STACK_MB = 32;

/** A sandbox in a thread of its own, so that no script can hold up the application. */
export function spawnScript(): ScriptPort {
  const worker = new Worker(new URL('./sandbox-worker.ts', import.meta.url), {
    env: {},
    resourceLimits: { stackSizeMb: STACK_MB },
  });
  let killed = false;
  return {
    post: (message) => worker.postMessage(message),
    on(handler) {
      const died = (message: string) => killed || handler({ t: 'error', message });
      worker.on('message', handler);
      worker.on('error', (error: Error) => died(error.message));
      worker.on('exit', (code) => died(`sandbox exited (${code})`));
    },
    kill() {
      killed = true;
      void worker.terminate();
    },
  };
}
