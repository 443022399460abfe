import {
  type BotCard,
  type BotConfig,
  type BotId,
  compareClaims,
  type HostClaim,
  isRealBot,
  readClaim,
  SHARED_MEMORY,
} from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { readBotFile } from '../../files/index.ts';
import type { BotPack } from '../../placement/index.ts';
import { emitLine } from '../chats/chat-log.ts';
import { defaultConfig } from '../config.ts';
import { type BotEntry, thisHost, type VaultState, writeAudit } from '../engine.ts';
import { botChanged } from '../status.ts';
import type { PackMode } from './imports.ts';

/** A missing file has the empty text. */
const hashOf = (text: string | null): string => (text === null ? '' : bytesToHex(sha256(utf8ToBytes(text))));

export const keyOf = (botId: BotId, file: string) => `${botId}/${file}`;

/** Where a bot waits, locked, that was handed over through the library. */
export const parcelFile = (id: BotId, epoch: number): string => `${id}/parcel-${epoch}.json`;

/** What tells a bot what to do. */
const BOT_FILES = ['bot.md', 'memory.md'];

/** Who runs a bot: the newest claim among the file and its copies. Of two equal ones all computers take the same. */
export async function claimOf({ defs }: VaultState, botId: BotId): Promise<HostClaim | undefined> {
  const path = keyOf(botId, 'host.json');
  const texts = [await defs.read(path), ...(await defs.conflicts(path).catch(() => []))];
  return texts.flatMap((text) => readClaim(text) ?? []).sort(compareClaims)[0];
}

/** Writes the claim by which a bot is here again, where only a copy that sync has kept still says it. */
export async function keepClaim(library: VaultState, { bot, mine }: BotEntry): Promise<void> {
  const path = keyOf(bot.id, 'host.json');
  const written = readClaim(await library.defs.read(path));
  // A newer one has come just now.
  const isOlder = !written || (written.epoch !== bot.host.epoch && compareClaims(bot.host, written) < 0);
  if (mine && isOlder) await library.defs.write(path, JSON.stringify(bot.host));
}

/** Lets the other computers know this one by its new name. */
export const renameClaims = (library: VaultState): Promise<void> =>
  library.defQ(async () => {
    const { name } = thisHost(library.host);
    for (const entry of library.bots.values()) {
      if (!entry.mine || entry.bot.host.name === name) continue;
      const host = { ...entry.bot.host, name };
      await library.defs.write(keyOf(entry.bot.id, 'host.json'), JSON.stringify(host));
      entry.bot = { ...entry.bot, host };
      botChanged(library, entry);
    }
  });

/** The oldest edit from elsewhere that waits for the owner, with the hash of what the file holds now. */
export async function editToShow({ edits, defs }: VaultState, id: BotId): Promise<BotCard['externalEdit']> {
  const edit = edits.unconfirmed.find(({ botId }) => botId === id);
  return edit && { file: edit.file, at: edit.at, hash: hashOf(await defs.read(keyOf(id, edit.file))) };
}

/** Reads a bot anew from its files. Nothing when it has none. */
export async function loadBot(library: VaultState, id: BotId, config?: BotConfig): Promise<BotEntry | undefined> {
  const { host, defs, vs, bots, released } = library;
  const text = isRealBot(id) ? await defs.read(keyOf(id, 'bot.md')) : null;
  if (text === null) return undefined;
  const claim = (await claimOf(library, id)) ?? { id: '', name: '', epoch: 0 };
  const away = released[id];
  const isAway = away !== undefined && away.epoch >= claim.epoch;
  const isNamed = claim.id === host.ports.host.id;
  const mine = isNamed && !isAway && !library.leaving.has(id);
  let handover: BotEntry['handover'];
  if (isNamed && isAway) handover = 'given';
  else if (!isNamed && claim.id && (await defs.has(parcelFile(id, claim.epoch)))) handover = 'offered';

  const def = readBotFile(text, id);
  let settings = config ?? bots.get(id)?.config;
  // Rejects for one that is there and can't be read: nothing may replace it.
  if (mine) settings ??= (await vs.config.get(id)) ?? undefined;
  if (mine && !settings) {
    settings = defaultConfig(host, def);
    await vs.config.put(settings).catch((error) => host.ports.log('bot-config', id, String(error).slice(0, 300)));
  }
  const externalEdit = await editToShow(library, id);
  const bot = {
    ...def,
    host: isAway ? { ...away.to, epoch: away.epoch + 1 } : claim,
    ...(externalEdit && { externalEdit }),
  };
  const entry: BotEntry = bots.get(id) ?? { bot, mine, state: { runs: 0 } };
  Object.assign(entry, { bot, mine, handover }, settings && { config: settings });
  if (mine && settings) host.options.bind?.(settings);
  bots.set(id, entry);
  return entry;
}

/** Writes a bot's file as the host's own version, which is no outside edit. */
export async function writeDefinition(library: VaultState, botId: BotId, file: string, text: string): Promise<void> {
  const key = keyOf(botId, file);
  const hash = hashOf(text);
  const own = library.wrote.get(key) ?? new Set();
  library.wrote.set(key, own.add(hash));
  await library.defs.write(key, text);
  library.edits.hashes[key] = hash;
  // An older version that comes back later is somebody's edit.
  library.wrote.set(key, new Set([hash]));
  await library.vs.saveEdits(library.edits);
}

/** Whether a file was changed by somebody else than the host, which its owner then has to confirm. */
export async function checkOutsideEdit(
  library: VaultState,
  botId: BotId,
  file: string,
  text: string | null,
): Promise<boolean> {
  const { edits, vs, host, wrote } = library;
  const key = keyOf(botId, file);
  const hash = hashOf(text);
  if (hash === (edits.hashes[key] ?? '') || wrote.get(key)?.has(hash)) return false;
  const shown = library.bots.get(botId);
  if (edits.unconfirmed.some((edit) => edit.botId === botId && edit.file === file)) {
    if (shown?.bot.externalEdit?.file === file) {
      shown.bot = { ...shown.bot, externalEdit: { ...shown.bot.externalEdit, hash } };
      botChanged(library, shown);
    }
    return true;
  }
  const at = host.ports.clock.now();
  edits.unconfirmed.push({ botId, file, at });
  await vs.saveEdits(edits);
  await writeAudit(library, { by: 'host', k: 'external-edit', botId, file, op: 'detected' });
  const entry = library.bots.get(botId);
  if (!entry) return true;
  entry.bot = { ...entry.bot, externalEdit: { file, at, hash } };
  const chatId = entry.config?.primaryChat ?? '';
  const note = file === 'bot.md' ? tx('职责说明在别处改过') : tx('记忆在别处改过');
  if (library.chats.has(chatId)) await emitLine(library, botId, chatId, { t: 'line', icon: 'pencil', text: note });
  botChanged(library, entry);
  return true;
}

/** Edits of a bot's files that were made while it was not this computer's. */
export async function checkEdits(library: VaultState, id: BotId): Promise<void> {
  for (const file of BOT_FILES) await checkOutsideEdit(library, id, file, await library.defs.read(keyOf(id, file)));
}

/**
 * Notes what the owner has seen of the files of a bot that comes here, before it is this computer's. `checkEdits` then
 * finds the rest.
 */
export async function noteSeen(library: VaultState, id: BotId, pack?: BotPack, mode?: PackMode): Promise<void> {
  const { edits, defs, vs, wrote } = library;
  const open = edits.unconfirmed.filter(({ botId }) => botId === id).map(({ file }) => file);
  for (const file of BOT_FILES) {
    const key = keyOf(id, file);
    const isDuty = file === 'bot.md';
    let seen = hashOf(await defs.read(key));
    // The entries of a memory from a file are marked themselves.
    if (pack && mode === 'file') seen = isDuty ? '' : seen;
    else if (pack) seen = pack.unconfirmed?.includes(file) ? '' : hashOf(isDuty ? pack.bot.md : pack.bot.memory);
    else if (open.includes(file)) seen = '';
    // A bot changes its own memory wherever it runs.
    else if (isDuty) seen = edits.hashes[key] ?? seen;
    edits.hashes[key] = seen;
    wrote.delete(key);
  }
  edits.unconfirmed = edits.unconfirmed.filter(({ botId }) => botId !== id);
  await vs.saveEdits(edits);
}

/** Edits that were made while nobody watched. */
export async function checkAllEdits(library: VaultState): Promise<void> {
  const own = [...library.bots.values()].flatMap(({ bot, mine }) => (mine ? bot.id : []));
  const files = own.flatMap((id) => BOT_FILES.map((file): [BotId, string] => [id, file]));
  const read = (key: string) => library.defs.read(key);
  const suspects = await Promise.all(
    [[SHARED_MEMORY, 'memory.md'] as [BotId, string], ...files].map(async ([id, file]) => {
      const key = keyOf(id, file);
      return hashOf(await read(key)) === (library.edits.hashes[key] ?? '') ? [] : [[id, file] as const];
    }),
  );
  // Read anew, since the host itself may have written meanwhile.
  for (const [id, file] of suspects.flat()) await checkOutsideEdit(library, id, file, await read(keyOf(id, file)));
}

/** Before a memory is changed: what sync has just brought is somebody's edit, though nobody has told of it yet. */
export const checkMemory = async (library: VaultState, botId: BotId): Promise<void> =>
  void (await checkEditOf(library, botId, library.bots.get(botId), await library.defs.read(keyOf(botId, 'memory.md'))));

export const checkEditOf = async (
  library: VaultState,
  botId: BotId,
  loaded: BotEntry | undefined,
  text: string | null,
) => loaded?.mine !== false && (await checkOutsideEdit(library, botId, 'memory.md', text));

/** The owner has seen the edits. `seen` holds the hash of each file that was shown: what came later is not confirmed. */
export async function confirmEdit(
  library: VaultState,
  botId: BotId,
  seen: Record<string, unknown> | undefined,
  by: string,
): Promise<void> {
  const { edits } = library;
  const files = botId === SHARED_MEMORY ? ['memory.md'] : ['memory.md', 'bot.md'];
  const hashes = await Promise.all(files.map(async (file) => hashOf(await library.defs.read(keyOf(botId, file)))));
  const stale = files.filter((file, i) => seen && Object.hasOwn(seen, file) && seen[file] !== hashes[i]);
  const confirmed = edits.unconfirmed.filter((edit) => edit.botId === botId && !stale.includes(edit.file));
  edits.unconfirmed = edits.unconfirmed.filter((edit) => !confirmed.includes(edit));
  files.forEach((file, i) => {
    if (!stale.includes(file)) edits.hashes[keyOf(botId, file)] = hashes[i]!;
  });
  await library.vs.saveEdits(edits);
  for (const { file } of confirmed) await writeAudit(library, { by, k: 'external-edit', botId, file, op: 'confirmed' });
  const entry = library.bots.get(botId);
  if (!entry) return;
  const { externalEdit: _, ...bot } = entry.bot;
  const left = await editToShow(library, botId);
  entry.bot = { ...bot, ...(left && { externalEdit: left }) };
  botChanged(library, entry);
}
