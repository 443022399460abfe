/*
 * Answers the requests about bots and their memories. The handlers turn untyped parameters into
 * checked ones, find the bot in the current library and hand the work to the modules for creating,
 * moving and remembering. Work that changes a bot's definition goes through the library's defQ,
 * either here or inside the function called. Saving a memory is worked out here: the owner's
 * edited list is merged with what has changed since it was shown.
 */
import { BOT_MAX, type BotMemory, type MemoryTier, readConfig, SHARED_MEMORY } from '@lumivane/core/bots';
import { isRecord, recordOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { mergeTexts } from '@lumivane/core/text';
import { memoryProblem, numbered, restoreMemoryEntry, withoutFormer } from '../../files/index.ts';
import { dayKey } from '../../usage/index.ts';
import { changedConfig, saveBotConfig, unlockConfigs } from '../config.ts';
import { botOf, currentLibrary, ownBotOf, type VaultState } from '../engine.ts';
import { HostError, idOf, textOf } from '../params.ts';
import type { Handlers } from '../requests.ts';
import { importBot, receiveBot, takeOver } from './arriving.ts';
import { claimBot } from './claims.ts';
import { checkBotCard, createBot, deleteBot, setPrimary, updateBot } from './creating.ts';
import { confirmEdit, editToShow } from './definitions.ts';
import { handOver, packBot, releaseBot, takeBack } from './leaving.ts';
import { changeMemory, readMemory } from './memories.ts';

/** A bot, or the memory that all bots share. */
function memoryOwner(library: VaultState, value: unknown): string {
  // botOf is called for its check alone, as the shared memory has an id but no bot behind it.
  const id = idOf(value);
  if (id !== SHARED_MEMORY) botOf(library, id);
  return id;
}

/** The memory, if it isn't too long for bots to read. */
function fitting(memory: BotMemory): BotMemory {
  if (memoryProblem(memory)) throw new HostError('invalid', tx('记忆太长了：先忘掉几条，或者写短一些'));
  return memory;
}

export const botRequests: Handlers = {
  'bots.create': (host, params, { device }) => createBot(currentLibrary(host), params, device),

  'bots.update'(host, { id, patch, former }) {
    const card = checkBotCard(recordOf(patch));
    const { instructions } = card;
    // The merge runs against the instructions as they are at the time of the update, with former
    // as the text that the owner started from, so changes made meanwhile aren't lost. The merged
    // text is checked again, since it can be longer than either side. Without former the patch
    // simply replaces them.
    return updateBot(currentLibrary(host), idOf(id), (now) =>
      instructions === undefined || typeof former !== 'string'
        ? card
        : { ...card, ...checkBotCard({ instructions: mergeTexts(former, instructions, now.instructions) }) },
    );
  },

  'bots.remove': (host, { id }) => deleteBot(currentLibrary(host), idOf(id)),
  'bots.setPrimary': (host, { id }) => setPrimary(currentLibrary(host), id === null ? null : idOf(id)),
  'bots.config.get': (host, { id }) => ownBotOf(currentLibrary(host), idOf(id)).config,

  'bots.config.set'(host, { id, patch }, { device }) {
    const library = currentLibrary(host);
    return library.defQ(async () => {
      await unlockConfigs(library);
      // Looked up only after the wait above, so that the change builds on the config as it is
      // then.
      const entry = ownBotOf(library, idOf(id));
      const config = await changedConfig(library, entry.config, readConfig(recordOf(patch)));
      return saveBotConfig(library, entry, config, device);
    });
  },

  'bots.confirmEdit'(host, { id, seen }, { device }) {
    const library = currentLibrary(host);
    const botId = memoryOwner(library, id);
    return library.defQ(() => confirmEdit(library, botId, isRecord(seen) ? seen : undefined, device));
  },

  'bots.release'(host, { id, to, token }, { device }) {
    const { id: hostId, name } = recordOf(to);
    const target = { id: textOf(hostId, 100), name: textOf(name, 200) };
    if (!target.id) throw new HostError('invalid', 'to');
    return releaseBot(currentLibrary(host), idOf(id), target, textOf(token, 200), device);
  },

  'bots.claim'(host, { id, pack }, { device }) {
    const library = currentLibrary(host);
    // receiveBot enters defQ by itself, so only the plain claim below is wrapped here.
    if (pack !== undefined) return receiveBot(library, idOf(id), pack, device);
    return library.defQ(() => claimBot(library, botOf(library, idOf(id)), device));
  },

  'bots.handOver': (host, { id }, { device }) => handOver(currentLibrary(host), idOf(id), device),
  'bots.takeOver': (host, { id, code }, { device }) =>
    takeOver(currentLibrary(host), idOf(id), textOf(code, 100), device),
  'bots.export'(host, { id }) {
    const library = currentLibrary(host);
    return packBot(library, ownBotOf(library, idOf(id)));
  },
  'bots.import': (host, { pack }, { device }) => importBot(currentLibrary(host), pack, device),

  'bots.unrelease'(host, { id, token }, { device }) {
    const library = currentLibrary(host);
    return library.defQ(() => takeBack(library, idOf(id), token, device));
  },

  async 'memory.get'(host, { botId }) {
    const library = currentLibrary(host);
    const id = memoryOwner(library, botId);
    // An unconfirmed edit is looked for only in the shared memory. For a bot's own the second
    // value is false and the memory is returned as it is.
    const [memory, edit] = await Promise.all([
      readMemory(library, id),
      id === SHARED_MEMORY && editToShow(library, id),
    ]);
    return edit ? { ...memory, unconfirmed: edit.hash } : memory;
  },

  'memory.put'(host, { botId, entries, before }) {
    const library = currentLibrary(host);
    const id = memoryOwner(library, botId);
    // A rough bound on the input, before any merging. Whether the result fits is decided by
    // fitting at the end.
    if (!Array.isArray(entries) || entries.length > 2 * BOT_MAX.memoryEntries)
      throw new HostError('invalid', 'entries');
    const at = dayKey(host.ports.clock.now());
    // What the owner had on screen when the edit began, by id. It tells the owner's changes from
    // those that a bot has made since.
    const shown = new Map((Array.isArray(before) ? before : []).map(recordOf).map((entry) => [entry.id, entry]));
    return changeMemory(library, id, (memory) => {
      const next = entries.map(recordOf).flatMap((entry) => {
        const text = textOf(entry.text, 4000);
        const tier: MemoryTier = entry.tier === 'archive' ? 'archive' : 'core';
        const old = memory.entries.find((other) => other.id === entry.id);
        const { text: shownText, tier: shownTier } = shown.get(entry.id) ?? {};
        // The owner hasn't touched this entry, so its present state wins. If it has been removed
        // meanwhile, the empty list keeps it removed.
        if (shownText === text && shownTier === tier) return old ?? [];
        // Only the tier was changed, so the date, the author and any taint of the entry stay.
        if (old?.text === text) return { ...old, tier };
        // Text that the owner has rewritten becomes the owner's own and loses its taint. An entry
        // that isn't in the memory keeps the taint that it is sent with.
        const tainted = !old && entry.tainted === true;
        return { ...(old && { id: old.id }), tier, text, at, by: 'owner' as const, ...(tainted && { tainted }) };
      });
      // Entries that the owner never saw are added back rather than taken for deleted. If 1 and 2
      // were shown, the owner drops 2 and a bot has added 3, then 1 and 3 remain. Without before,
      // the sent list replaces everything.
      const since = before === undefined ? [] : memory.entries.filter((entry) => !shown.has(entry.id));
      return fitting({ ...memory, rev: memory.rev + 1, entries: numbered(id, [...next, ...since]) });
    });
  },

  'memory.undo'(host, { botId, id, text, drop }) {
    const library = currentLibrary(host);
    const [entry, words] = [textOf(id, 100), textOf(text, 4000)];
    return changeMemory(library, memoryOwner(library, botId), (memory) => {
      // With drop the former text is forgotten for good, otherwise it is put back. Both return
      // nothing if there is no such text any more, as after a second click.
      const next = drop === true ? withoutFormer(memory, entry, words) : restoreMemoryEntry(memory, entry, words);
      if (!next) throw new HostError('not-found', tx('这条已经恢复过了'));
      return fitting(next);
    });
  },
};
