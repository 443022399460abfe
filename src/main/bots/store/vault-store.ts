/*
 * Gives one library's bots their store: an object whose methods read and write JSON files and
 * files with one record per line. What is read goes mostly through small shaping functions, so a
 * file with unexpected content yields an empty list or record. Two things live in memory only: the
 * names of files found damaged, which reading fills and `damaged` empties, and the months already
 * pruned. Appending an effect prunes first, and pruning asks the open runs which months must stay.
 * Chats can be rebuilt from their event lines, and removing a bot goes through nearly all the
 * other parts in a fixed order.
 */
import { type FSWatcher, statSync, watch } from 'node:fs';
import { join } from 'node:path';
import { recordFromLines } from '@lumivane/ai/bots/lines';
import type { EditLedger, EffectRecord, VaultStore } from '@lumivane/ai/bots/ports';
import { normalizeBook } from '@lumivane/ai/bots/rules';
import type { BotChat, BotConfig, BotEvent, BotRoutine, PendingCard } from '@lumivane/core/bots';
import { isRecord } from '@lumivane/core/formats';
import { requireFolder } from '../../library/index.ts';
import { linesFlushed, makeFolder } from '../../save/index.ts';
import { createAudit } from './audit-store.ts';
import {
  appendRows,
  botSafe,
  isSafe,
  keepAside,
  monthFile,
  monthOf,
  monthsIn,
  namesIn,
  prune,
  readJson,
  readRecord,
  readRows,
  readRowsBack,
  readText,
  removeFile,
  rowIn,
  safe,
  updateJson,
  writeJson,
} from './files.ts';
import { createRuns } from './runs.ts';

/**
 * Only the array itself is checked. The item type is the caller's claim, so items from disk may
 * still have another shape.
 */
const listOf = <Item>(value: unknown): Item[] => (Array.isArray(value) ? value : []);
const recordOf = <Value>(value: unknown): Record<string, Value> =>
  (isRecord(value) ? value : {}) as Record<string, Value>;

/**
 * Both parts are there whatever was stored: a ledger without `unconfirmed` gets an empty list, and
 * a value that is no record gives two empty parts.
 */
const editsOf = (value: unknown): EditLedger => {
  const { hashes, unconfirmed } = recordOf(value);
  return { hashes: recordOf(hashes), unconfirmed: listOf(unconfirmed) };
};

/**
 * `isRecord` has to come first, since a null in the stored list would make `draft.card` throw.
 */
const draftsOf = (value: unknown): PendingCard[] =>
  listOf<PendingCard>(value).filter((draft) => isRecord(draft) && draft.card?.kind === 'draft');

/** How calls went and what replies have cost. Nothing waits for these: what was done stands in the ledger as well. */
const isPassing = ({ t }: BotEvent): boolean => t === 'usage' || t === 'tool';

/** A line that the disk has refused at first stands behind those that were on their way with it. */
const MOST_LATE = 20;
/**
 * Sorts the given array itself and returns it, so pass one that nobody else relies on.
 */
const inOrder = (lines: BotEvent[]) => lines.sort((a, b) => a.seq - b.seq);

/**
 * Milliseconds between the first notice of a change and the call that reports it.
 */
const WATCH_PAUSE = 300;

/** Rejects when a line can't be read that names the run, or that names none and stands among the run's. */
async function effectsOf(runId: string, file: string): Promise<EffectRecord[]> {
  // Being non-empty also serves as the sign that the run's lines have begun in this file.
  const own: EffectRecord[] = [];
  // A missing text becomes one empty line, which is skipped, so the result is an empty list.
  for (const line of ((await readText(file)) ?? '').split('\n')) {
    const row = rowIn<EffectRecord>(line);
    // A broken line without any `"runId":"` is passed over before the run's first record, but
    // rejects after it, since it could be one of the run's own. A broken line that still shows
    // another run's id is passed over in both places.
    if (row?.runId === runId) own.push(row);
    else if (!row && line && (line.includes(runId) || (own.length > 0 && !line.includes('"runId":"'))))
      throw new Error(`unreadable line in ${file}`);
  }
  return own;
}

/**
 * The bots' state of one library: what lets them act lies on this computer, outside the library, and their conversations
 * in a folder of it that doesn't sync.
 */
export function createVaultStore(folder: string, root: string, auditDays: () => Promise<number>): VaultStore {
  const file = (...names: string[]) => join(folder, ...names);
  const recordFile = (kind: string, id: string) => file(kind, `${safe(id)}.json`);
  // Without further names this is the chat's whole folder, which is what `chats.remove` deletes.
  const chatFile = (bot: string, chat: string, ...names: string[]) =>
    join(root, '.bots-local', botSafe(bot), 'chats', safe(chat), ...names);
  const effects = file('effects');
  const damaged = new Set<'routines' | 'drafts'>();
  const readTelling = (name: 'routines' | 'drafts') => readJson(file(`${name}.json`), () => damaged.add(name));

  /** Once a month, and after each start, what the owner no longer keeps is removed. */
  function monthly(log: string, keeps?: () => Promise<(month: string) => boolean>) {
    // Each call of `monthly` has its own set, so effects and audit are pruned independently. A
    // month is added only after `prune` has succeeded; if it rejects, the next call tries again.
    const pruned = new Set<string>();
    return async (at: number): Promise<void> => {
      const month = monthOf(at);
      if (pruned.has(month)) return;
      await prune(log, await auditDays(), at, await keeps?.());
      pruned.add(month);
    };
  }

  const runs = createRuns(folder);

  /** A run that may still ask what it has done keeps the months since it began. */
  async function neededMonths(): Promise<(month: string) => boolean> {
    const open = await runs.open();
    // `Date.now()` keeps the minimum finite when no run is open. With runs begun in March and May,
    // every month from March on is kept; the comparison relies on month names sorting in order of
    // time.
    const first = monthOf(Math.min(...open.map(({ run }) => run.startedAt), Date.now()));
    return (month) => month >= first;
  }
  const beforeEffect = monthly(effects, neededMonths);

  const readRoutines = async () => listOf<BotRoutine>(await readTelling('routines'));

  /** The chat's record. One that is damaged or missing is made anew from the lines, and stored with the chat's next change. */
  async function readChat(bot: string, id: string): Promise<BotChat | undefined> {
    // Within this method the name hides the store's `file` helper.
    const file = chatFile(bot, id, 'chat.json');
    const stored = await readRecord(file);
    if (isRecord(stored) && isSafe(stored.id)) return stored as unknown as BotChat;
    // Undefined ends here and leaves the file untouched. Null goes on to the rebuilding with
    // nothing to put aside, and any other content is kept aside first.
    if (stored === undefined) return undefined;
    if (stored !== null) await keepAside(file);
    const lines = await readRows<BotEvent>(chatFile(bot, id, 'events.jsonl')).catch(() => []);
    const chat = recordFromLines(bot, id, inOrder(lines));
    if (chat?.kind !== 'routine-run') return chat;
    // The lines alone don't tell which routine started the chat, so it is looked up by the chat's
    // id among the routines' runs. If none names it, the chat keeps what the lines gave.
    const routine = (await readRoutines()).find(({ runs }) => runs.some((run) => run.chatId === id));
    return { ...chat, ...(routine && { title: routine.name, routineId: routine.id }) };
  }

  async function listChats(bot: string): Promise<BotChat[]> {
    const names = (await namesIn(join(root, '.bots-local', botSafe(bot), 'chats'))).filter(isSafe);
    // No names may also mean that the library's folder is away, so an empty list is returned only
    // once `requireFolder` has passed.
    if (names.length === 0) requireFolder(root);
    const chats = await Promise.all(names.map((name) => readChat(bot, name)));
    return chats
      .filter((chat) => chat !== undefined)
      .sort((a, b) => String(b.updated).localeCompare(String(a.updated)));
  }

  const store: VaultStore = {
    config: {
      async list() {
        const names = (await namesIn(file('config'))).filter((name) => name.endsWith('.json') && isSafe(name));
        const found = await Promise.all(names.map((name) => readRecord(file('config', name))));
        return found.filter(isRecord) as unknown as BotConfig[];
      },
      get: async (bot) => (await readJson(file('config', `${botSafe(bot)}.json`))) as BotConfig | null,
      put: async (config) => writeJson(file('config', `${botSafe(config.botId)}.json`), config),
      remove: async (bot) => removeFile(file('config', `${botSafe(bot)}.json`)),
    },
    rules: async () => normalizeBook(await readJson(file('rules.json')), Date.now()),
    saveRules: (book) => writeJson(file('rules.json'), book),
    // Tells whether rules were ever stored, which `rules` can't show, as it normalizes whatever it
    // reads.
    rulesExists: async () => statSync(file('rules.json'), { throwIfNoEntry: false })?.isFile() === true,
    watchRules(changed) {
      let watcher: FSWatcher | undefined;
      let timer: NodeJS.Timeout | undefined;
      let stopped = false;
      void makeFolder(folder).then(
        () => {
          // The watch may be stopped while the folder is still being made; without this check a
          // watcher would open that nobody closes.
          if (stopped) return;
          watcher = watch(folder, (_, name) => {
            if (name !== null && name !== 'rules.json') return;
            // Later notices don't push the timer back: those at 0, 100 and 250 ms lead to one call
            // at 300, and one at 310 starts the next pause.
            timer ??= setTimeout(() => {
              timer = undefined;
              changed();
            }, WATCH_PAUSE);
          }).on('error', () => watcher?.close());
        },
        () => {},
      );
      return () => {
        stopped = true;
        clearTimeout(timer);
        watcher?.close();
      };
    },
    drafts: {
      get: async () => draftsOf(await readTelling('drafts')),
      put: (drafts) => writeJson(file('drafts.json'), drafts),
    },
    routines: readRoutines,
    saveRoutines: (routines) => writeJson(file('routines.json'), routines),
    grants: {
      // This `chats` folder lies in the computer's own folder for the library, apart from the
      // conversations.
      get: async (chat) => (await readJson(recordFile('chats', chat))) as never,
      put: async (grants) => writeJson(recordFile('chats', grants.chatId), grants),
      remove: async (chat) => removeFile(recordFile('chats', chat)),
    },
    edits: async () => editsOf(await readJson(file('edits.json'))),
    saveEdits: (ledger) => writeJson(file('edits.json'), ledger),
    inbox: {
      get: async () => listOf(await readJson(file('inbox.json'))),
      put: (items) => writeJson(file('inbox.json'), items),
    },
    released: {
      get: async () => recordOf(await readJson(file('released.json'))),
      put: (released) => writeJson(file('released.json'), released),
    },
    lineage: {
      get: async () => recordOf(await readJson(file('lineage.json'))),
      put: (lineage) => writeJson(file('lineage.json'), lineage),
    },
    libraryTaint: {
      async add(paths) {
        if (paths.length > 0)
          await updateJson(file('library-taint.json'), (old) => [...new Set([...listOf(old), ...paths])]);
      },
      list: async () => listOf(await readJson(file('library-taint.json'))),
    },
    runs,
    effects: {
      async append(record) {
        // If pruning rejects, the record isn't written and the caller learns of it.
        await beforeEffect(record.at);
        const place = monthFile(effects, monthOf(record.at));
        // An outcome outlives this process at once, and reaches the disk with the next intent if that comes in the same moment.
        const isOutcome = record.k === 'outcome';
        await appendRows(place, [record], { isPassing: isOutcome });
        if (isOutcome) await linesFlushed(place);
      },
      // With a `runId`, `since` only picks the months, so earlier records of the first month come
      // too. Without one, records are also filtered by their time.
      async list({ runId, since } = {}) {
        const months = await monthsIn(effects, since);
        if (runId)
          return (await Promise.all(months.map((month) => effectsOf(runId, monthFile(effects, month))))).flat();
        const records = await Promise.all(months.map((month) => readRows<EffectRecord>(monthFile(effects, month))));
        return records.flat().filter((one) => since === undefined || one.at >= since);
      },
    },
    async damaged() {
      // Copied before clearing, so a finding is told once, until another read meets the damage
      // again.
      const found = [...damaged];
      damaged.clear();
      return found;
    },
    audit: createAudit(file('audit'), monthly(file('audit'))),
    chats: {
      list: listChats,
      put: async (chat) => writeJson(chatFile(chat.botId, chat.id, 'chat.json'), chat),
      remove: async (bot, chat) => removeFile(chatFile(bot, chat)),
      // One line of another kind among nine `usage` lines is enough for the whole batch not to
      // wait.
      append: (bot, chat, lines) =>
        appendRows(chatFile(bot, chat, 'events.jsonl'), lines, {
          isPassing: lines.every(isPassing),
          canWait: lines.every(isPassing),
        }),
      async events(bot, chat, { after, before, limit } = {}) {
        const isBefore = ({ seq }: BotEvent) => before === undefined || seq < before;
        const file = chatFile(bot, chat, 'events.jsonl');
        if (after === undefined && limit === undefined)
          return inOrder((await readRows<BotEvent>(file)).filter(isBefore));
        // Nobody asks for lines that lie far back by these, and the file may be long.
        let count = 0;
        const lines = await readRowsBack<BotEvent>(file, (line) => {
          // With `after` 100, reading back goes on through 81 and stops at 80 or lower, so that a
          // late line standing further back is still found.
          if (after !== undefined) return line.seq <= after - MOST_LATE;
          if (isBefore(line)) count++;
          // With a limit of 50, reading stops at the 71st fitting line; the surplus lets late
          // lines be sorted in before the cut. `limit` is set here, as the case without both has
          // returned above.
          return count > limit! + MOST_LATE;
        });
        const found = inOrder(lines.filter((line) => isBefore(line) && line.seq > (after ?? 0)));
        if (lines.length === 0) requireFolder(root);
        return after === undefined ? found.slice(-limit!) : found.slice(0, limit);
      },
      snapshot: async (bot, chat) => readJson(chatFile(bot, chat, 'snapshot.json')),
      saveSnapshot: async (bot, chat, snapshot) => writeJson(chatFile(bot, chat, 'snapshot.json'), snapshot, false),
      async transcript(bot, chat) {
        const messages = await readJson(chatFile(bot, chat, 'transcript.json'));
        // While the library's disk is away, a conversation must not look like a new one, which would take its place.
        if (messages === null) requireFolder(root);
        return Array.isArray(messages) ? messages : null;
      },
      saveTranscript: async (bot, chat, messages) => writeJson(chatFile(bot, chat, 'transcript.json'), messages, false),
    },
    async removeBot(bot) {
      // Called for its check alone, before anything is removed, because the bare name goes into a
      // path below.
      botSafe(bot);
      // The grants are found through the chats, so this must come before their folder is deleted.
      for (const { id } of await listChats(bot)) await store.grants.remove(id);
      await removeFile(join(root, '.bots-local', bot));
      await store.config.remove(bot);
      const others = <Item extends { botId: string }>(items: Item[]) => items.filter(({ botId }) => botId !== bot);
      await updateJson(file('routines.json'), (old) => others(listOf<BotRoutine>(old)));
      for (const { run } of await runs.list({ botId: bot })) await runs.remove(run.id);
      await updateJson(file('edits.json'), (old) => {
        const { hashes, unconfirmed } = editsOf(old);
        // The slash keeps bots apart whose names begin alike: removing `ab` drops `ab/x` and
        // leaves `abc/x`.
        const kept = Object.entries(hashes).filter(([key]) => !key.startsWith(`${bot}/`));
        return { hashes: Object.fromEntries(kept), unconfirmed: others(unconfirmed) };
      });
      if ((await store.drafts.get()).length > 0) await updateJson(file('drafts.json'), (old) => others(draftsOf(old)));
    },
  };
  return store;
}
