import { isRealBot, SHARED_MEMORY } from '@lumivane/core/bots';
import { loadChats } from '../chats/live-chats.ts';
import type { VaultState } from '../engine.ts';
import { botChanged } from '../status.ts';
import { forgetWork } from './bot-work.ts';
import { lostClaim, removeBot } from './claims.ts';
import { checkEditOf, checkEdits, checkOutsideEdit, keepClaim, keyOf, loadBot } from './definitions.ts';
import { readMemory, showMemory } from './memories.ts';
/** Something in the `.bots` folder is another than before. */
export const onDefinitionChanged = (library: VaultState, path: string): Promise<void> =>
  library.defQ(() => readChange(library, path));

/** Takes up what stands in a file of `.bots`. Call it on the library's `defQ`, also before that file is replaced. */
export async function readChange(library: VaultState, path: string): Promise<void> {
  const [botId = '', file = ''] = path.split('/');
  const isMemory = file === 'memory.md';
  if (!library.active || !(isRealBot(botId) || (botId === SHARED_MEMORY && isMemory))) return;
  const loaded = library.bots.get(botId);
  if (isMemory) {
    if (botId !== SHARED_MEMORY && !loaded) return;
    const isEdit = await checkEditOf(library, botId, loaded, await library.defs.read(path));
    if (isEdit || loaded?.mine === false) showMemory(library, await readMemory(library, botId));
    return;
  }
  const wasMine = loaded?.mine;
  const wasGiven = loaded?.handover === 'given';
  const entry = await loadBot(library, botId, loaded?.config ?? (await library.vs.config.get(botId)) ?? undefined);
  if (!entry) {
    // Rejects while the library's disk is away: then no bot was deleted.
    if (loaded && !(await library.defs.has(keyOf(botId, 'bot.md')))) await removeBot(library, botId);
    return;
  }
  if (wasMine && !entry.mine) await lostClaim(library, entry);
  if (wasGiven && !entry.handover && !entry.mine) await forgetWork(library, botId);
  if (!wasMine && entry.mine) await loadChats(library, botId);
  if (file === 'host.json') await keepClaim(library, entry);
  if (!wasMine && entry.mine) await checkEdits(library, botId);
  else if (entry.mine && file === 'bot.md') await checkOutsideEdit(library, botId, file, await library.defs.read(path));
  botChanged(library, entry);
}
