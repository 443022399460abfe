import type { QuickJSHandle, QuickJSWASMModule } from 'quickjs-emscripten-core';
import { PRELUDE } from './prelude.ts';

/** A workflow's script with all that it may use. */
export interface ScriptBundle {
  script: string;
  /** The texts of the saved scripts that it calls, by name. */
  saved: Record<string, string>;
  args?: unknown;
}

export type ToSandbox = ({ t: 'run' } & ScriptBundle) | { t: 'answer'; id: number; value?: unknown; error?: string };

/** `done` or `error` is the last message. */
export type FromSandbox =
  | { t: 'agent'; id: number; prompt: string; options: Record<string, unknown> }
  | { t: 'phase' | 'log'; text: string }
  /** The script goes on after this error. */
  | { t: 'problem'; text: string }
  | { t: 'done'; result: string }
  | { t: 'error'; message: string; limit?: SandboxLimit };

export type SandboxLimit = 'memory' | 'time' | 'agents' | 'stuck';

/** The way to one sandbox. One that dies says so with an `error`, unless it was killed. */
export interface ScriptPort {
  post(message: ToSandbox): void;
  on(handler: (message: FromSandbox) => void): void;
  kill(): void;
}

export const SANDBOX_MEMORY = 256 * 1024 * 1024;
export const MAX_AGENTS = 500;
/** How long a script may compute without waiting for an agent. */
export const MAX_BUSY_MS = 60_000;

const STACK_SIZE = 1024 * 1024;
/** A script must not flood the main process: further notes are dropped, and a larger message is refused. */
const MAX_NOTES = 2000;
const MAX_MESSAGE = 400_000;

/** Runs one script, which can reach nothing but the port. Call it in a thread that can be ended from outside. */
export function serveSandbox(
  engine: QuickJSWASMModule,
  port: { post(message: FromSandbox): void; on(handler: (message: ToSandbox) => void): void },
  maxBusyMs = MAX_BUSY_MS,
): void {
  const runtime = engine.newRuntime({ memoryLimitBytes: SANDBOX_MEMORY, maxStackSizeBytes: STACK_SIZE });
  const vm = runtime.newContext();
  const counts = { agents: 0, answers: 0, notes: 0 };
  let receive: QuickJSHandle | undefined;
  let deadline = 0;
  let ended = false;

  function end(message: FromSandbox): void {
    if (!ended) port.post(message);
    ended = true;
  }
  const exceed = (limit: SandboxLimit) => end({ t: 'error', message: limit, limit });
  const fail = (message: string) => (/out of memory/.test(message) ? exceed('memory') : end({ t: 'error', message }));

  function fromScript(json: string): void {
    if (ended) return;
    if (json.length > MAX_MESSAGE) throw new RangeError(`A prompt may have at most ${MAX_MESSAGE} characters`);
    // The script can change how its own messages are written, so no field is taken on trust.
    const { t, id, text, options } = JSON.parse(json);
    if (t === 'done') end({ t, result: String(text) });
    else if (t === 'error') fail(String(text));
    else if (t === 'agent') {
      if (++counts.agents > MAX_AGENTS) exceed('agents');
      else port.post({ t, id: Number(id), prompt: String(text), options: { ...options } });
    } else if (['phase', 'log', 'problem'].includes(t) && ++counts.notes <= MAX_NOTES)
      port.post({ t, text: String(text).slice(0, 1000) });
  }

  function load(): QuickJSHandle {
    const send = vm.newFunction('send', (json) => fromScript(vm.getString(json)));
    const install = vm.unwrapResult(vm.evalCode(PRELUDE, 'prelude'));
    return vm.unwrapResult(vm.callFunction(install, vm.undefined, send));
  }

  runtime.setInterruptHandler(() => {
    if (Date.now() > deadline) exceed('time');
    return ended;
  });

  port.on((message) => {
    if (ended) return;
    deadline = Date.now() + maxBusyMs;
    if (message.t === 'answer') counts.answers++;
    try {
      receive ??= load();
      const json = vm.newString(JSON.stringify(message));
      vm.unwrapResult(vm.callFunction(receive, vm.undefined, json)).dispose();
      json.dispose();
      vm.unwrapResult(runtime.executePendingJobs());
      if (counts.answers === counts.agents) exceed('stuck');
    } catch (error) {
      fail(String((error as Error | null)?.message ?? error));
    }
  });
}
