import type { TexResult } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { handle } from '../channels/index.ts';
import { resolveBelowVault } from '../library/index.ts';

/** The compilations under way, each with its source's library path. */
const running = new Map<AbortController, string>();

const findEngine = async () => (await import('./engines.ts')).findEngine();

async function compileSource(path: string): Promise<TexResult> {
  const file = resolveBelowVault(path);
  if (!file.endsWith('.tex')) throw new Error(tx('路径不在书库内'));
  const job = new AbortController();
  running.set(job, path);
  try {
    const { compile } = await import('./compile.ts');
    return await compile(file, await findEngine(), job.signal);
  } finally {
    running.delete(job);
  }
}

export function registerTex(): void {
  handle('tex:engine', async () => (await findEngine())?.name ?? null);
  handle('tex:compile', (_, path) => compileSource(path));
  handle('tex:cancel', (_, path) => {
    for (const [job, source] of running) if (source === path) job.abort();
  });
}
