/*
 * Moves bots between computers and takes them out of the host. Who runs a bot is written in its
 * `host.json`, as a computer's id and an epoch that rises with each claim made here. `claimBot`
 * writes such a claim, `lostClaim` ends the work here after another computer has done so, and
 * `takeBack` undoes a release that nobody has followed up. `lostClaim` and `removeBot` share
 * `dropRuns` and `letGo`, and both drop the runs first, since `letGo` then clears the timers and
 * waits of those that are left.
 */
import type { BotCard, BotId } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { isActiveRun } from '../lines/index.ts';
import { emitLine } from './chat-log.ts';
import { loadChats } from './chats.ts';
import { defaultConfig, saveBotConfig } from './config.ts';
import { claimOf, hashOf, loadBot } from './definitions.ts';
import { type BotEntry, type VaultState, writeAudit } from './engine.ts';
import { forgetBot } from './handoffs.ts';
import { noticeOwner } from './notices.ts';
import { HostError } from './params.ts';
import { dropRun } from './run-ends.ts';
import { closeScreen } from './screens.ts';
import { botChanged, summaryChanged } from './status.ts';
import { resumeWork } from './stopping.ts';

/**
 * Makes a new list, so callers can loop over it while runs leave `library.runs`.
 */
const runsOf = (library: VaultState, botId: BotId) =>
  [...library.runs].filter(([, run]) => run.botId === botId).map(([id, run]) => ({ id, ...run }));

/** How long the work on a bot's files may wait for its runs to end: one of them may be waiting for that work. */
const ENDING = 5000;

async function dropRuns(library: VaultState, runs: { id: string }[]): Promise<void> {
  if (runs.length === 0) return;
  const { clock } = library.host.ports;
  let cancel = () => {};
  const late = new Promise<void>((resolve) => {
    cancel = clock.after(ENDING, resolve);
  });
  // When the time is up the caller goes on, but the drops aren't stopped and may still finish
  // later. If they finish first, the timer is cancelled.
  await Promise.race([Promise.all(runs.map(({ id }) => dropRun(library, id))), late]);
  cancel();
}

/** Forgets what only a bot of this computer has. */
function letGo(library: VaultState, botId: BotId): void {
  for (const { id } of runsOf(library, botId)) {
    library.timers.get(id)?.();
    library.timers.delete(id);
    library.waits.delete(id);
  }
  library.host.options.unbind?.(botId);
  closeScreen(library.host, botId);
}

/** Another computer has taken the bot over. */
export async function lostClaim(library: VaultState, entry: BotEntry): Promise<void> {
  const { id, name } = entry.bot;
  const running = new Set(library.rt.running());
  const runs = runsOf(library, id);
  // Runs that are really at work outside a group are halted with the reason `claimed`. The others,
  // such as those that only wait, are dropped below.
  const goesOn = runs.filter(
    (run) => running.has(run.id) && isActiveRun(run.status) && library.chats.get(run.chatId)?.chat.kind !== 'group',
  );
  library.rt.halt(
    goesOn.map((run) => run.id),
    'claimed',
  );
  await dropRuns(
    library,
    runs.filter((run) => !goesOn.includes(run)),
  );
  // Goes over a copy, as the drafts may change during the waits. A draft whose answer is just
  // being handled is left to that.
  for (const { botId, chatId, card } of [...library.drafts.values()]) {
    if (botId !== id || card.status !== 'pending' || library.answering.has(card.id)) continue;
    await emitLine(library, id, chatId, {
      t: 'card_update',
      cardId: card.id,
      patch: { status: 'discarded', error: '' },
    });
    await writeAudit(library, { by: 'host', k: 'draft', op: 'discarded', botId: id, chatId, cardId: card.id });
  }
  letGo(library, id);
  noticeOwner(library, { kind: 'problem', botId: id, title: name, body: tx('这个 Bot 改到别的电脑上运行了') });
}

/** Takes a bot out of the host, whose files are gone or will be. */
export async function removeBot(library: VaultState, id: BotId): Promise<void> {
  const { host, v, chats, cards, expired } = library;
  host.options.stopZarize?.(v, id);
  await dropRuns(library, runsOf(library, id));
  await forgetBot(library, id).catch((error) => host.ports.log('bot-forget', id, String(error).slice(0, 300)));
  const own = [...chats.values()].filter(({ chat }) => chat.botId === id);
  // An empty task at the end of each chat's queue resolves after what was queued before it, so no
  // chat is taken away in the middle of its work.
  await Promise.all(own.map((live) => live.q(() => {})));
  letGo(library, id);
  library.bots.delete(id);
  for (const list of [cards, expired, library.drafts])
    for (const [cardId, { botId }] of list) if (botId === id) list.delete(cardId);
  for (const { chat } of own) chats.delete(chat.id);
  // The bot is already gone from memory, so a failed write doesn't hold up the removal.
  await library.vs.drafts.put([...library.drafts.values()]).catch(() => {});
  if (library.active) host.clients.push({ t: 'bot.removed', id }, { botId: id, kind: 'state' });
  summaryChanged(host);
}

/** This computer takes a bot over. Call it on the library's `defQ`. */
export async function claimBot(library: VaultState, entry: BotEntry, by: string): Promise<{ bot: BotCard }> {
  const { host, defs, vs, edits, released, lineage } = library;
  const { id } = entry.bot;
  const old = await claimOf(library, id);
  // Both must agree: a claim in this computer's name isn't enough while the entry isn't marked as
  // its own.
  if (old?.id === host.ports.host.id && entry.mine) return { bot: entry.bot };

  const away = released[id];
  // The new epoch must be above the one in the file and above that of a release. With 3 in the
  // file and a release at 5 it is 1 + max(3, 6) = 7, with 3 and no release 4, and with neither 1.
  const claim = { ...host.ports.host, epoch: 1 + Math.max(old?.epoch ?? 0, away ? away.epoch + 1 : 0) };
  if (lineage[id]) {
    delete lineage[id];
    await vs.lineage.put(lineage);
  }
  const config = entry.config ?? (await vs.config.get(id)) ?? defaultConfig(host, entry.bot);
  // The bot is taken over with its files as they stand now, so their present hashes replace those
  // kept before.
  for (const file of ['bot.md', 'memory.md']) edits.hashes[`${id}/${file}`] = hashOf(await defs.read(`${id}/${file}`));
  await vs.saveEdits(edits);
  await defs.write(`${id}/host.json`, JSON.stringify(claim));
  // Only now: a claim that could not be written leaves the bot where it was.
  if (away) {
    delete released[id];
    await vs.released.put(released);
  }
  // The chats come first, because `searchChats` and `startNext` go by `mine` and would otherwise
  // find the bot without them.
  await loadChats(library, id);
  entry.mine = true;
  entry.bot = { ...entry.bot, host: claim };
  await saveBotConfig(library, entry, config, by);
  await writeAudit(library, { by, k: 'claim', botId: id, ...(old && { from: old }), to: claim });
  botChanged(library, entry);
  // Not awaited: the claim stands even when old work can't be taken up again.
  resumeWork(library, id).catch((error) => host.ports.log('bot-stale', id, String(error).slice(0, 300)));
  return { bot: entry.bot };
}

/** Takes back a bot that another computer was to have and has not taken. Call it on the library's `defQ`. */
export async function takeBack(library: VaultState, id: BotId, token: unknown, by: string): Promise<void> {
  const { host, vs, released } = library;
  const away = released[id];
  if (!away) return;
  const claim = await claimOf(library, id);
  // After a release at epoch 4, a claim with epoch 5 counts as taken, and so does one with another
  // computer's id at any epoch. This computer's own claim at 4, or no claim, can be taken back. A
  // token is compared only when it is a string.
  const isTaken = claim && (claim.epoch > away.epoch || claim.id !== host.ports.host.id);
  if (isTaken || (typeof token === 'string' && token !== away.token))
    throw new HostError('conflict', tx('这个 Bot 改到别的电脑上运行了'));
  const { [id]: _, ...others } = released;
  // Written from a copy, and memory follows only after that, so a failed write leaves the bot
  // released in both places.
  await vs.released.put(others);
  library.released = others;
  const epoch = library.bots.get(id)?.bot.host.epoch ?? 0;
  await writeAudit(library, { by, k: 'claim', botId: id, to: { ...host.ports.host, epoch } });
  const entry = await loadBot(library, id);
  if (!entry) return;
  await loadChats(library, id);
  botChanged(library, entry);
}
