/*
 * Answers the requests on the `kernel:` channels and sends what the kernels tell back as
 * `kernel:msg`, together with the notebook's key. The code behind it is imported at the first
 * start, execute or restart, and the handlers share the one promise for it. When another library
 * is chosen, the running kernels are shut down.
 */
import { tx } from '@lumivane/core/i18n';
import { getFolder } from '@lumivane/runtime';
import { broadcast, handle } from '../channels/index.ts';
import { onLibraryChosen, resolveBelowVault } from '../library/index.ts';

async function load(noInput: string) {
  const { createKernels } = await import('./kernels.ts');
  const kernels = createKernels({
    place: resolveBelowVault,
    dataFolder: getFolder('userData'),
    noInput,
    tell: (key, message) => broadcast('kernel:msg', key, message),
  });
  // In another library the same keys name other notebooks.
  onLibraryChosen(() => void kernels.shutdownKernels());
  return kernels;
}

export function registerKernel(): void {
  // Computed once, at registration: kernels that are loaded later still get the text in the
  // language of that moment.
  const noInput = tx('input() 在 Lumivane 的笔记本里不可用');
  let loading: ReturnType<typeof load> | undefined;
  // The promise is stored before it settles, so requests that come together get the same set of
  // kernels, and `onLibraryChosen` is subscribed to once.
  const kernels = () => (loading ??= load(noInput));
  handle('kernel:start', async (_, key) => (await kernels()).start(key));
  handle('kernel:execute', async (_, key, id, code) => (await kernels()).execute(key, id, code));
  // Waits for `loading` without setting it off: before the first kernel is asked for it is
  // undefined, and there is nothing to interrupt.
  handle('kernel:interrupt', async (_, key) => (await loading)?.interrupt(key));
  handle('kernel:restart', async (_, key) => (await kernels()).restart(key));
  handle('kernel:shutdown', async (_, key) => (await loading)?.shutdown(key));
  handle('kernel:move', async (_, from, to) => (await loading)?.move(from, to));
}
