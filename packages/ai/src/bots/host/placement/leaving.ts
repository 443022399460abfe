import { type BotId, type HostRef, inAllWords, type OwnerMessage } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { writeBotFile } from '../../files/index.ts';
import { type BotPack, createPack, type PackedChat, parcelCode, sealParcel } from '../../placement/index.ts';
import type { ReleasedBot } from '../../ports/index.ts';
import { showWaiting } from '../cards.ts';
import { emitLine } from '../chats/chat-log.ts';
import { restoreDrafts } from '../chats/drafts.ts';
import { leaveInbox } from '../chats/inbox.ts';
import { unlockConfigs } from '../config.ts';
import { type BotEntry, botOf, ownBotOf, thisHost, type VaultState, writeAudit } from '../engine.ts';
import { HostError } from '../params.ts';
import { refreshDue } from '../routines/routines.ts';
import { rulesView } from '../rules.ts';
import { botChanged, summaryChanged } from '../status.ts';
import { resumeWork } from '../stopping.ts';
import { letGo, runsOf } from './bot-work.ts';
import { checkEdits, claimOf, loadBot, parcelFile } from './definitions.ts';

/** How many moves a bot remembers. */
export const LINEAGE = 50;
/** How long a bot's work may take to stop before it can't move now. */
const STOPPING = 30_000;

const elsewhere = () => new HostError('conflict', tx('这个 Bot 改到别的电脑上运行了'));

async function packChat(library: VaultState, botId: BotId, chatId: string): Promise<Omit<PackedChat, 'chat'>> {
  const { chats, grants } = library.vs;
  const [events, snapshot, transcript, allowed] = await Promise.all([
    // A chat that can't be read must not arrive as an empty one.
    chats.events(botId, chatId),
    chats.snapshot(botId, chatId).catch(() => null),
    chats.transcript(botId, chatId),
    grants.get(chatId),
  ]);
  return { events, snapshot, transcript, taint: allowed?.taint ?? [] };
}

/** All that a bot has on this computer. */
export async function packBot(library: VaultState, { bot, config }: BotEntry): Promise<BotPack> {
  const { host, defs, vs, released, lineage, edits } = library;
  const { id } = bot;
  const away = released[id];
  const { host: _host, externalEdit: _edit, ...def } = bot;
  const settings = config ?? (await vs.config.get(id));
  if (!settings) throw new HostError('not-found');
  const { book } = await rulesView(library);
  const chats = [];
  for (const chat of await vs.chats.list(id)) chats.push({ chat, ...(await packChat(library, id, chat.id)) });
  return createPack({
    at: away?.at ?? host.ports.clock.now(),
    from: { hostId: host.ports.host.id, name: thisHost(host).name },
    epoch: away?.epoch ?? bot.host.epoch,
    ...(away && { lineage: [...(lineage[id] ?? []), away.nonce].slice(-LINEAGE) }),
    bot: { id, md: (await defs.read(`${id}/bot.md`)) ?? writeBotFile(def), memory: await defs.read(`${id}/memory.md`) },
    config: inAllWords(settings),
    chats,
    routines: (await vs.routines()).filter(({ botId }) => botId === id),
    rules: [...book.ask, ...book.allow].filter(({ bots }) => !bots || bots.includes(id)),
    libraryTaint: await vs.libraryTaint.list().catch(() => []),
    unconfirmed: edits.unconfirmed.filter(({ botId }) => botId === id).map(({ file }) => file),
  });
}

async function stopWork(library: VaultState, id: BotId): Promise<void> {
  const { host, v, rt, sends, chats } = library;
  host.options.stopZarize?.(v, id);
  const late = Promise.withResolvers<never>();
  const cancel = host.ports.clock.after(STOPPING, () =>
    late.reject(new HostError('conflict', tx('它手上的事还没停下来，等一会儿再移'))),
  );
  const work = async () => {
    await rt.leave(id, 'released');
    await Promise.all([...sends.values()].filter(({ botId }) => botId === id).map(({ done }) => done));
    await Promise.all([...chats.values()].filter(({ chat }) => chat.botId === id).map((live) => live.q(() => {})));
  };
  try {
    await Promise.race([work(), late.promise]);
  } finally {
    cancel();
  }
}

/** The owner's messages that the bot has not had yet go with its chats, where they can be read. */
async function sayQueued(library: VaultState, id: BotId): Promise<void> {
  for (const item of library.inbox.filter(({ kind }) => kind === 'message') as OwnerMessage[]) {
    if (item.botId !== id) continue;
    const { chatId, text, images, files, from, id: message } = item;
    await emitLine(library, id, chatId, { t: 'user', id: message, text, images, files, from }, true);
    await leaveInbox(library, new Set([message]));
  }
}

/** What waits for the owner here can't be answered while the bot is away; it comes back with the bot. */
async function hideWork(library: VaultState, id: BotId): Promise<void> {
  const { cards, expired, runs } = library;
  letGo(library, id);
  for (const run of runsOf(library, id)) runs.delete(run.id);
  for (const list of [cards, expired]) for (const [cardId, card] of list) if (card.botId === id) list.delete(cardId);
  refreshDue(library, await library.vs.routines());
}

async function showWork(library: VaultState, id: BotId): Promise<void> {
  await showWaiting(library, id);
  await restoreDrafts(library, id).catch((error) => library.host.ports.log('bot-drafts', id, String(error)));
  refreshDue(library, await library.vs.routines());
  await resumeWork(library, id);
  for (const { chat } of [...library.chats.values()]) if (chat.botId === id) library.wake(chat.id);
}

/**
 * Gives a bot away: from the stored record on this computer doesn't run it any more, and only then is it packed. The same
 * token gives the same pack.
 */
export async function releaseBot(
  library: VaultState,
  id: BotId,
  to: HostRef,
  token: string,
  by: string,
): Promise<BotPack> {
  await unlockConfigs(library);
  const { host, vs, leaving } = library;
  const known = botOf(library, id);
  if (library.released[id]?.token === token && known.handover === 'given') return packBot(library, known);
  const { bot } = ownBotOf(library, id);
  if (to.id === host.ports.host.id || !token) throw new HostError('invalid', 'to');
  if (leaving.has(id)) throw new HostError('conflict');

  // Nothing begins from here on. The runs are awaited outside the queue, since one of them may wait for it.
  leaving.add(id);
  known.mine = false;
  botChanged(library, known);
  let isGiven = false;
  try {
    await stopWork(library, id);
    await sayQueued(library, id);
    return await library.defQ(async () => {
      if (!library.active || library.bots.get(id) !== known) throw new HostError('not-found');
      const claim = await claimOf(library, id);
      if (claim?.id !== host.ports.host.id) throw elsewhere();
      const [chats, routines, { book }] = await Promise.all([vs.chats.list(id), vs.routines(), rulesView(library)]);
      const packed = {
        chats: chats.length,
        routines: routines.filter(({ botId }) => botId === id).length,
        rules: [...book.ask, ...book.allow].filter(({ bots }) => !bots || bots.includes(id)).length,
      };
      const { clock, newId } = host.ports;
      const away: ReleasedBot = { epoch: claim.epoch, to, at: clock.now(), nonce: newId(), token, packed };
      const next = { ...library.released, [id]: away };
      await vs.released.put(next);
      library.released = next;
      isGiven = true;
      await writeAudit(library, { by, k: 'claim', botId: id, from: claim, to: { ...to, epoch: claim.epoch + 1 } });
      await hideWork(library, id);
      const entry = (await loadBot(library, id)) ?? known;
      try {
        return await packBot(library, entry);
      } catch (error) {
        await takeBack(library, id, token, by);
        throw error;
      }
    });
  } finally {
    leaving.delete(id);
    if (!isGiven && library.active)
      await library.defQ(async () => {
        if (await loadBot(library, id)) await showWork(library, id);
      });
    const entry = library.bots.get(id);
    if (entry) botChanged(library, entry);
    summaryChanged(host);
    if (!isGiven) host.ports.log('bot-release', bot.id, 'not given away');
  }
}

/** Leaves a bot in the library for whichever computer its owner brings the code to. */
export async function handOver(library: VaultState, id: BotId, by: string): Promise<{ code: string }> {
  const { host, defs } = library;
  const { handover } = botOf(library, id);
  const away = handover === 'given' ? library.released[id] : undefined;
  const isOurs = away !== undefined && away.to.id === '';
  const code = isOurs ? away.token : parcelCode(`${host.ports.newId()}${host.ports.newId()}`);
  const pack = await releaseBot(library, id, { id: '', name: '' }, code, by);
  const path = parcelFile(id, pack.epoch);
  try {
    if (!isOurs || !(await defs.has(path))) await defs.write(path, await sealParcel(pack, code));
  } catch (error) {
    await library.defQ(() => takeBack(library, id, code, by));
    throw error;
  }
  return { code };
}

/** Takes back a bot that another computer was to have and has not taken. Call it on the library's `defQ`. */
export async function takeBack(library: VaultState, id: BotId, token: unknown, by: string): Promise<void> {
  const { host, vs, defs, released } = library;
  const away = released[id];
  if (!away) return;
  const claim = await claimOf(library, id);
  const isTaken = claim && (claim.epoch > away.epoch || claim.id !== host.ports.host.id);
  if (isTaken || (typeof token === 'string' && token !== away.token)) throw elsewhere();
  // With a new claim the pack that is on its way is an old one.
  const to = { ...thisHost(host), epoch: away.epoch + 1 };
  await defs.write(`${id}/host.json`, JSON.stringify(to));
  const { [id]: _, ...others } = released;
  await vs.released.put(others);
  library.released = others;
  await defs.remove(parcelFile(id, away.epoch)).catch(() => {});
  await writeAudit(library, { by, k: 'claim', botId: id, to });
  const entry = await loadBot(library, id);
  if (!entry) return;
  await checkEdits(library, id);
  await showWork(library, id);
  botChanged(library, entry);
}
