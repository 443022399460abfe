import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { KernelInfo, KernelMessage } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { saveFile } from '../save/index.ts';
import { Kernel, type KernelProgram } from './kernel.ts';
import { findPython } from './python.ts';

const KERNEL_PY = await readFile(new URL('./kernel.py', import.meta.url), 'utf8');

export interface KernelPorts {
  /** The notebook's place on disk; throws for one that is not in the library. */
  place(key: string): string;
  dataFolder: string;
  /** What a cell is told that asks for typed input. */
  noInput: string;
  tell(key: string, message: KernelMessage): void;
}

/** The kernels of the library's notebooks, one for each. */
export function createKernels({ place, dataFolder, noInput, tell }: KernelPorts) {
  const kernels = new Map<string, Kernel>();
  /** Also of those that are ending. */
  const names = new WeakMap<Kernel, string>();

  async function prepare(folder: string): Promise<KernelProgram> {
    const python = await findPython();
    if (!python) throw new Error(tx('没有找到 Python 3。请先安装 Python（https://www.python.org/downloads/）'));
    const script = join(dataFolder, 'kq_kernel.py');
    await saveFile(
      script,
      KERNEL_PY.replace('"{{no input}}"', () => JSON.stringify(noInput)),
    );
    return { python, script, folder };
  }

  /** It is recorded before anything is waited for, so that requests that come together share it. */
  function startKernel(key: string): Kernel {
    const running = kernels.get(key);
    if (running) return running;
    const name = () => names.get(kernel) as string;
    const forget = () => kernels.get(name()) === kernel && kernels.delete(name());
    const kernel = new Kernel(prepare(dirname(place(key))), (message) => {
      if (message.type === 'dead') forget();
      tell(name(), message);
    });
    names.set(kernel, key);
    kernel.ready.catch(forget);
    kernels.set(key, kernel);
    return kernel;
  }

  async function shutdown(key: string): Promise<void> {
    const kernel = kernels.get(key);
    kernels.delete(key);
    kernel?.stop();
    await kernel?.ended;
  }

  return {
    start: async (key: string) => startKernel(key).ready,
    execute: async (key: string, id: unknown, code: string) => startKernel(key).execute(id, code),
    interrupt: (key: string) => kernels.get(key)?.interrupt(),
    /** The former kernel's `dead` is told before this resolves. */
    async restart(key: string): Promise<KernelInfo> {
      const [, info] = await Promise.all([shutdown(key), startKernel(key).ready]);
      return info;
    },
    shutdown,
    /** Its notebook has another path now. */
    move(from: string, to: string): void {
      const kernel = kernels.get(from);
      if (!kernel || kernels.has(to)) return;
      kernels.delete(from);
      kernels.set(to, kernel);
      names.set(kernel, to);
    },
    shutdownKernels: () => Promise.all([...kernels.keys()].map(shutdown)),
  };
}
