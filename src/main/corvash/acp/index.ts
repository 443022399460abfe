// One adapter for every agent that speaks the Agent Client Protocol.
import type { ShellInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { LoginCtx, ModelCtx, ShellAdapter } from '../adapter/index.ts';
import type { ShellMeta } from '../catalog/index.ts';
import { shellEnv } from '../environment/index.ts';
import { acpAttachNegotiated } from '../mcp/index.ts';
import { createResidents } from '../resident/index.ts';
import { acpModelList } from './config.ts';
import type { AcpAgent, Conn } from './connection.ts';
import { acpStopBg } from './follow-on.ts';
import type { AcpMemory } from './memory.ts';
import { acpHelp, probeAcpCfg } from './probes.ts';
import type { AcpSpec } from './specs.ts';
import { runAcpTurn } from './turn.ts';

export { createAcpMemory } from './memory.ts';
export { AGY_SPEC, CURSOR_SPEC, DEEPSEEK_SPEC } from './specs.ts';

/**
 * Builds the adapter around one `agent` record and one `memory`. A turn gets the record itself, so
 * connections and whatever is noted in its set and map stay available to the next turn. Menus are
 * answered from the memory, and a probe fills it first when nothing is known.
 */
export function createAcpAdapter(meta: ShellMeta, spec: AcpSpec, memory: AcpMemory): ShellAdapter {
  const { authState, tiers } = spec.dialect;
  const conns = createResidents<Conn>();
  const agent: AcpAgent = { spec, memory, conns, mcpFailed: new Set(), defaults: new Map() };
  let probing: Promise<void> | undefined;

  /** Callers share one probe. What it hears is in the memory afterwards. */
  async function learn(info: ShellInfo, ctx: LoginCtx | ModelCtx): Promise<void> {
    // A failed probe is swallowed, so the callers read the memory again afterwards and fall back
    // when it still holds nothing.
    probing ??= probeAcpCfg(info, ctx, spec, memory).catch(() => {});
    await probing;
    probing = undefined;
  }

  return {
    meta,
    runTurn: (...turn) => runAcpTurn(agent, ...turn),
    isResident: true,
    startsEarly: true,
    stop: conns.stop,
    stopAll: conns.stopAll,
    stopBg: (sid) => acpStopBg(conns.get(sid)),
    mcpAttach: acpAttachNegotiated,
    probe: (path, env, timeout) => acpHelp(path, env, timeout, spec),
    async models(ctx) {
      // A known configuration skips both the question about the shell and the probe. A failing
      // `info()` counts as no answer and leads to the fallback entry below.
      const info = memory.knownAcpCfg(spec.id) ? undefined : await ctx.info().catch(() => undefined);
      if (info?.state === 'ok') await learn(info, ctx);
      const { models } = acpModelList(memory.knownAcpCfg(spec.id)) ?? {
        models: [{ id: 'default', name: tx('外壳默认'), default: true }],
      };
      return { models, defaultTiers: tiers(models) };
    },
    ...(meta.caps.commands && {
      async commands(ctx: LoginCtx) {
        // An empty list counts as known, so an agent that has reported no commands is not probed
        // again whenever the menu opens.
        if (!memory.knownAcpCommands(spec.id)) await learn(ctx.info, ctx);
        return memory.knownAcpCommands(spec.id) ?? [];
      },
    }),
    ...(authState && {
      // Without a path there is no program to ask, so the state is 'unknown' and `authState` isn't
      // called.
      login: async ({ info: { id, path }, env, loginPath }: LoginCtx) => ({
        id,
        state: path ? await authState(path, shellEnv(env, loginPath, spec.env)) : 'unknown',
      }),
    }),
  };
}
