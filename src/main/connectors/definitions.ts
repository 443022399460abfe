/*
 * Merges MCP server entries from the app's config, other programs and a project's files, and
 * stores the user's own entries and decisions. Two forms of key run through it: a plain name,
 * looked up in servers, and name@root, looked up in projectServers. defOf chooses by that form and
 * gives out a project's server only if trustOf finds an allow for the entry's current hash. Such a
 * server, unless its source is local, therefore has to pass through setTrust first. Writers load
 * the config, change a copy and save it whole.
 */
import { createHash } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { ServerRecord, ServerSource } from '@lumivane/core/channels';
import { isRecord, parseJson, recordOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Config } from '../config/index.ts';
import { checkPrograms, commandsIn } from '../project-programs/index.ts';
import { codexServers, describeWhole, type Environment, expand, fromJson, isTooDeep } from './entries.ts';

export interface ServerDef extends ServerRecord {
  source: ServerSource;
  /** The bare name of a project's server, whose key holds the project too. */
  label?: string;
}

export interface ProjectServer extends ServerDef {
  label: string;
  /** The entry with its placeholders unfilled: what the user is asked about, and what the answer holds for. */
  asWritten: string;
  /**
   * SHA-256 of the entry's JSON text before placeholders are filled, so a new value of a variable
   * does not undo a decision.
   */
  hash: string;
  commands: string[];
}

/**
 * A missing value means undecided, which callers treat differently from deny.
 */
type Trust = 'allow' | 'deny';

interface DefinitionPorts {
  env: Environment;
  home: string;
  load(): Config;
  save(config: Config): void;
}

/**
 * Leaves out @ and slashes, so a name that passes can't be taken for a project key.
 */
const NAME = /^[\w.-]+$/;
/**
 * The root starts after the first @ that is followed by a slash, a backslash or a drive such as
 * C:\. From a@b@/work it takes /work, because the @ before b does not qualify.
 */
const PROJECT_KEY = /^.+?@((?:[/\\]|[a-z]:[/\\]).*)$/is;

export const readsExternalMcp = (env: Environment): boolean => !env.KQ_USER_DATA || env.KQ_MCP_EXTERNAL === '1';

/** What is kept for a project's server. */
const of = (byRoot: unknown, root: string, label: string) => recordOf(recordOf(byRoot)[root])[label];
/**
 * Copies both levels instead of changing them, so the loaded config stays untouched and other
 * roots and labels keep their values.
 */
const put = (byRoot: unknown, root: string, label: string, value: unknown) => ({
  ...recordOf(byRoot),
  [root]: { ...recordOf(recordOf(byRoot)[root]), [label]: value },
});

const projectKey = (name: string, root: string) => `${name}@${root}`;

/** A project may hold a pipe under the file's name, which would never end. */
function readText(path: string): string {
  try {
    // The byte order mark is cut because JSON does not allow one at the start.
    return statSync(path).isFile() ? readFileSync(path, 'utf8').replace(/^\uFEFF/, '') : '';
  } catch {
    // A missing or unreadable file counts as empty, so one absent program does not stop the others
    // from being listed.
    return '';
  }
}

const readJson = (path: string) => recordOf(parseJson(readText(path)));
const entriesOf = (file: unknown) => Object.entries(recordOf(recordOf(file).mcpServers));

/** Which servers there are. Every call reads the files afresh. */
export function createDefinitions({ env, home, load, save }: DefinitionPorts) {
  const external = readsExternalMcp(env);
  const claudeCodeFile = join(home, '.claude.json');
  const own = () => new Map(entriesOf(load()).filter(([, record]) => isRecord(record)) as [string, ServerRecord][]);
  // Replaces the whole mcpServers map, so it needs the full set from own, not just the changed
  // records.
  const saveOwn = (records: Map<string, ServerRecord>) => save({ ...load(), mcpServers: Object.fromEntries(records) });

  function claudeDesktopFile(): string {
    const folders: Partial<Record<NodeJS.Platform, string>> = {
      darwin: join(home, 'Library/Application Support'),
      win32: env.APPDATA || join(home, 'AppData/Roaming'),
    };
    return join(folders[process.platform] ?? join(home, '.config'), 'Claude/claude_desktop_config.json');
  }

  // Later sources win a shared name: Claude desktop, then Codex, then Claude Code, and the app's
  // own records last.
  function servers(): Map<string, ServerDef> {
    const merged = new Map<string, ServerDef>();
    function add(source: ServerSource, records: Iterable<readonly [string, ServerRecord | undefined]>): void {
      // An entry that gave no record is skipped, so it can't hide a usable one of the same name
      // from an earlier source.
      for (const [name, record] of records) if (record) merged.set(name, { ...record, source });
    }
    const inJson = (path: string) => entriesOf(readJson(path)).map(([name, entry]) => [name, fromJson(entry)] as const);
    if (external) {
      add('claude', inJson(claudeDesktopFile()));
      add('codex', codexServers(readText(join(env.CODEX_HOME || join(home, '.codex'), 'config.toml')), env));
      add('claude', inJson(claudeCodeFile));
    }
    add('app', own());
    return merged;
  }

  function disabled(): unknown[] {
    const { mcpDisabled } = load();
    return Array.isArray(mcpDisabled) ? mcpDisabled : [];
  }

  function enabledServers(): Map<string, ServerDef> {
    const off = disabled();
    // Filtering after the merge means that switching off a name hides it entirely and does not
    // uncover the same name from another program.
    return new Map([...servers()].filter(([name]) => !off.includes(name)));
  }

  function projectServers(root: string): Map<string, ProjectServer> {
    const found = new Map<string, ProjectServer>();
    function add(source: ServerSource, file: unknown): void {
      for (const [label, entry] of entriesOf(file)) {
        // Depth is checked first, so the steps below never walk an entry that is too deep. The
        // record is built from the filled copy, while hash, commands and asWritten use the raw
        // entry.
        const record = !isTooDeep(entry) && fromJson(expand(entry, env));
        if (!record) continue;
        const text = JSON.stringify(entry);
        const hash = createHash('sha256').update(text).digest('hex');
        const commands = commandsIn('.mcp.json', text);
        const asWritten = describeWhole(entry);
        // A relative cwd counts from the project: sub becomes root/sub, none gives the root, and
        // an absolute path stays.
        const cwd = resolve(root, record.cwd ?? '');
        found.set(projectKey(label, root), { ...record, cwd, source, label, asWritten, hash, commands });
      }
    }
    // The root must be spelled exactly as the file's projects key. The project's own file comes
    // second, so its entry replaces a local one with the same label and then needs a decision.
    if (external) add('local', recordOf(readJson(claudeCodeFile).projects)[root]);
    add('project', readJson(join(root, '.mcp.json')));
    return found;
  }

  /** Nothing while the user has not decided on the entry as it is now. */
  function trustOf(root: string, { source, label, hash }: ProjectServer): Trust | undefined {
    // Local entries come from the file in the home directory, not from the project's folder, so no
    // decision is looked up.
    if (source === 'local') return 'allow';
    const config = load();
    const [decision, decidedOn] = [config.mcpProjectTrust, config.mcpProjectHashes].map((all) => of(all, root, label));
    return decidedOn === hash && (decision === 'allow' || decision === 'deny') ? decision : undefined;
  }

  const programsOf = (root: string, label: string) => of(load().mcpProjectPrograms, root, label);

  return {
    servers,
    disabled,
    enabledServers,
    projectServers,
    trustOf,

    async setTrust(root: string, server: ProjectServer, decision: Trust): Promise<void> {
      // The hash belongs to the server object passed in. If the file changed after it was shown,
      // the decision does not cover the new entry.
      const { label, hash, commands } = server;
      const { record } = await checkPrograms(root, commands, programsOf(root, label));
      // Loaded only after the await, so a save made while the programs were checked is not
      // overwritten with older data.
      const config = load();
      const mcpProjectTrust = put(config.mcpProjectTrust, root, label, decision);
      const mcpProjectHashes = put(config.mcpProjectHashes, root, label, hash);
      const mcpProjectPrograms = put(config.mcpProjectPrograms, root, label, record);
      save({ ...config, mcpProjectTrust, mcpProjectHashes, mcpProjectPrograms });
    },

    /** The files that a project's server runs and that the user has not allowed as they are now. */
    async changedPrograms(key: string): Promise<string[]> {
      const root = PROJECT_KEY.exec(key)?.[1];
      const server = root !== undefined && projectServers(root).get(key);
      if (!server || server.source === 'local') return [];
      const before = programsOf(root, server.label);
      const { changed, record } = await checkPrograms(root, server.commands, before);
      // With nothing changed, a differing record is stored quietly. While something has changed
      // nothing is saved, so the next call compares against the same earlier record.
      if (changed.length === 0 && !isDeepStrictEqual(before, record)) {
        const config = load();
        save({ ...config, mcpProjectPrograms: put(config.mcpProjectPrograms, root, server.label, record) });
      }
      return changed;
    },

    /** A project's server has none unless it is allowed: its file may have changed since its tools were listed. */
    defOf(key: string): ServerDef | undefined {
      const root = PROJECT_KEY.exec(key)?.[1];
      // Switched-off servers are found here too, since this looks in servers and not in
      // enabledServers.
      if (root === undefined) return servers().get(key);
      const server = projectServers(root).get(key);
      return server && trustOf(root, server) === 'allow' ? server : undefined;
    },

    hasMcpServers: (root?: string): boolean =>
      enabledServers().size > 0 ||
      (!!root && [...projectServers(root).values()].some((server) => trustOf(root, server) !== 'deny')),

    /** The key of the server that serves a connector of the catalog. */
    connectorServer(id: string, addressPart?: string): string | null {
      // Three searches run in order over the enabled servers: the stored connector id, then an
      // address containing addressPart, then the name. A server tagged notion thus wins over one
      // merely named notion, wherever each stands in the list.
      const on = [...enabledServers()];
      const found =
        on.find(([, { connector }]) => connector === id) ??
        on.find(([, { url }]) => addressPart && url?.includes(addressPart)) ??
        on.find(([name]) => name === id);
      return found?.[0] ?? null;
    },

    get: (name: string): ServerRecord | null => own().get(name) ?? null,

    /** Gives the name as it was stored. A server that is off stays off under its new name. */
    save(givenName: string, record: ServerRecord, oldName?: string): string {
      const name = givenName.trim();
      if (!NAME.test(name)) throw new Error(tx('名字只能用英文字母、数字、- _ .'));
      const records = own();
      // Read before the old name is deleted, since a rename takes connector and auth from the old
      // record.
      const { connector, auth, url } = records.get(oldName ?? name) ?? {};
      if (oldName && oldName !== name) records.delete(oldName);
      // The connector link holds only for the same address; with another url the record is stored
      // just as given.
      records.set(name, connector && url === record.url ? { ...record, connector, auth } : record);
      const mcpDisabled = disabled().map((each) => (each === oldName ? name : each));
      // One save writes both the records and the list of switched-off names, so a rename can't be
      // stored without its off state.
      save({ ...load(), mcpServers: Object.fromEntries(records), mcpDisabled });
      return name;
    },

    remove(name: string): void {
      const records = own();
      if (records.delete(name)) saveOwn(records);
    },

    toggle(name: string, on: boolean): void {
      // The name is filtered out before it is added, so switching off twice leaves one entry.
      save({ ...load(), mcpDisabled: [...disabled().filter((each) => each !== name), ...(on ? [] : [name])] });
    },

    /** Takes a whole configuration file, a map of servers, or one server, which gets the name. */
    importJson(text: string, name = ''): string[] {
      let parsed: unknown;
      try {
        parsed = JSON.parse(text);
      } catch {
        throw new Error(tx('不是合法的 JSON'));
      }
      const given = recordOf(recordOf(parsed).mcpServers ?? parsed);
      // Only a string marks a single server. In {"url":{"command":"x"}} the value is an object, so
      // url is read as a server's name.
      const isOne = typeof (given.command ?? given.url) === 'string';
      const records = own();
      const added = Object.entries(isOne ? { [name.trim() || 'server']: given } : given).flatMap(([key, entry]) => {
        // Entries with an unfit name or content are skipped while the rest go in, and a name
        // already present is replaced.
        const record = NAME.test(key) && fromJson(entry);
        if (record) records.set(key, record);
        return record ? [key] : [];
      });
      // Thrown before saveOwn, so a failed import leaves the config as it was.
      if (added.length === 0) throw new Error(tx('没认出服务器：要有 command（本地命令）或 url（网址）'));
      saveOwn(records);
      return added;
    },
  };
}

export type Definitions = ReturnType<typeof createDefinitions>;
