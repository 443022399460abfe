/*
 * Opens, closes and quits the library whose bots work on this computer. mountLibrary leaves the
 * old library, builds a VaultState with createState, fills it from disk with loadState, makes it
 * host.current, and then repairs and resumes its work in a fixed order. The VaultState carries
 * what the steps share: closing lists what must be undone, and active turns false once the library
 * is being closed. A step wrapped in attempt may fail with a log line, while a failure elsewhere
 * rejects the mount, which createBotHost tries again later if the library is still wanted. goOn
 * comes last, so that bots go on with a state that is already loaded.
 */
import { type BotEvent, type BotId, GROUP_OWNER } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { createQueue } from '@lumivane/core/queue';
import { createGateway } from '../gateway/index.ts';
import type { DefinitionStore, VaultRef } from '../ports/index.ts';
import { createBotRuns } from '../runs/index.ts';
import { noteCard, showWaiting } from './cards.ts';
import { emitLine } from './chats/chat-log.ts';
import { botsOf, reportDelegation } from './chats/delegations.ts';
import { createDraft, recoverDrafts, restoreDrafts } from './chats/drafts.ts';
import { restoreGroups } from './chats/groups.ts';
import { noteHelpers } from './chats/handoffs.ts';
import { botOfItem, leaveInbox } from './chats/inbox.ts';
import { loadChats } from './chats/live-chats.ts';
import { keepTidy } from './chats/tidying.ts';
import { wakeChat } from './chats/wakes.ts';
import { countUsage, type Engine, type VaultState, writeAudit } from './engine.ts';
import { forgetWork } from './placement/bot-work.ts';
import { onDefinitionChanged } from './placement/definition-changes.ts';
import { checkAllEdits, loadBot } from './placement/definitions.ts';
import { propose } from './proposals.ts';
import { settleRoutineRuns } from './routines/routine-runs.ts';
import { refreshDue } from './routines/routines.ts';
import { allowAlways, countHits, rulesView, safeStore } from './rules.ts';
import { noteRun, runEnded } from './run-ends.ts';
import { closeScreen, meetScreens } from './screens/screens.ts';
import { secretCard } from './screens/secret-cards.ts';
import { botChanged, noteStep, summaryChanged } from './status.ts';
import { countCrashes, goOn, quarantineRun } from './stopping.ts';
import { libraryToolset } from './toolset.ts';

/** Ends all that works in a library, so that a later mount can go on with it. */
async function closeLibrary(library: VaultState, next: VaultRef): Promise<void> {
  const { host, timers, rt } = library;
  // Set before the first await, so that text still streaming from a run no longer reaches the
  // clients while rt closes.
  library.active = false;
  // splice empties the list as it is read, so that nothing in it is ended a second time.
  for (const end of library.closing.splice(0)) end();
  for (const cancel of timers.values()) cancel();
  timers.clear();
  for (const id of library.bots.keys()) {
    host.options.unbind?.(id);
    // Mounting the same library again, as after a failed mount, leaves the screens of its bots
    // open.
    if (next.key !== library.v.key) closeScreen(host, id);
    host.clients.push({ t: 'bot.removed', id }, { botId: id, kind: 'state' });
  }
  await rt.close();
}

/** How long a quit waits for a step. The application ends soon after. */
const QUIT_PATIENCE = 5000;

/** Lets every run finish its step before the application ends. One that takes long is broken off, to begin anew then. */
export async function quitLibrary(host: Engine): Promise<void> {
  const library = host.current;
  if (!library) return;
  library.active = false;
  for (const end of library.closing.splice(0)) end();
  // Asked gently, a run may finish its step. If the step takes 2 seconds, the wait below ends then
  // and the timer is cancelled; if it takes 8, the second call breaks it off after 5.
  const halt = (gently: boolean) => library.rt.halt([...library.dones.keys()], 'quit', gently);
  halt(true);
  const cancel = host.ports.clock.after(QUIT_PATIENCE, () => halt(false));
  await Promise.all(library.dones.values());
  cancel();
  await library.rt.close();
  // An empty job in each chat's queue resolves once the jobs before it are through. writeKept
  // comes after that, since those jobs may still have added lines that the disk refused.
  await Promise.all([...library.chats.values()].map(({ q }) => q(() => {})));
  await library.vs.chats.writeKept();
}

/**
 * Keeps the library's own record of cards, steps and runs up to date with the lines of a chat. A
 * run event without a runId is passed over.
 */
function heard(library: VaultState, botId: BotId, event: BotEvent): void {
  if (event.t === 'card' || event.t === 'card_update') noteCard(library, botId, event);
  if (event.t === 'todos') noteStep(library, botId, event);
  if (event.t === 'run' && event.runId) noteRun(library, botId, event.runId, event);
}

function createState(host: Engine, v: VaultRef, vs: VaultState['vs'], defs: DefinitionStore): VaultState {
  const { ports, options } = host;
  // The toolset, the runs and the gateway need the library, and the library needs them. They get
  // functions that look it up when called; calling one before the constant below is set would
  // throw.
  const toolset = libraryToolset(host, v, () => library);
  const library: VaultState = {
    host,
    v,
    active: true,
    isMounted: false,
    isLocked: false,
    vs,
    defs,
    rt: createBotRuns({
      ports,
      store: vs,
      // A function and not a value, so that limits replaced on the host count without a new mount.
      limits: () => host.limits,
      botOf(id) {
        // A bot that is not loaded, works on another computer or has no config answers undefined,
        // so the runs get no half-known bot.
        const { bot, mine, config } = library.bots.get(id) ?? {};
        return bot && mine && config ? { bot, config } : undefined;
      },
      isRestricted: options.isRestricted,
      isAnybodyThere: host.clients.isAnybodyThere,
      ended: (end) => runEnded(library, end),
      toolset,
      usage: (row) => countUsage(host, row),
      // The gateway is made further down. This is sound because no call is decided before
      // createState has returned.
      decide: (call, context) => gateway(call, context),
      rules: () => rulesView(library),
      addRule: (...grant) => allowAlways(library, ...grant),
      emit: (...line) => emitLine(library, ...line),
      delta: (botId, chatId, text, drop) => {
        const event = { t: 'delta', chatId, text, ...(drop && { drop }), at: ports.clock.now() } as const;
        // Deltas go straight to the clients and are not stored here. Those of a library that is
        // being closed are dropped.
        if (library.active) host.clients.push(event, { botId, chatId, kind: 'delta' });
      },
      draft: (draft) => createDraft(library, draft),
      propose: (...answer) => propose(library, ...answer),
    }),
    toolset,
    bots: new Map(),
    chats: new Map(),
    texts: new Map(),
    runs: new Map(),
    doing: new Map(),
    liveRun: new Map(),
    lastRun: new Map(),
    dones: new Map(),
    timers: new Map(),
    waits: new Map(),
    cards: new Map(),
    expired: new Map(),
    drafts: new Map(),
    answering: new Set(),
    questions: new Map(),
    receiving: new Map(),
    steering: new Set(),
    sends: new Map(),
    by: new Map(),
    inbox: [],
    handed: new Map(),
    edits: { hashes: {}, unconfirmed: [] },
    wrote: new Map(),
    released: {},
    leaving: new Set(),
    lineage: {},
    due: { on: 0, next: 0 },
    defQ: createQueue(),
    routineQ: createQueue(),
    rq: createQueue(),
    memoryQ: createQueue(),
    inboxQ: createQueue(),
    draftQ: createQueue(),
    closing: [],
    heard: (botId, event) => heard(library, botId, event),
    wake: (chatId) => wakeChat(library, chatId),
  };
  // The options can bring a gateway of their own; the one built here is the fallback.
  const gateway =
    options.gateway?.(v) ??
    createGateway({
      rules: vs.rules,
      // Needs a bot that is loaded, and throws for an id that library.bots does not hold.
      roots: (bot) => ports.computer(library.bots.get(bot)!.bot.computer).fs.roots(bot),
      hit: countHits(library),
      secretCard: async (call, { run }) => secretCard(library, call, run),
      isAnybodyThere: host.clients.isAnybodyThere,
      newId: ports.newId,
    });
  return library;
}

/**
 * Fills the state from disk. What rejects here fails the whole mount, except a single bot that
 * can't be loaded and a keychain that does not open.
 */
async function loadState(library: VaultState): Promise<void> {
  const { vs, defs, host } = library;
  const { log } = host.ports;
  // Without it, a bot that was handed over would run on two computers.
  library.released = await vs.released.get();
  library.lineage = await vs.lineage.get();
  library.edits = await vs.edits();
  library.inbox = await vs.inbox.get();
  const ids = await defs.list();
  // The key is asked for only if there are bots, so an empty library does not touch the keychain.
  // A refusal marks the library as locked and loading goes on.
  if (ids.length > 0)
    await host.ports.seal?.key().catch(() => {
      library.isLocked = true;
    });
  const configs = new Map((await vs.config.list()).map((config) => [config.botId, config]));
  const unread = new Set<string>();
  const load = (id: string) =>
    loadBot(library, id, configs.get(id)).catch((error) => {
      // One bot that fails is left out and the others still load. Its id is kept because its
      // handover is unknown: without that, the loop over released below would take it for a bot
      // that has gone and forget its work.
      unread.add(id);
      log('bot-load', id, String(error).slice(0, 300));
    });
  const loaded = await Promise.all(ids.map(load));
  // In the order of the list, whichever was read first.
  library.bots.clear();
  // Clearing first makes the Map's insertion order that of ids. If b was read before a, the list
  // a, b still gives a, b. Bots that failed have no entry and are skipped.
  for (const entry of loaded) if (entry) library.bots.set(entry.bot.id, entry);

  // Who was away when another computer took a bot over must not go on with its work.
  for (const id of Object.keys(library.released))
    if (!unread.has(id) && library.bots.get(id)?.handover !== 'given') await forgetWork(library, id);
  // Chats of bots that work elsewhere are left for the end of mountLibrary, where a failure is
  // only logged. Here it would fail the mount.
  const own = [...library.bots.values()].filter(({ mine }) => mine).map(({ bot }) => bot.id);
  await Promise.all([...own, GROUP_OWNER].map((id) => loadChats(library, id)));
}

/** What a stored run has taken before the application died leaves the inbox. */
async function cleanInbox(library: VaultState): Promise<void> {
  // Only bots with something in the inbox have their runs listed. If a run was stored with inbox
  // item x and the application died before x was removed, x is found in run.inbox and leaves now.
  const bots = new Set(library.inbox.map(botOfItem));
  const taken = new Set<string>();
  for (const botId of bots)
    for (const { run } of await library.rt.list({ botId })) for (const id of run.inbox ?? []) taken.add(id);
  if (taken.size > 0) await leaveInbox(library, taken);
}

/** Results of delegated conversations that the chats have not had yet. */
async function fetchReports(library: VaultState): Promise<void> {
  const { pendingZarize } = library.host.options;
  if (!pendingZarize) return;
  // One pair for each bot of a chat, as a chat can have several. Those that do not work on this
  // computer are skipped below.
  const owners = [...library.chats.values()].flatMap((live) =>
    botsOf(live).map((botId) => ({ botId, chatId: live.chat.id })),
  );
  for (const { botId, chatId } of owners) {
    if (!library.bots.get(botId)?.mine) continue;
    // Acknowledged only after reportDelegation has accepted it, so a result that was not taken in
    // is not marked as received.
    for (const { runId, session, text, receipt, acknowledge } of await pendingZarize(library.v, botId, chatId))
      if (await reportDelegation(library)({ id: runId, botId, chatId }, session, text, true, receipt))
        await acknowledge();
  }
}

/** Ends all work in the library that is in use, even if it was not wholly mounted. */
export async function leaveLibrary(host: Engine, next: VaultRef): Promise<void> {
  const old = host.current;
  // Cleared before the closing is awaited, so that ticks and requests in the meantime no longer
  // find the old library.
  host.current = undefined;
  if (old) await closeLibrary(old, next);
}

/** Brings back what can be found elsewhere, and tells the owner of the rest. */
async function meetDamage(library: VaultState): Promise<void> {
  // Damaged drafts can be recovered, while for routines the owner is told to make them again.
  const lost = await library.vs.damaged();
  if (lost.includes('routines'))
    library.host.ports.notify.show({
      kind: 'problem',
      title: tx('Bot 的例行任务读不出来了'),
      body: tx('存它们的文件坏了，要重新建。坏掉的那份留在数据文件夹里：routines.json.broken'),
    });
  if (lost.includes('drafts')) await recoverDrafts(library);
}

/** Makes a library the one whose bots work here. */
export async function mountLibrary(host: Engine, ref: VaultRef): Promise<void> {
  const { ports } = host;
  await leaveLibrary(host, ref);
  const library = createState(host, ref, safeStore(host, ref).store, ports.defs(ref));
  const { rt, vs, defs, closing } = library;
  // Logs a failure and resolves, so that one broken part does not keep the other bots from
  // working. Use it only for steps that the mount can do without.
  const attempt = (tag: string, step: Promise<unknown>) =>
    step.catch((error) => ports.log(tag, String(error).slice(0, 300)));
  // From before anything is read: a sync that runs now may bring the word that another computer has taken a bot.
  const meanwhile = new Set<string>();
  // The watcher calls whatever noteChange holds at that moment. Until the library is ready it only
  // collects paths, and the Set keeps a path that changed twice once.
  let noteChange = (path: string): void => void meanwhile.add(path);
  closing.push(defs.watch((path) => noteChange(path)));
  // host.current is not set yet, so leaveLibrary would not find this library. Its watcher has to
  // be ended here, or each new try would leave one behind.
  await loadState(library).catch((error) => {
    for (const end of closing.splice(0)) end();
    throw error;
  });
  // The crash belongs to the first library that loads after it. Clearing the flag keeps a later
  // mount from counting it again.
  const quarantined = host.crashed ? await countCrashes(library) : [];
  host.crashed = false;
  // Set before the recovery, so that the steps below and requests from clients already find the
  // library.
  host.current = library;
  // From here on a stop reaches it.
  if (host.status !== 'ok') rt.stopAll();
  await attempt('bot-recover', rt.recover());
  await showWaiting(library);
  await attempt('bot-inbox', cleanInbox(library));
  await attempt('bot-groups', restoreGroups(library));
  for (const file of quarantined) await attempt('bot-quarantine', quarantineRun(library, file));
  await attempt('bot-screens', meetScreens(library));
  await restoreDrafts(library);
  refreshDue(library, await vs.routines());
  await attempt('bot-damaged', meetDamage(library));
  await attempt('bot-routines', settleRoutineRuns(library));

  closing.push(vs.watchRules(() => void attempt('bot-rules', rulesView(library))));
  const takeChange = (path: string) => attempt('bot-definitions', onDefinitionChanged(library, path));
  // Swapped before the collected paths are worked off, with no await in between, so a change that
  // comes during the replay is handled directly and none falls between the two.
  noteChange = (path) => void takeChange(path);
  await Promise.all([...meanwhile].map(takeChange));
  await attempt(
    'bot-edits',
    library.defQ(() => checkAllEdits(library)),
  );
  // What was said to a bot that has moved on stays here to be read.
  for (const { mine, bot } of library.bots.values()) if (!mine) await attempt('bot-chats', loadChats(library, bot.id));
  keepTidy(library);
  if (host.status === 'safe-mode') await writeAudit(library, { by: 'host', k: 'safe-mode', op: 'on' });
  // The clients were told that the old library's bots are gone, so every bot loaded now is
  // announced, and after that the summary.
  for (const entry of library.bots.values()) botChanged(library, entry);
  summaryChanged(host);
  await attempt('bot-reports', fetchReports(library));
  library.isMounted = true;
  for (const { chat } of library.chats.values())
    if (chat.helpers) await attempt('bot-helpers', noteHelpers(library, chat.id));
  // Looked at again here, as the owner may have stopped the bots during the steps above. In safe
  // mode or after a stop the library is mounted and can be read, but its work does not go on.
  if (host.status === 'ok') await goOn(library);
}
