import { type BotId, type BotMemory, SHARED_MEMORY } from '@lumivane/core/bots';
import { readMemoryFile, writeMemoryFile } from '../../files/index.ts';
import type { VaultState } from '../engine.ts';
import { checkMemory, writeDefinition } from './definitions.ts';

/** The memory of a bot, or the one that all bots share. */
export async function readMemory({ defs }: VaultState, botId: BotId): Promise<BotMemory> {
  return readMemoryFile((await defs.read(`${botId}/memory.md`)) ?? '', botId);
}

export function showMemory(library: VaultState, memory: BotMemory): void {
  const { botId } = memory;
  if (library.active)
    library.host.clients.push({ t: 'memory', memory }, { kind: 'state', ...(botId !== SHARED_MEMORY && { botId }) });
}

/** One change after another. A change that throws, or gives the same memory back, writes nothing. */
export const changeMemory = (
  library: VaultState,
  botId: BotId,
  change: (memory: BotMemory) => BotMemory,
): Promise<BotMemory> =>
  library.memoryQ(async () => {
    await checkMemory(library, botId);
    const old = await readMemory(library, botId);
    const next = change(old);
    if (next === old) return old;
    const text = writeMemoryFile(next);
    await writeDefinition(library, botId, 'memory.md', text);
    // As it is stored, which gives new entries their ids.
    const stored = readMemoryFile(text, botId);
    showMemory(library, stored);
    return stored;
  });
