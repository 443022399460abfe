/*
 * Implements the vault, host and definition stores on an opened memory disk, where a record is a
 * value at a path. A vault keeps its paths below its own root, the host store uses short top-level
 * names, and definitions lie below a folder of their own. Reads of a missing path fall back to a
 * default or to null. Watchers of rules and definitions live in the store object, not on the disk,
 * and are told after a write has succeeded.
 */
import {
  type BotChat,
  type BotConfig,
  type BotEvent,
  DEFAULT_HOST_SETTINGS,
  DEFAULT_LIMITS,
  type RuleBook,
} from '@lumivane/core/bots';
import { headOf, isOpenRun } from '../lines/index.ts';
import type {
  AuditEvent,
  BotStore,
  DefinitionStore,
  EffectRecord,
  RunFile,
  UsageRow,
  VaultStore,
} from '../ports/index.ts';
import type { OpenDisk } from './disk.ts';

/**
 * The default is handed out on a miss and is not written. Every miss returns the same `empty`
 * object, so callers must not change it in place.
 */
const value = <Value>(disk: OpenDisk, path: string, empty: Value) => ({
  get: async (): Promise<Value> => (await disk.read<Value>(path)) ?? empty,
  put: (next: Value) => disk.write(path, next),
});

export function createMemoryVault(disk: OpenDisk, root: string): VaultStore {
  // A chat's events, snapshot and transcript lie apart from its record in `chat-records`, so
  // listing chats does not have to read their contents.
  const chatFolder = (bot: string, chat: string) => `${root}/chats/${bot}/${chat}`;
  const configs = `${root}/config`;
  const routines = value(disk, `${root}/routines`, []);
  const edits = value(disk, `${root}/edits`, { hashes: {}, unconfirmed: [] });
  const taint = value<string[]>(disk, `${root}/library-taint`, []);
  const emptyBook: RuleBook = { v: 1, ask: [], allow: [], updated: 0 };
  const watchers = new Set<() => void>();

  const vault: VaultStore = {
    config: {
      list: () => disk.under<BotConfig>(configs),
      get: (bot) => disk.read(`${configs}/${bot}`),
      put: (config) => disk.write(`${configs}/${config.botId}`, config),
      remove: (bot) => disk.remove(`${configs}/${bot}`),
    },
    chats: {
      async list(bot) {
        const chats = await disk.under<BotChat>(`${root}/chat-records/${bot}`);
        // Newest first. Comparing as text works as long as the times are ISO strings of one
        // format.
        return chats.sort((a, b) => b.updated.localeCompare(a.updated));
      },
      put: (chat) => disk.write(`${root}/chat-records/${chat.botId}/${chat.id}`, chat),
      append: (bot, chat, lines) => disk.append(`${chatFolder(bot, chat)}/events`, lines),
      async events(bot, chat, { after, before = Number.POSITIVE_INFINITY, limit } = {}) {
        const all = (await disk.read<BotEvent[]>(`${chatFolder(bot, chat)}/events`)) ?? [];
        const lines = all.filter(({ seq }) => seq > (after ?? 0) && seq < before).sort((a, b) => a.seq - b.seq);
        if (limit === undefined) return lines;
        return after === undefined ? lines.slice(-limit) : lines.slice(0, limit);
      },
      snapshot: (bot, chat) => disk.read(`${chatFolder(bot, chat)}/snapshot`),
      saveSnapshot: (bot, chat, snapshot) => disk.write(`${chatFolder(bot, chat)}/snapshot`, snapshot),
      transcript: (bot, chat) => disk.read(`${chatFolder(bot, chat)}/transcript`),
      saveTranscript: (bot, chat, messages) => disk.write(`${chatFolder(bot, chat)}/transcript`, messages),
      async remove(bot, chat) {
        await disk.remove(`${root}/chat-records/${bot}/${chat}`);
        await disk.remove(chatFolder(bot, chat));
      },
    },
    runs: {
      async get(run) {
        // Without an id the path would name no run, so this rejects instead of answering that
        // nothing was found.
        if (!run) throw new Error('bad id');
        return disk.read<RunFile>(`${root}/runs/${run}`);
      },
      async put(file, after) {
        // The run is written once `after` has settled. If that rejects, so does this, and the
        // stored run stays as it was.
        await after;
        await disk.write(`${root}/runs/${file.run.id}`, file);
      },
      async list({ botId, status } = {}) {
        const files = await disk.under<RunFile>(`${root}/runs`);
        return files.filter(
          (file) => (!botId || file.run.botId === botId) && (!status || status.includes(file.run.status)),
        );
      },
      // Goes through `list` for the filter, then reduces the files to their heads, which is what
      // `isOpenRun` judges.
      open: async (filter) => (await vault.runs.list(filter)).map(headOf).filter(isOpenRun),
      remove: (run) => disk.remove(`${root}/runs/${run}`),
    },
    effects: {
      append: (record) => disk.append(`${root}/effects`, [record]),
      async list({ runId, since = 0 } = {}) {
        const records = (await disk.read<EffectRecord[]>(`${root}/effects`)) ?? [];
        // `since` is inclusive, and a missing `runId` matches records of any run.
        return records.filter((record) => record.at >= since && (!runId || record.runId === runId));
      },
    },
    audit: {
      // A failed write is reported as false and does not reject, so callers have to look at the
      // result.
      append: (event) =>
        disk.append(`${root}/audit`, [event]).then(
          () => true,
          () => false,
        ),
      verify: async () => ({ ok: true }),
      // Events are stored in the order they came, so reversing puts the latest first and the limit
      // keeps the newest. `filter` has made a new array by then, so the stored one is not
      // reversed. An event without an effect or verdict passes such a filter if the filter names
      // the empty string.
      async list({ before = Number.POSITIVE_INFINITY, botId, runId, effects, verdicts, limit = 100 }) {
        const events = (await disk.read<AuditEvent[]>(`${root}/audit`)) ?? [];
        return events
          .filter(
            (event) =>
              event.at < before &&
              (!botId || event.botId === botId) &&
              (!runId || event.runId === runId) &&
              (!effects || effects.includes(event.effect ?? '')) &&
              (!verdicts || verdicts.includes(event.verdict ?? '')),
          )
          .reverse()
          .slice(0, limit);
      },
    },
    routines: routines.get,
    saveRoutines: (list) => disk.write(`${root}/routines`, list),
    rules: value(disk, `${root}/rules`, emptyBook).get,
    async saveRules(book) {
      await disk.write(`${root}/rules`, book);
      // Watchers run after the write, so one that reads the rules again finds the new book. A
      // failed write tells nobody.
      for (const changed of watchers) changed();
    },
    // Reading the rules cannot show this, since a missing book and a stored empty one look alike
    // there.
    rulesExists: async () => (await disk.read(`${root}/rules`)) !== null,
    watchRules(changed) {
      watchers.add(changed);
      return () => void watchers.delete(changed);
    },
    damaged: async () => (await disk.read(`${root}/damaged`)) ?? [],
    drafts: value(disk, `${root}/drafts`, []),
    grants: {
      get: (chat) => disk.read(`${root}/grants/${chat}`),
      put: (grants) => disk.write(`${root}/grants/${grants.chatId}`, grants),
      remove: (chat) => disk.remove(`${root}/grants/${chat}`),
    },
    edits: edits.get,
    saveEdits: (ledger) => disk.write(`${root}/edits`, ledger),
    inbox: value(disk, `${root}/inbox`, []),
    released: value(disk, `${root}/released`, {}),
    lineage: value(disk, `${root}/lineage`, {}),
    libraryTaint: {
      async add(paths) {
        // The union keeps the first place of a path and drops repeats: a, b plus b, c becomes a,
        // b, c. An empty list causes no write.
        if (paths.length > 0) await taint.put([...new Set([...(await taint.get()), ...paths])]);
      },
      list: taint.get,
    },
    async removeBot(bot) {
      for (const folder of ['chats', 'chat-records', 'config']) await disk.remove(`${root}/${folder}/${bot}`);
    },
  };
  return vault;
}

export function createMemoryStore(disk: OpenDisk, now: () => number): BotStore {
  const lock = value<{ clean: boolean; crashes: number[] } | null>(disk, 'lock', null);
  const vaults = new Map<string, VaultStore>();
  return {
    // A lock still marked unclean means that the last holder did not release it. If it held the
    // crash time 100 and the clock says 200, both times are stored and returned with `crashed`
    // true. After a clean release the old times stay on the disk, but the caller gets an empty
    // list.
    async acquireLock() {
      const last = await lock.get();
      const crashed = last?.clean === false;
      const crashes = crashed ? [...last.crashes, now()] : (last?.crashes ?? []);
      // A disk that refuses the write does not keep the host from starting.
      await lock.put({ clean: false, crashes }).catch(() => {});
      return { crashed, crashes: crashed ? crashes : [] };
    },
    async releaseLock() {
      // The crash times are carried over, so that a later crash is added to them.
      await lock.put({ clean: true, crashes: (await lock.get())?.crashes ?? [] });
    },
    limits: value(disk, 'limits', DEFAULT_LIMITS).get,
    saveLimits: (limits) => disk.write('limits', limits),
    settings: value(disk, 'settings', { ...DEFAULT_HOST_SETTINGS, name: 'This computer' }).get,
    saveSettings: (settings) => disk.write('settings', settings),
    presence: { get: () => disk.read('presence'), put: (log) => disk.write('presence', log) },
    stopped: { get: value(disk, 'stopped', false).get, set: (stopped) => disk.write('stopped', stopped) },
    pushDevices: { get: value(disk, 'push', []).get, set: (devices) => disk.write('push', devices) },
    usage: {
      append: (row) => disk.append('usage', [row]),
      async list({ since, botId }) {
        const rows = (await disk.read<UsageRow[]>('usage')) ?? [];
        return rows.filter((row) => row.at >= since && (!botId || row.botId === botId));
      },
    },
    // One key gives one vault object for the life of this store. Rule watchers depend on it,
    // because they are held in that object.
    vault({ key }) {
      const vault = vaults.get(key) ?? createMemoryVault(disk, `vaults/${key}`);
      vaults.set(key, vault);
      return vault;
    },
  };
}

export function createMemoryDefinitions(disk: OpenDisk, root = '.bots'): DefinitionStore {
  const watchers = new Set<(path: string) => void>();
  const tell = (path: string) => watchers.forEach((changed) => void changed(path));
  return {
    async list() {
      const files = await disk.under<{ path: string }>(root);
      // The first part of a path names its bot: `b_1/bot.md` and `b_1/notes.md` together give
      // `b_1` once. Names without the prefix are left out.
      return [...new Set(files.map(({ path }) => path.split('/')[0]!).filter((name) => name.startsWith('b_')))];
    },
    // An empty file gives an empty string; null is for a file that is missing.
    read: async (path) => (await disk.read<{ text: string }>(`${root}/${path}`))?.text ?? null,
    async write(path, text) {
      // The path is stored beside the text because `list` gets the values of a folder and has to
      // learn their names from them.
      await disk.write(`${root}/${path}`, { path, text });
      tell(path);
    },
    has: async (path) => (await disk.read(`${root}/${path}`)) !== null,
    async remove(path) {
      await disk.remove(`${root}/${path}`);
      tell(path);
    },
    conflicts: async () => [],
    async trash(bot) {
      await disk.remove(`${root}/${bot}`);
      // Watchers hear of one path that stands for the whole bot, not of each file that went with
      // it.
      tell(`${bot}/bot.md`);
    },
    watch(changed) {
      watchers.add(changed);
      return () => void watchers.delete(changed);
    },
  };
}
