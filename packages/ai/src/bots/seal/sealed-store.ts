import { type BotConfig, type BotRoutine, type ChatGrants, readConfig, type TaintEntry } from '@lumivane/core/bots';
import type { SealPort, VaultRef, VaultStore } from '../ports/index.ts';
import { mergeTaint } from '../taint/index.ts';
import { recordSeal } from './seal.ts';

type Sealed<Value> = Value & { seal?: string };

/** What a chat has read while the key was out of reach stands beside what is sealed: it only takes rights away. */
type StoredGrants = ChatGrants & { lateTaint?: TaintEntry[] };

export interface SealedStoreOptions {
  library: VaultRef;
  port: SealPort;
  /** Holds the working folders that bots are given unless their owner chooses another. */
  home: string;
  now(): number;
  log(tag: string, ...values: unknown[]): void;
}

function isOneIn(home: string, folder: string): boolean {
  const name = folder.slice(home.length + 1);
  return folder.startsWith(home) && /^[\\/]$/.test(folder.charAt(home.length)) && /^[^.\\/][^\\/]*$/.test(name);
}

/** A changed configuration keeps what it is about and loses what widens the bot's rights. */
const safeConfig = (config: BotConfig, home: string): BotConfig => ({
  ...config,
  workspace: isOneIn(home, config.workspace) ? config.workspace : `${home}/${config.botId}`,
  permissions: 'ask',
  tools: { ...config.tools, mcp: 'none' },
  extraRead: [],
});

/** On what was read while the key was out of reach: nothing that is made of it may take the place of what is stored. */
const UNSURE = Symbol('read without the key');

/** What a chat has read from outside still counts; what the owner allowed in it doesn't. */
const safeGrants = (grants: ChatGrants, isUnsure?: true): ChatGrants => ({
  ...grants,
  ...(isUnsure && { [UNSURE]: true }),
  grants: [],
  okHosts: [],
});

const safeRoutine = (routine: BotRoutine, now: number, isUnsure?: true): BotRoutine => ({
  ...routine,
  ...(isUnsure && { [UNSURE]: true }),
  paused: { why: 'edited', at: now },
  allow: { hosts: [], sets: [] },
});

/**
 * Seals the records beside the rule book that let bots act without asking: configurations, chats' permissions and
 * routines. One that somebody else has written reads without its rights.
 */
export function sealedRecords(
  store: VaultStore,
  { library, port, home, now, log }: SealedStoreOptions,
): Pick<VaultStore, 'config' | 'grants' | 'routines' | 'saveRoutines'> {
  const sealOf = async (kind: string, id: string, value: object) =>
    recordSeal(value, await port.key(), `${library.key}/${kind}/${id}`);

  async function write<Value extends object>(kind: string, id: string, value: Value): Promise<Value> {
    const { seal: _, ...plain } = value as Sealed<Value>;
    return { ...plain, seal: await sealOf(kind, id, plain) } as Value;
  }

  async function read<Value extends object>(
    kind: string,
    id: string,
    value: Value,
    safe: (value: Value, isUnsure?: true) => Value,
  ) {
    const { seal, ...plain } = value as Sealed<Value>;
    try {
      if (seal !== undefined && seal === (await sealOf(kind, id, plain))) return plain as unknown as Value;
      log('bot-record-seal', kind, id);
    } catch (error) {
      log('bot-record-seal', kind, id, String(error).slice(0, 200));
      return safe(plain as unknown as Value, true);
    }
    return safe(plain as unknown as Value);
  }

  const configOf = async (config: BotConfig) =>
    readConfig(await read('config', config.botId, config, (found) => safeConfig(found, home)));

  return {
    config: {
      list: async () => Promise.all((await store.config.list()).map(configOf)),
      async get(bot) {
        const config = await store.config.get(bot);
        return config && configOf({ ...config, botId: bot });
      },
      put: async (config) => store.config.put(await write('config', config.botId, config)),
      remove: (bot) => store.config.remove(bot),
    },
    grants: {
      async get(chat) {
        const stored: StoredGrants | null = await store.grants.get(chat);
        if (!stored) return null;
        const { lateTaint, ...sealed } = stored;
        const grants = await read('grants', chat, { ...sealed, chatId: chat }, safeGrants);
        return lateTaint ? { ...grants, taint: mergeTaint(lateTaint, grants.taint) } : grants;
      },
      async put(grants) {
        const { chatId, taint } = grants;
        const hasKey = await port.key().then(
          () => true,
          () => false,
        );
        if (hasKey && !(UNSURE in grants)) return store.grants.put(await write('grants', chatId, grants));
        if (grants.grants.length + grants.okHosts.length > 0) throw new Error('the key was out of reach');
        const stored: StoredGrants | null = await store.grants.get(chatId);
        const late: StoredGrants = { ...(stored ?? grants), lateTaint: mergeTaint(stored?.lateTaint, taint) };
        await store.grants.put(late);
      },
      remove: (chat) => store.grants.remove(chat),
    },
    async routines() {
      const at = now();
      const list = await store.routines();
      return Promise.all(
        list.map((one) => read('routine', one.id, one, (routine, isUnsure) => safeRoutine(routine, at, isUnsure))),
      );
    },
    async saveRoutines(routines) {
      if (routines.some((one) => UNSURE in one)) throw new Error('the key was out of reach');
      await store.saveRoutines(await Promise.all(routines.map((one) => write('routine', one.id, one))));
    },
  };
}
