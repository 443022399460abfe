import { readFile } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import type { Texts } from '@lumivane/core/music';
import type { InferenceSession } from 'onnxruntime-node';
import { missingRuntime } from '../engine/index.ts';

/** `shape` holds a text for each size that is free. */
export interface Port {
  name: string;
  shape: readonly (number | string)[];
}

export type Backend = 'cpu' | 'gpu';

/** A trained model, ready to run. */
export interface Network {
  inputs: Port[];
  outputs: Port[];
  backend: Backend;
  /** Why it is not the one that was asked for. */
  reason?: Texts;
  /** The results in the order of `outputs`. */
  run(feeds: Record<string, { data: Float32Array; shape: number[] }>): Promise<Float32Array[]>;
  /** Gives its memory back. */
  close(): Promise<void>;
}

const portsOf = (ports: readonly InferenceSession.ValueMetadata[]): Port[] =>
  ports.map((port) => ({ name: port.name, shape: port.isTensor ? port.shape : [] }));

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
  const options = { intraOpNumThreads: threads, logSeverityLevel: 3 } as const;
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
  const session = onCard ?? (await open(['cpu']));
  return {
    inputs: portsOf(session.inputMetadata),
    outputs: portsOf(session.outputMetadata),
    backend: onCard ? 'gpu' : 'cpu',
    ...(reason !== undefined && { reason }),
    async run(feeds) {
      const tensors = Object.entries(feeds).map(([name, { data, shape }]) => [name, new Tensor(data, shape)]);
      const results = await session.run(Object.fromEntries(tensors));
      return session.outputNames.map((name) => results[name].data as Float32Array);
    },
    close: () => session.release(),
  };
}
