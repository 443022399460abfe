import { readFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { ChatHead } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';

/** Where a chat works, and on which shell; `zazeduz` stands for our own engines. */
export interface LedgerEntry {
  project: string;
  shell: string;
}

interface Library {
  chats: Map<string, LedgerEntry>;
  /** The folders of its other chats too. */
  projects: Set<string>;
  scanned?: Promise<void>;
}

interface LedgerPorts {
  save(text: string): void;
  /** The stored ledger can't be read and is about to be replaced. */
  setAside(): void;
  heads(files: string[]): Promise<(ChatHead | 'damaged' | null)[]>;
}

const CHAT_ID = /^[\w-]{1,128}$/;
const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

function parseLedger(text: string): Map<string, Library> {
  const { v, seeded, vaults, projects = {} } = JSON.parse(text);
  if (v !== 1 || !Array.isArray(seeded) || !isRecord(vaults) || !isRecord(projects)) throw new Error('No ledger');
  const roots = new Set([...seeded, ...Object.keys(vaults), ...Object.keys(projects)]);
  const libraries = [...roots].map((root): [string, Library] => [
    root,
    {
      chats: new Map(Object.entries(vaults[root] ?? {}) as [string, LedgerEntry][]),
      projects: new Set((projects[root] as string[] | undefined) ?? []),
      ...(seeded.includes(root) && { scanned: Promise.resolve() }),
    },
  ]);
  return new Map(libraries);
}

/**
 * Remembers which chats this computer runs on outside shells, where and on which. Phones can write chat files, so a file
 * proves nothing: each library's are read once, before any phone can have written there.
 */
export function createKvrLedger(file: string, { save, setAside, heads }: LedgerPorts) {
  let libraries: Map<string, Library> | undefined;
  /** The file was there but told nothing, so any chat file may have come from a phone. */
  let isSealed = false;

  function load(): Map<string, Library> {
    if (libraries) return libraries;
    try {
      libraries = parseLedger(readFileSync(file, 'utf8'));
    } catch (error) {
      libraries = new Map();
      isSealed = (error as NodeJS.ErrnoException).code !== 'ENOENT';
      if (isSealed) attempt(setAside);
    }
    return libraries;
  }

  function libraryAt(root: string): Library {
    const known = load().get(root);
    if (known) return known;
    const made: Library = { chats: new Map(), projects: new Set() };
    load().set(root, made);
    return made;
  }

  function store(): void {
    const all = [...load()];
    const text = JSON.stringify({
      v: 1,
      seeded: all.flatMap(([root, { scanned }]) => (scanned ? root : [])),
      vaults: Object.fromEntries(all.map(([root, { chats }]) => [root, Object.fromEntries(chats)])),
      projects: Object.fromEntries(all.map(([root, { projects }]) => [root, [...projects]])),
    });
    // Where nothing can be written, it serves until the application ends.
    attempt(() => save(text));
  }

  async function scan(root: string, { chats, projects }: Library): Promise<void> {
    const folder = join(root, '.vibe', '.ai', 'chats');
    const entries = isSealed ? [] : await readdir(folder, { withFileTypes: true }).catch(() => []);
    const names = entries.flatMap((entry) => (entry.isFile() && entry.name.endsWith('.json') ? entry.name : []));
    const found = await heads(names.map((name) => join(folder, name)));
    for (const [at, head] of found.entries()) {
      const id = names[at]!.slice(0, -'.json'.length);
      if (!head || head === 'damaged' || head.id !== id || !isText(head.project)) continue;
      projects.add(head.project);
      const { engine, shell, project } = head;
      if (CHAT_ID.test(id) && engine === 'harness' && isText(shell) && !chats.has(id))
        chats.set(id, { project, shell });
    }
    store();
  }

  function warm(root: string): Promise<void> {
    const library = libraryAt(root);
    library.scanned ??= scan(root, library);
    return library.scanned;
  }

  return {
    /** Reads the library's chat files, if that was never done. No phone may write there before it has ended. */
    warm,
    async get(root: string, id: string): Promise<LedgerEntry | undefined> {
      await warm(root);
      return libraryAt(root).chats.get(id);
    },
    /** Notes a chat that this computer has run, or made for a phone. */
    note(root: string, id: string, project: string, shell: string): void {
      if (!CHAT_ID.test(id) || !project || !shell) return;
      const { chats } = libraryAt(root);
      const known = chats.get(id);
      if (known?.project === project && known.shell === shell) return;
      chats.set(id, { project, shell });
      store();
    },
    /** Notes a folder that a person has opened at this computer, or in which one has sent a message here. */
    noteProject(root: string, project: string): void {
      const { projects } = libraryAt(root);
      if (!project || projects.has(project)) return;
      projects.add(project);
      store();
    },
    /** The folders in which the library's chats work. */
    async projects(root: string): Promise<Set<string>> {
      await warm(root);
      const { chats, projects } = libraryAt(root);
      return new Set([...projects, ...[...chats.values()].map(({ project }) => project)]);
    },
  };
}

function attempt(action: () => void): void {
  try {
    action();
  } catch (error) {
    console.warn('[hub-ledger]', error);
  }
}
