import { parentPort } from 'node:worker_threads';
import build from '@jitl/quickjs-singlefile-mjs-release-sync';
import { SANDBOX_MEMORY, serveSandbox } from '@lumivane/ai/sandbox';
import { newQuickJSWASMModuleFromVariant, newVariant } from 'quickjs-emscripten-core';

// Node has it, but its types come only with those of pages.
declare const WebAssembly: { Memory: new (limits: { initial: number; maximum: number }) => never };

const PAGE = 64 * 1024;

// The engine's own limit misses much of what it allocates; a memory that cannot grow further is exact.
const wasmMemory = new WebAssembly.Memory({ initial: 256, maximum: SANDBOX_MEMORY / PAGE });
const engine = await newQuickJSWASMModuleFromVariant(newVariant(build, { wasmMemory }));

serveSandbox(engine, {
  post: (message) => parentPort?.postMessage(message),
  on: (handler) => parentPort?.on('message', handler),
});
