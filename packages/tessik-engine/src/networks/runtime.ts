import { readFile, stat } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import type { Texts } from '@lumivane/core/music';
import type { InferenceSession } from 'onnxruntime-node';
import { missingRuntime } from '../engine/index.ts';

/** `shape` holds a text for each size that is free. */
export interface Port {
  name: string;
  /** That of its numbers, such as `float32`. */
  type: string;
  shape: readonly (number | string)[];
}

export type Backend = 'cpu' | 'gpu';

export interface Feed {
  data: ArrayLike<number>;
  shape: number[];
}

/** A trained model, ready to run. */
export interface Network {
  inputs: Port[];
  outputs: Port[];
  backend: Backend;
  /** Why it is not the one that was asked for. */
  reason?: Texts;
  /** Takes of the feeds what the file asks for, in its own types. The results come in the order of `outputs`. */
  run(feeds: Record<string, Feed>): Promise<Float32Array[]>;
  /** Gives its memory back. */
  close(): Promise<void>;
}

const portsOf = (ports: readonly InferenceSession.ValueMetadata[]): Port[] =>
  ports.map((port) => ({
    name: port.name,
    type: port.isTensor ? port.type : 'none',
    shape: port.isTensor ? port.shape : [],
  }));

/** Plain numbers as the types that files ask for. */
const TYPED = {
  float32: (data: ArrayLike<number>) => (data instanceof Float32Array ? data : Float32Array.from(data)),
  float16: (data: ArrayLike<number>) => Float16Array.from(data),
  int64: (data: ArrayLike<number>) => BigInt64Array.from(Array.from(data, (value) => BigInt(Math.round(value)))),
  bool: (data: ArrayLike<number>) => Uint8Array.from(data, Number),
};

const NO_CARD: Texts = {
  zh: '这台电脑用的运行库不支持显卡',
  en: 'The runtime for this computer knows no graphics card',
};

/** The quick runtime has no program for some computers; there the same models run in WebAssembly. */
async function load() {
  try {
    return { ...(await import('onnxruntime-node')), isQuick: true };
  } catch {
    const web = await import('onnxruntime-web').catch((error) => {
      throw missingRuntime() ?? error;
    });
    return { ...web, isQuick: false };
  }
}

/** Whether this computer has to do without the quick runtime. */
export const isSlow = async (): Promise<boolean> => !(await load()).isQuick;

export async function openNetwork(file: string, wanted: Backend): Promise<Network> {
  const { InferenceSession, Tensor, env, isQuick } = await load();
  // Half of the cores are left to whatever plays meanwhile.
  const threads = Math.max(1, Math.floor(availableParallelism() / 2));
  if (!isQuick) env.wasm.numThreads = threads;
  const options = {
    intraOpNumThreads: threads,
    logSeverityLevel: 3,
    // Threads that wait by spinning take the processor from whatever else runs.
    extra: { session: { intra_op: { allow_spinning: '0' } } },
  } as const;
  const open = async (executionProviders: string[]): Promise<InferenceSession> =>
    isQuick
      ? InferenceSession.create(file, { ...options, executionProviders })
      : InferenceSession.create(await readFile(file), options);
  let reason = wanted === 'gpu' && !isQuick ? NO_CARD : undefined;
  const onCard =
    wanted === 'gpu' && isQuick
      ? await open(['webgpu', 'cpu']).catch(({ message }: Error) => {
          // Before that stands the place in the runtime's own sources.
          const said = /Failed .*/.exec(message)?.[0] ?? message;
          reason = { zh: said, en: said };
        })
      : undefined;
  const session =
    onCard ??
    (await open(['cpu']).catch((error: Error) => {
      // Whoever reads it knows the file, and not where it lies.
      error.message = error.message.replace(/^Load model from .* failed: ?/, '');
      throw error;
    }));
  const inputs = portsOf(session.inputMetadata);
  return {
    inputs,
    outputs: portsOf(session.outputMetadata),
    backend: onCard ? 'gpu' : 'cpu',
    ...(reason !== undefined && { reason }),
    async run(feeds) {
      const tensors = inputs.map(({ name, type }) => {
        const feed = feeds[name];
        if (!feed) throw new Error(`It asks for “${name}”`);
        if (!Object.hasOwn(TYPED, type)) throw new Error(`It asks for “${name}” as ${type}`);
        const data = TYPED[type as keyof typeof TYPED](feed.data);
        const tensor = new Tensor(type as 'float32', data as Float32Array, feed.shape);
        // The quick runtime knows short floats by their bits only.
        if (data instanceof Float16Array)
          Object.defineProperty(tensor, 'data', { value: new Uint16Array(data.buffer) });
        return [name, tensor];
      });
      const results = await session.run(Object.fromEntries(tensors));
      return session.outputNames.map((name) => {
        const { data } = results[name];
        return data instanceof Float32Array ? data : Float32Array.from(data as ArrayLike<number>, Number);
      });
    },
    close: () => session.release(),
  };
}

const kept = new Map<string, { key: string; network: Network }>();

/** The last one for each use stays open, as long as its file is the same. */
export async function keptNetwork(file: string, wanted: Backend, use = ''): Promise<Network> {
  const { size, mtimeMs } = await stat(file);
  const key = JSON.stringify([file, size, mtimeMs, wanted]);
  const former = kept.get(use);
  if (former?.key === key) return former.network;
  kept.delete(use);
  await former?.network.close();
  const network = await openNetwork(file, wanted);
  kept.set(use, { key, network });
  return network;
}
