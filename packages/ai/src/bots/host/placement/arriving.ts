/*
 * Brings a bot into this library from another computer, from an exported file or from a parcel
 * left behind in the library. The three entry points check what they were given and then meet in
 * arrive, which writes the files, loads the bot from them and claims it for this computer. The
 * mode decides how far the pack is believed: a handover may replace older files and keeps its
 * memory as it is, while a file only fills gaps and has its memory marked as tainted.
 */
import { type BotId, type BotImported, type BotListEntry, isRealBot } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { readBotFile, readMemoryFile, writeMemoryFile } from '../../files/index.ts';
import { type BotPack, openParcel, readPack } from '../../placement/index.ts';
import { botOf, type VaultState } from '../engine.ts';
import { HostError } from '../params.ts';
import { bookOf } from '../rules.ts';
import { listEntry } from '../status.ts';
import { claimBot } from './claims.ts';
import { claimOf, loadBot, parcelFile, writeDefinition } from './definitions.ts';
import { none, type PackMode } from './imports.ts';

/** Writes a bot's files where the library lacks them, or where sync has not brought the newest yet. */
async function writeFiles(library: VaultState, { bot: { id, md, memory } }: BotPack, mode: PackMode): Promise<void> {
  const { defs } = library;
  const [card, known] = [await defs.read(`${id}/bot.md`), await defs.read(`${id}/memory.md`)];
  const isMove = mode === 'handover';
  if (memory !== null && (card === null || isMove)) {
    const came = readMemoryFile(memory, id);
    // In a handover the higher rev wins: 7 replaces 5, while an equal or lower one leaves the file
    // alone. From a file, memory is written only if the library has none.
    const isNewer = known === null || (isMove && came.rev > readMemoryFile(known, id).rev);
    const entries = came.entries.map((entry) => ({ ...entry, tainted: true }));
    if (isNewer)
      await writeDefinition(library, id, 'memory.md', isMove ? memory : writeMemoryFile({ ...came, entries }));
  }
  // Last: with it the bot exists.
  const isNewer = card === null || (isMove && readBotFile(md, id).rev > readBotFile(card, id).rev);
  if (isNewer) await writeDefinition(library, id, 'bot.md', md);
}

/** A bot comes from another computer. */
export async function receiveBot(library: VaultState, id: BotId, given: unknown, by: string) {
  // The pack has to be of the very bot that was asked for, or a request for one bot could bring in
  // another.
  const pack = readPack(given);
  if (!pack || pack.bot.id !== id) throw new HostError('invalid', 'pack');
  return library.defQ(() => arrive(library, pack, 'handover', by));
}

async function arrive(library: VaultState, pack: BotPack, mode: PackMode, by: string) {
  // Comes before the first write, so that a rule book that fails to load leaves the library's
  // files untouched.
  if (pack.rules.length > 0) await bookOf(library);
  await writeFiles(library, pack, mode);
  const entry = await loadBot(library, pack.bot.id);
  if (!entry) throw new HostError('invalid', 'bot');
  return claimBot(library, entry, by, pack, mode);
}

export async function importBot(
  library: VaultState,
  given: unknown,
  by: string,
): Promise<{ entry: BotListEntry; imported: BotImported }> {
  return library.defQ(async () => {
    const pack = readPack(given);
    // Only a bot that runs here is a conflict. One that the library knows but that isn't this
    // computer's passes on to arrive.
    if (pack && library.bots.get(pack.bot.id)?.mine) throw new HostError('conflict', tx('这个 Bot 已经在这台电脑上了'));
    if (!pack || !isRealBot(pack.bot.id)) throw new HostError('invalid', tx('这不是 Bot 的迁移包'));
    const { imported = none() } = await arrive(library, pack, 'file', by);
    return { entry: listEntry(library, botOf(library, pack.bot.id)), imported };
  });
}

/** Takes a bot over that another computer has left in the library. */
export async function takeOver(library: VaultState, id: BotId, code: string, by: string) {
  const { defs } = library;
  return library.defQ(async () => {
    // The epoch of the current claim is part of the parcel's path, so a parcel from an earlier
    // epoch isn't picked up. Without a claim it counts as 0.
    const epoch = (await claimOf(library, id))?.epoch ?? 0;
    const path = parcelFile(id, epoch);
    const parcel = await defs.read(path);
    if (parcel === null) throw new HostError('not-found', tx('它还没同步到这台电脑，过一会儿再试'));
    const pack = await openParcel(parcel, code, id);
    if (!pack) throw new HostError('invalid', tx('代码不对'));
    return arrive(library, pack, 'handover', by);
  });
}
