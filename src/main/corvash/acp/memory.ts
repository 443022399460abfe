import { isDeepStrictEqual } from 'node:util';
import type { CmdEntry, ShellId } from '@lumivane/core/channels';
import { readRecord, writeRecord } from '../../records/index.ts';
import { LEGACY_ACP_ID } from '../catalog/index.ts';
import { type Notification, recordOf, recordsOf, textOf } from '../streams/index.ts';
import { updateOf } from './client.ts';
import { type AcpCfg, cfgOf, isEmptyCfg } from './config.ts';

const MAX_COMMANDS = 400;

/** Menu entries, from an agent's list or from our file. A name with a blank would be taken for two words. */
export function acpCommandsFrom(list: unknown): CmdEntry[] {
  const byName = new Map<string, CmdEntry>();
  for (const entry of recordsOf(list)) {
    const name = textOf(entry.name).trim().replace(/^\/+/, '');
    if (!/^\S{1,80}$/.test(name) || byName.has(name)) continue;
    const desc = textOf(entry.description ?? entry.desc).slice(0, 300);
    const hint = textOf(recordOf(entry.input).hint ?? entry.hint).slice(0, 80);
    byName.set(name, { name, desc, kind: 'cmd', ...(hint && { hint }) });
    if (byName.size === MAX_COMMANDS) break;
  }
  return [...byName.values()].sort((a, b) => a.name.localeCompare(b.name));
}

const worthKeeping = ({ configOptions, models }: AcpCfg): AcpCfg => ({ configOptions, models });

function load(file: string) {
  const stored = readRecord(file) ?? {};
  // The first agent's entry stands at the top of the file.
  const configs = Object.entries({ ...recordOf(stored.shells), [LEGACY_ACP_ID]: stored })
    .map(([id, entry]) => [id, worthKeeping(cfgOf(entry))] as const)
    .filter(([, cfg]) => !isEmptyCfg(cfg));
  const commands = Object.entries(recordOf(stored.commands)).map(([id, list]) => [id, acpCommandsFrom(list)] as const);
  return { configs: new Map(configs), commands: new Map(commands) };
}

export type AcpMemory = ReturnType<typeof createAcpMemory>;

/** What each agent last said of its models and commands, across restarts. Never a session or a login. */
export function createAcpMemory(file: string) {
  let loaded: ReturnType<typeof load> | undefined;

  function known() {
    loaded ??= load(file);
    return loaded;
  }

  function keep<Value>(table: Map<ShellId, Value>, id: ShellId, value: Value): void {
    // Nearly every turn reports the same again.
    if (isDeepStrictEqual(table.get(id), value)) return;
    table.set(id, value);
    const { [LEGACY_ACP_ID]: first, ...shells } = Object.fromEntries(known().configs);
    const { configOptions = [], models = null } = first ?? {};
    try {
      writeRecord(file, { v: 1, shells, configOptions, models, commands: Object.fromEntries(known().commands) });
    } catch {
      // It is still known until the application quits.
    }
  }

  return {
    knownAcpCfg: (id: ShellId): AcpCfg | undefined => known().configs.get(id),
    /** An empty answer never replaces a list. */
    rememberAcpCfg(cfg: AcpCfg, id: ShellId): void {
      if (!isEmptyCfg(cfg)) keep(known().configs, id, worthKeeping(cfg));
    },
    /** Nothing until the agent has reported a list, be it an empty one. */
    knownAcpCommands: (id: ShellId): CmdEntry[] | undefined => known().commands.get(id),
    /** Give it every notification, whatever its session. Whether this one was the list of commands. */
    captureCommands(id: ShellId, note: Notification): boolean {
      const { sessionUpdate, availableCommands } = updateOf(note) ?? {};
      if (sessionUpdate !== 'available_commands_update' || !Array.isArray(availableCommands)) return false;
      keep(known().commands, id, acpCommandsFrom(availableCommands));
      return true;
    },
  };
}
