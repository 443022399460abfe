/*
 * Moves a bot between computers and clears away what this one holds of it. claimBot makes the bot
 * this computer's by writing a claim with a higher epoch to host.json, lostClaim winds its work
 * down once a claim from elsewhere has won, and removeBot takes it out of the maps in memory. They
 * share the VaultState, and claimBot depends on its order: stores first, then the claim, and the
 * bot's entry only after that.
 */
import type { BotCard, BotId, BotImported } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { isActiveRun } from '../../lines/index.ts';
import { type BotPack, closedLines } from '../../placement/index.ts';
import { emitLine } from '../chats/chat-log.ts';
import { forgetBot } from '../chats/handoffs.ts';
import { shownChat } from '../chats/inbox.ts';
import { loadChats } from '../chats/live-chats.ts';
import { defaultConfig, saveBotConfig, unlockConfigs } from '../config.ts';
import { type BotEntry, thisHost, type VaultState, writeAudit } from '../engine.ts';
import { noticeOwner } from '../notices.ts';
import { HostError } from '../params.ts';
import { refreshDue } from '../routines/routines.ts';
import { botChanged, summaryChanged } from '../status.ts';
import { resumeWork } from '../stopping.ts';
import { dropRuns, forgetWork, letGo, runsOf } from './bot-work.ts';
import { checkEdits, claimOf, noteSeen, parcelFile } from './definitions.ts';
import { importPack, type PackMode } from './imports.ts';
import { LINEAGE } from './leaving.ts';

/** Another computer has taken the bot over. */
export async function lostClaim(library: VaultState, entry: BotEntry): Promise<void> {
  const { id, name } = entry.bot;
  const running = new Set(library.rt.running());
  const runs = runsOf(library, id);
  // Runs under way outside group chats are halted with the reason 'claimed'; group runs and those
  // that are not running go to dropRuns instead.
  const goesOn = runs.filter(
    (run) => running.has(run.id) && isActiveRun(run.status) && library.chats.get(run.chatId)?.chat.kind !== 'group',
  );
  library.rt.halt(
    goesOn.map((run) => run.id),
    'claimed',
  );
  // The includes test compares objects, so both lists must stem from the same runsOf call, which
  // builds new objects each time.
  await dropRuns(
    library,
    runs.filter((run) => !goesOn.includes(run)),
  );
  // Walks over a copy, since the map may change during the awaits. A card that is being answered
  // at this moment is left alone.
  for (const { botId, chatId, card } of [...library.drafts.values()]) {
    if (botId !== id || card.status !== 'pending' || library.answering.has(card.id)) continue;
    await emitLine(library, id, chatId, {
      t: 'card_update',
      cardId: card.id,
      patch: { status: 'discarded', error: '' },
    });
    await writeAudit(library, { by: 'host', k: 'draft', op: 'discarded', botId: id, chatId, cardId: card.id });
  }
  // Comes after dropRuns, which may stop waiting before all runs have ended: letGo then cancels
  // the timers of those still listed.
  letGo(library, id);
  noticeOwner(library, { kind: 'problem', botId: id, title: name, body: tx('这个 Bot 改到别的电脑上运行了') });
}

/** Takes a bot out of the host, whose files are gone or will be. */
export async function removeBot(library: VaultState, id: BotId): Promise<void> {
  const { host, v, chats, cards, expired } = library;
  host.options.stopZarize?.(v, id);
  await dropRuns(library, runsOf(library, id));
  // A failure is only logged, so that the rest of the removal still takes place.
  await forgetBot(library, id).catch((error) => host.ports.log('bot-forget', id, String(error).slice(0, 300)));
  const own = [...chats.values()].filter(({ chat }) => chat.botId === id);
  // An empty job on each chat's queue waits for the work queued before it, so that this work still
  // finds its chat in the maps.
  await Promise.all(own.map((live) => live.q(() => {})));
  letGo(library, id);
  library.bots.delete(id);
  for (const list of [cards, expired, library.drafts])
    for (const [cardId, { botId }] of list) if (botId === id) list.delete(cardId);
  for (const { chat } of own) chats.delete(chat.id);
  await library.vs.drafts.put([...library.drafts.values()]).catch(() => {});
  if (library.active) host.clients.push({ t: 'bot.removed', id }, { botId: id, kind: 'state' });
  summaryChanged(host);
}

/** Ends for good what a chat shows as open, since nothing goes on with it here. */
async function closeChat(library: VaultState, botId: BotId, chatId: string): Promise<void> {
  const { vs } = library;
  const lines = await vs.chats.events(botId, chatId);
  // closedLines gives back the existing lines with the closing ones behind them. If 10 lines
  // become 12, the slice keeps the last 2; if nothing was open, it is empty and nothing is
  // appended.
  const closing = closedLines(chatId, lines).slice(lines.length);
  if (closing.length > 0) await vs.chats.append(botId, chatId, closing);
}

/**
 * This computer takes a bot over, with what came along. Everything else is stored before the claim, so that whoever was
 * interrupted can do it again. Call it on the library's `defQ`.
 */
export async function claimBot(
  library: VaultState,
  entry: BotEntry,
  by: string,
  pack?: BotPack,
  mode: PackMode = 'handover',
): Promise<{ bot: BotCard; imported?: BotImported }> {
  const { host, defs, vs, released } = library;
  const { id } = entry.bot;
  await unlockConfigs(library);
  const isMove = pack !== undefined && mode === 'handover';
  const old = await claimOf(library, id);
  // With a pack the work goes on even for a bot that is already here, since its contents still
  // have to be imported.
  if (old?.id === host.ports.host.id && entry.mine && !pack) return { bot: entry.bot };
  const move = isMove ? pack.lineage?.at(-1) : undefined;
  if (entry.mine && move !== undefined && library.lineage[id]?.includes(move))
    // It has arrived already, and only the answer was lost.
    return { bot: entry.bot, imported: { chats: 0, routines: 0, rules: 0, pendingRules: 0 } };
  // A claim newer than the pack means that the bot has moved on since it was packed. Equal epochs
  // pass.
  if (isMove && (old?.epoch ?? 0) > pack.epoch) throw new HostError('conflict', tx('这个 Bot 改到别的电脑上运行了'));

  const away = released[id];
  // The new epoch must beat the known claim, the pack's, and the away.epoch + 1 that loadBot shows
  // for a bot given away. With 3, 5 and an away epoch of 5, the highest is 6 and the claim gets 7;
  // with nothing known it gets 1. The epoch of a pack from a file does not count.
  const epochs = [old?.epoch ?? 0, isMove ? pack.epoch : 0, away ? away.epoch + 1 : 0];
  const claim = { ...thisHost(host), epoch: 1 + Math.max(...epochs) };
  const wasElsewhere = pack !== undefined || (old !== undefined && old.id !== host.ports.host.id);
  // What it was at here is long past.
  if (wasElsewhere) await forgetWork(library, id);
  const arrived = pack && (await importPack(library, entry, pack, mode, by));
  // Runs after the import, so that the chats that have just arrived are closed as well.
  if (wasElsewhere) for (const chat of await vs.chats.list(id)) await closeChat(library, id, chat.id);

  const { [id]: _former, ...others } = library.lineage;
  const lineage = isMove && pack.lineage ? { ...others, [id]: pack.lineage.slice(-LINEAGE) } : others;
  await vs.lineage.put(lineage);
  library.lineage = lineage;
  // Read only now, because importPack has stored the settings that came along.
  const config = (await vs.config.get(id)) ?? entry.config ?? defaultConfig(host, entry.bot);
  // Must precede checkEdits below, which compares the files with the hashes noted here.
  await noteSeen(library, id, pack, mode);
  await defs.write(`${id}/host.json`, JSON.stringify(claim));
  // Only now: a claim that could not be written leaves the bot where it was.
  if (away) {
    const { [id]: _gone, ...left } = library.released;
    await vs.released.put(left);
    library.released = left;
  }
  // A parcel is named after the epoch of the claim it was offered under, hence the old one and not
  // the new.
  const parcel = parcelFile(id, old?.epoch ?? 0);
  if (await defs.has(parcel).catch(() => false))
    await defs.remove(parcel).catch((error) => host.ports.log('bot-parcel', id, String(error).slice(0, 300)));
  await loadChats(library, id, true);
  // The old edit mark is dropped; checkEdits sets a new one where a file differs from what the
  // owner has seen.
  const { externalEdit: _, ...bot } = entry.bot;
  entry.mine = true;
  entry.handover = undefined;
  entry.bot = { ...bot, host: claim };
  await saveBotConfig(library, entry, config, by);
  await checkEdits(library, id);
  await writeAudit(library, { by, k: 'claim', botId: id, ...(old && { from: old }), to: claim });
  refreshDue(library, await vs.routines());
  for (const chatId of arrived?.chatIds ?? []) {
    const live = library.chats.get(chatId);
    if (live && library.active)
      host.clients.push({ t: 'chat', chat: shownChat(library, live.chat) }, { botId: id, chatId, kind: 'state' });
  }
  const { imported } = arrived ?? {};
  const primary = config.primaryChat ?? '';
  if (isMove && imported?.pendingRules && library.chats.has(primary))
    await emitLine(library, id, primary, {
      t: 'line',
      icon: 'host',
      text: tx('{n} 条规则等你接受', { n: imported.pendingRules }),
    });
  botChanged(library, entry);
  // Not awaited, so the caller gets its answer without waiting for the resumed work.
  resumeWork(library, id).catch((error) => host.ports.log('bot-stale', id, String(error).slice(0, 300)));
  return { bot: entry.bot, ...(imported && { imported }) };
}
