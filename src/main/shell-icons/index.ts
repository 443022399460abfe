// The vendors' artwork is not shipped: a shell's icon is taken from its desktop application, where that is installed.
import { handle } from '../channels/index.ts';

export function registerShellIcons(): void {
  handle('agent:shellIcon', async (_, id) => (await import('./system.ts')).shellIcons.get(id));
}
