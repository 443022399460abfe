import type { ShellId } from '@lumivane/core/channels';
import { LEGACY_ACP_ID } from '../catalog/index.ts';
import { readRecord, writeRecord } from '../records/index.ts';
import { type AcpCfg, cfgOf, isEmptyCfg } from './config.ts';

export type AcpMemory = ReturnType<typeof createAcpMemory>;

/** What each agent last said of its models, across restarts. Never a session or a login. */
export function createAcpMemory(file: string) {
  let loaded: { configs: Map<ShellId, AcpCfg>; commands: unknown } | undefined;

  function load() {
    const stored = readRecord(file) ?? {};
    // The first agent's entry stands at the top of the file.
    const entries = Object.entries({ ...Object(stored.shells), [LEGACY_ACP_ID]: stored });
    const configs = entries.map(([id, entry]) => [id, cfgOf(entry)] as const).filter(([, cfg]) => !isEmptyCfg(cfg));
    return { configs: new Map(configs), commands: stored.commands ?? {} };
  }

  return {
    knownAcpCfg(id: ShellId): AcpCfg | undefined {
      loaded ??= load();
      return loaded.configs.get(id);
    },
    /** An empty answer never replaces a list. */
    rememberAcpCfg(cfg: AcpCfg, id: ShellId): void {
      if (isEmptyCfg(cfg)) return;
      loaded ??= load();
      loaded.configs.set(id, { configOptions: cfg.configOptions, models: cfg.models });
      const { [LEGACY_ACP_ID]: first, ...shells } = Object.fromEntries(loaded.configs);
      const { configOptions = [], models = null } = first ?? {};
      try {
        writeRecord(file, { v: 1, shells, configOptions, models, commands: loaded.commands });
      } catch {
        // It is still known until the application quits.
      }
    },
  };
}
