import { mkdirSync, readFileSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import type { ExtMode } from '@lumivane/core/channels';
import { plainName } from '@lumivane/core/text';
import { isRecord } from '../../agent-socket/index.ts';
import { readForChange } from '../records/index.ts';
import { versionOf } from '../regular-files/index.ts';
import { saveFileNow } from '../save/index.ts';

/** An outside client that the user has allowed. */
export interface Client {
  id: string;
  name: string;
  /** SHA-256 of its token; the token itself is never kept. */
  hash: string;
  created: number;
  lastSeen: number;
  /** The folders in which it may run agent turns. */
  cliProjects?: string[];
}

export interface Store {
  clients: Client[];
  mode: ExtMode;
}

const isClient = (entry: unknown): entry is Client =>
  isRecord(entry) && typeof entry.id === 'string' && typeof entry.hash === 'string';

const storeIn = ({ clients, mode }: Record<string, unknown>): Store => ({
  clients: Array.isArray(clients) ? clients.filter(isClient) : [],
  mode: mode === 'auto' ? mode : 'manual',
});

/** Never fails. A damaged file falls back to asking for every change, never to the looser mode. */
export function loadStore(file: string): Store {
  try {
    return storeIn(JSON.parse(readFileSync(file, 'utf8')));
  } catch (error) {
    return { clients: [], mode: (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'auto' : 'manual' };
  }
}

export function saveStore(file: string, { clients, mode }: Store): void {
  mkdirSync(dirname(file), { recursive: true });
  saveFileNow(file, JSON.stringify({ clients, mode }, null, 2), { mode: 0o600 });
}

export const projectsOf = ({ cliProjects }: Client): string[] => (Array.isArray(cliProjects) ? cliProjects : []);

/** What a program calls itself. */
export const cleanName = (name: unknown): string => plainName(name) || 'unknown';

/** Milliseconds after which another change surely gives a file another time. */
const SETTLED = 100;

/**
 * The file is the only source of authorisation: it is looked at anew for every question, but once for those of one moment,
 * and read when it has changed.
 */
export function clientStore(file: string, changed: () => void) {
  let present: Readonly<Store> | undefined;
  let known: { version: string; store: Readonly<Store> } | undefined;
  const forget = () => {
    present = undefined;
  };

  /** Nothing for a file that is missing, can't be looked at or has only just changed. */
  function settledVersion(): string | undefined {
    try {
      const info = statSync(file, { bigint: true });
      return Date.now() - Number(info.ctimeMs) > SETTLED ? `${versionOf(info)}-${info.ctimeNs}` : undefined;
    } catch {
      return undefined;
    }
  }

  function look(): Readonly<Store> {
    const version = settledVersion();
    if (version !== undefined && version === known?.version) return known.store;
    const store = loadStore(file);
    // One without clients may be a file that could not be read just now.
    known = version !== undefined && store.clients.length > 0 ? { version, store } : undefined;
    return store;
  }

  function read(): Readonly<Store> {
    if (!present) setImmediate(forget);
    present ??= look();
    return present;
  }

  return {
    read,
    find: (id: string) => read().clients.find((client) => client.id === id),
    change(edit: (store: Store) => void): void {
      const store =
        readForChange(file, (stored) => (isRecord(stored) ? storeIn(stored) : undefined)) ?? loadStore(file);
      edit(store);
      present = known = undefined;
      saveStore(file, store);
      changed();
    },
    changeClient(id: string, edit: (client: Client) => Partial<Client>): void {
      this.change(({ clients }) => {
        for (const client of clients) if (client.id === id) Object.assign(client, edit(client));
      });
    },
  };
}

export type ClientStore = ReturnType<typeof clientStore>;
