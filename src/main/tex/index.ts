/*
 * Answers the TeX channels: which engine there is, compiling a source and cancelling. The engine
 * and compile modules are imported on first use. Each compilation is in `running` from before that
 * import until it ends, so a cancel can reach it at any point.
 */
import { dirname, join, relative, sep } from 'node:path';
import type { TexResult } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { Sender } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { resolveBelowVault, resolveInVault } from '../library/index.ts';

/** The compilations under way, each with its source's library path. */
const running = new Map<AbortController, string>();

const findEngine = async () => (await import('./engines.ts')).findEngine();

/** The folder right below the library in which a file lies, or the file's own. */
function setOf(file: string, root: string): string {
  // With the library at `/lib`, `/lib/set/papers/a.tex` gives `/lib/set`, while `/lib/a.tex` gives
  // `/lib` itself.
  const [first = '', ...rest] = relative(root, file).split(sep);
  return rest.length > 0 ? join(root, first) : dirname(file);
}

async function compileSource(sender: Sender, path: string): Promise<TexResult> {
  const file = resolveBelowVault(path, sender);
  if (!/\.tex$/i.test(file)) throw new Error(tx('路径不在书库内'));
  const job = new AbortController();
  running.set(job, path);
  try {
    const { compile } = await import('./compile.ts');
    // Only a phone's compilation is confined to the source's set.
    const only = sender.window?.role === 'phone' ? setOf(file, resolveInVault('', sender)) : undefined;
    return await compile(file, await findEngine(), job.signal, only);
  } finally {
    running.delete(job);
  }
}

export function registerTex(): void {
  handle('tex:engine', async () => (await findEngine())?.name ?? null);
  handle('tex:compile', compileSource);
  handle('tex:cancel', (_, path) => {
    // Aborts every compilation of that path; each removes its own entry when it ends.
    for (const [job, source] of running) if (source === path) job.abort();
  });
}
