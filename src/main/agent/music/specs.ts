import { setMusicToolSpecs } from '@lumivane/ai/guard';
import { type MusicDecl, musicDeclsFromSpecs, ORCH_TOOL_NAMES } from '@lumivane/ai/music';
import { getLang } from '@lumivane/core/i18n';
import type { ToolSpecs } from '@lumivane/core/music';
import type { EngineClient } from '@lumivane/tessik-client/client';

/** Runs something with the main process's own client of the engine. */
export type ClientRunner = <T>(run: (client: EngineClient) => Promise<T> | T) => Promise<T>;

let specCache: { key: string; specs: ToolSpecs; orch: boolean } | undefined;

export const cachedMusicToolSpecs = (): ToolSpecs | null => specCache?.specs ?? null;

function supports(client: EngineClient, method: string): boolean {
  try {
    return client.supports(method);
  } catch {
    return false;
  }
}

/** What the engine says of its tools, asked once for each of its processes; null when it says nothing. */
export const musicToolSpecs = (run: ClientRunner) =>
  run(async (client) => {
    const orch = supports(client, 'agent.specs');
    if (!orch && !client.hasFeature('toolSpecs')) return null;
    const lang = getLang() === 'zh' ? 'zh' : 'en';
    const { pid = 0, version = '' } = client.engine ?? {};
    const key = [pid, version, lang, orch ? 'agent' : 'engine'].join(':');
    if (specCache?.key !== key) {
      const specs = (await (orch ? client.agentSpecs(lang) : client.toolSpecs(lang))) as ToolSpecs;
      specCache = { key, specs, orch };
      setMusicToolSpecs(specs);
    }
    const { specs } = specCache;
    return { specs, orch: specCache.orch, confine: client.hasFeature('tool.confinePaths') };
  });

/** The tools that the engine both describes and has. Without its own list all are kept. */
export function availableMusicTools(
  specs: ToolSpecs,
  engineTools: readonly string[] | null,
  log: (line: string) => void,
): MusicDecl[] {
  const declared = musicDeclsFromSpecs(specs.tools);
  if (!engineTools) return declared;
  const [kept, dropped] = [true, false].map((wanted) =>
    declared.filter(({ name }) => (engineTools.includes(name) || ORCH_TOOL_NAMES.has(name)) === wanted),
  );
  if (dropped!.length > 0)
    log(`in toolSpecs but not in the engine's tool list: ${dropped!.map(({ name }) => name).join(', ')}`);
  return kept!;
}
