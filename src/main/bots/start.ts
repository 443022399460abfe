/*
 * Assembles the bot engine from this computer's services, starts it and mounts the current
 * library. The folder and the identity come first, then the store and the ports built on them,
 * then the host, and last the jobs, addresses and library that report to it. The shared `running`
 * object receives the closing functions, the summary and finally the host, so its holder can act
 * on what exists so far. `openLibrary` is kept there as well, to be called again when the library
 * changes.
 */
import { randomBytes } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { type BotHost, createBotHost, type SavedSkill, type SetRef } from '@lumivane/ai/bots/host';
import type { BotPorts, VaultRef } from '@lumivane/ai/bots/ports';
import { LOCAL_DEVICE, sessionKey } from '@lumivane/core/bots';
import { getFolder } from '@lumivane/runtime';
import { loadSkills } from '../agent/index.ts';
import { desktopConversations, endDesktop } from '../desktop/index.ts';
import { broadcastChanged, onLibraryChosen, resolvedVaultRoot } from '../library/index.ts';
import { mayApprove } from '../remote/index.ts';
import { makeFolder, saveFile } from '../save/index.ts';
import { syncSoon } from '../sync/index.ts';
import { realWindows } from '../window-list/index.ts';
import { createWindow } from '../windows/index.ts';
import {
  bindBot,
  botJobs,
  clearHomes,
  defaultWorkspace,
  extraReadOk,
  localComputer,
  onBotJobs,
  tellCutJobs,
  unbindBot,
  workspaceOk,
} from './computer/index.ts';
import { openDelegations } from './delegations/index.ts';
import { registerUiHost } from './library-window/index.ts';
import { publishAddresses } from './links/index.ts';
import { showNotice } from './notice.ts';
import {
  botCatalog,
  cipher,
  createClock,
  createModelPort,
  createPresence,
  createSealKey,
  hostIdentity,
  knowledgeTools,
  mcpPort,
  pushPort,
  skillText,
} from './services/index.ts';
import { createBotStore, createDefinitions, machineName, meetLibrary, vaultRef } from './store/index.ts';
import type { Running } from './summary.ts';
import { webPort } from './web/index.ts';

const log = (tag: string, ...values: unknown[]) => console.warn('[bot]', tag, ...values);
/**
 * Several test switches below count only in an instance with a data folder of its own.
 */
const isIsolated = () => Boolean(process.env.KQ_USER_DATA);

const SETS_LAST = 5000;
const knownSets = new Map<string, { at: number; sets: SetRef[] }>();

/**
 * Lists the sets of a library from its direct subfolders and remembers the answer per root for
 * five seconds. A root that cannot be read gives an empty list, which is remembered just as long.
 */
async function setsOf({ root }: VaultRef): Promise<SetRef[]> {
  const known = knownSets.get(root);
  if (known && Date.now() - known.at < SETS_LAST) return known.sets;
  const folders = (await readdir(root, { withFileTypes: true }).catch(() => [])).filter(
    (entry) => entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== 'skills',
  );
  const found = await Promise.all(
    folders.map(async ({ name: id }): Promise<SetRef[]> => {
      try {
        // A folder whose `.set.json` is missing or unreadable is no set and drops out. With a file
        // that parses but has no usable name, the folder's own name serves.
        const { name } = JSON.parse(await readFile(join(root, id, '.set.json'), 'utf8')) as { name?: unknown };
        return [{ id, name: typeof name === 'string' && name ? name : id }];
      } catch {
        return [];
      }
    }),
  );
  const sets = found.flat();
  knownSets.set(root, { at: Date.now(), sets });
  return sets;
}

async function saveSkill({ root }: VaultRef, { name, description, body }: SavedSkill): Promise<void> {
  // The name becomes a folder, so it must be a single path part: 'a/b' fails because its basename
  // is 'b', and '..' fails by its leading dot.
  if (!name || name !== basename(name) || name.startsWith('.')) throw new Error(`bad skill name: ${name}`);
  const folder = join(root, 'skills', name);
  await makeFolder(folder);
  // A line feed in the description would end its line in the header and turn the rest into another
  // field, so each run of whitespace becomes one space.
  const head = `---\nname: ${name}\ndescription: ${description.replace(/\s+/g, ' ')}\n---\n`;
  await saveFile(join(folder, 'SKILL.md'), `${head}\n${body.trim()}\n`);
  await (await loadSkills()).confirmSaved(root, name);
}

const numberFrom = (name: string) => {
  // An unset or blank variable becomes NaN, which fails `value > 0` just as zero, negative numbers
  // and words do, so the caller's default applies.
  const value = Number(process.env[name]?.trim() || Number.NaN);
  return isIsolated() && value > 0 ? value : undefined;
};

/** Starts the engine on this computer's services and opens the current library for it. */
export async function startHost(running: Running, summaryChanged: () => void): Promise<BotHost> {
  const folder = join(getFolder('userData'), 'bots');
  // Not awaited: a failure here is logged and does not hold up the start.
  clearHomes().catch((error) => log('empty-home', String(error)));
  await makeFolder(folder);
  // The identity must be there before settings are saved, since the store refuses to write
  // host.json without a host id.
  const me = await hostIdentity(folder, machineName());
  if (me.copied) log('host-id', 'the data folder was copied from another computer; new host id', me.id);
  const store = createBotStore(folder);
  const models = await createModelPort();
  // From here on nothing may fail: the next try could not install its handlers again.
  const { uiHost, closeUiHost, clearUndo } = registerUiHost({
    open: () => createWindow({ role: 'uihost' }),
    vaultRoot: resolvedVaultRoot,
    undoFolder: (root) => join(folder, 'vaults', vaultRef(root).key, 'library'),
    dirty: (root) => store.vault(vaultRef(root)).libraryTaint.list(),
    broadcast: broadcastChanged,
  });
  // Handed over as soon as it exists, so the library can be closed even if a later step rejects.
  running.closeLibrary = closeUiHost;
  const { sessions, delegating, stopZarize, pendingZarize } = openDelegations(folder, log);
  running.endDelegations = sessions.quit;
  const ports: BotPorts = {
    host: { id: me.id, name: me.name },
    store,
    library: uiHost,
    defs: ({ root }) => createDefinitions(root, syncSoon),
    models,
    computer: () => localComputer,
    mcp: mcpPort,
    web: webPort,
    notify: { show: showNotice },
    presence: createPresence(() => realWindows().some((window) => window.isVisible())),
    clock: createClock(),
    // Nine bytes fill exactly twelve base64url characters, so the id needs no padding.
    newId: () => randomBytes(9).toString('base64url'),
    seal: createSealKey(folder, cipher),
    push: pushPort,
    log,
  };
  const pushMs = numberFrom('KQ_BOT_PUSH_MS');
  // Outside an isolated instance neither `safeCrashes` nor `pushMs` is passed at all, which leaves
  // the engine's own values in force. An isolated one gets no crash limit unless KQ_BOT_SAFE_AFTER
  // sets one.
  const host = createBotHost({
    ports,
    ...(isIsolated() && { safeCrashes: numberFrom('KQ_BOT_SAFE_AFTER') ?? Number.POSITIVE_INFINITY }),
    ...(pushMs !== undefined && { pushMs }),
    // For 'remote:abc' the question goes to `mayApprove` as 'abc'. A device without the prefix is
    // not restricted.
    isRestricted: (device) => device.startsWith('remote:') && !mayApprove(device.slice('remote:'.length)),
    workspace: defaultWorkspace,
    workspaceOk: (path, { root }) => workspaceOk(path, root),
    extraReadOk: (path, { root }) => extraReadOk(path, root),
    bind: (config) => void bindBot(config.botId, config).catch((error) => log('bind', String(error))),
    unbind: unbindBot,
    sets: setsOf,
    saveSkill,
    stopZarize,
    pendingZarize,
    tools: (library, report) => ({
      skill: (name) => skillText(library, name),
      more: async (context) => [...delegating(library, context, report), ...(await knowledgeTools(library))],
    }),
    catalog: botCatalog,
    changed(summary) {
      running.summary = summary;
      summaryChanged();
    },
  });
  await host.start();
  running.jobs = botJobs.running;
  // Needs the finished host, because the end of a job is passed straight to `host.jobDone`.
  onBotJobs({ notify: host.jobDone, changed: summaryChanged });
  function forget(sid: string): void {
    botJobs.forget(sid);
    endDesktop(sid);
  }
  const publish = await publishAddresses(me);
  // What runs for a chat or bot that is gone has nobody left to tell.
  host.attach({
    id: 'main:jobs',
    device: LOCAL_DEVICE,
    send(event) {
      if (event.t === 'bot' && event.mine) publish();
      if (event.t === 'chat.removed') forget(sessionKey(event.botId, event.chatId));
      // A bot that now names another host and is not ours counts as removed here, so its jobs and
      // desktop conversations end too.
      const gone = event.t === 'bot' && !event.mine && event.bot.host.id !== me.id ? event.bot.id : '';
      const id = event.t === 'bot.removed' ? event.id : gone;
      if (!id) return;
      // A conversation may have both a job and a desktop, so the two lists are joined without
      // duplicates, and copied before `forget` changes them.
      const chats = new Set([...botJobs.jobs().map(({ sid }) => sid), ...desktopConversations()]);
      // The closing colon keeps bot 'a1' from matching the conversations of bot 'a12'.
      for (const sid of chats) if (sid.startsWith(`bot:${id}:`)) forget(sid);
    },
  });
  let opened = '';
  // Safe to call repeatedly, in this order: settle which library is meant, stop what belonged to
  // the former one, close the library window's host, mount, and only then report cut jobs.
  running.openLibrary = async () => {
    const vault = await meetLibrary(join(folder, 'vaults'), resolvedVaultRoot());
    // Whoever chose another one meanwhile has that opened by a call of its own.
    if (vaultRef(resolvedVaultRoot()).root !== vault.root) return;
    // Opening the same root again leaves these sessions running.
    if (vault.root !== opened) sessions.stopBotZarize();
    opened = vault.root;
    closeUiHost();
    await host.mount(vault);
    // Comes after the mount, so the host already has the library when it hears of these jobs. The
    // added `false` is the last argument of `jobDone`.
    tellCutJobs((...job) => host.jobDone(...job, false));
    // Clearing old undo data runs on its own, and its failure is only logged, so the library opens
    // regardless.
    store
      .settings()
      .then(({ auditDays }) => clearUndo(vault.root, auditDays))
      .catch((error) => log('undo', String(error)));
  };
  await running.openLibrary();
  onLibraryChosen(publish);
  publish();
  // Set only after the first library is open, so whoever finds a host here finds it mounted.
  running.host = host;
  running.summary = host.summary();
  summaryChanged();
  return host;
}
