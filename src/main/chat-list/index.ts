import { handle } from '../channels/index.ts';
import { resolveInVault } from '../library/index.ts';

export const readChatTranscript = async (file: string): Promise<unknown[]> =>
  (await import('./front.ts')).readChatTranscript(file);

/** Lets a page list and show conversations without their transcripts passing through it. */
export function registerChatList(): void {
  handle('chat:front', async (sender, path) =>
    (await import('./front.ts')).readChatFront(resolveInVault(path, sender)),
  );
  handle('chat:heads', async (sender, paths) => {
    const files = paths.map((path) => resolveInVault(path, sender));
    return (await import('./heads.ts')).readChatHeads(files);
  });
}
