// One adapter for every agent that speaks the Agent Client Protocol.
import { tx } from '@lumivane/core/i18n';
import type { LoginCtx, ModelCtx, ShellAdapter } from '../adapter/index.ts';
import type { ShellMeta } from '../catalog/index.ts';
import { shellEnv } from '../environment/index.ts';
import { acpModelList } from './config.ts';
import type { AcpMemory } from './memory.ts';
import { acpHelp, probeAcpCfg } from './probes.ts';
import type { AcpSpec } from './specs.ts';

export { createAcpMemory } from './memory.ts';
export { AGY_SPEC, CURSOR_SPEC, DEEPSEEK_SPEC } from './specs.ts';

export function createAcpAdapter(meta: ShellMeta, spec: AcpSpec, memory: AcpMemory): ShellAdapter {
  const { authState, tiers } = spec.dialect;
  let learning: Promise<void> | undefined;

  async function learnModels(ctx: ModelCtx): Promise<void> {
    const info = await ctx.info();
    const cfg = info.state === 'ok' && (await probeAcpCfg(info, ctx, spec));
    if (cfg) memory.rememberAcpCfg(cfg, spec.id);
  }

  return {
    meta,
    probe: (path, env, timeout) => acpHelp(path, env, timeout, spec),
    async models(ctx) {
      if (!memory.knownAcpCfg(spec.id)) {
        learning ??= learnModels(ctx).catch(() => {});
        await learning;
        learning = undefined;
      }
      const { models } = acpModelList(memory.knownAcpCfg(spec.id)) ?? {
        models: [{ id: 'default', name: tx('外壳默认'), default: true }],
      };
      return { models, defaultTiers: tiers(models) };
    },
    ...(authState && {
      login: async ({ info: { id, path }, env, loginPath }: LoginCtx) => ({
        id,
        state: path ? await authState(path, shellEnv(env, loginPath, spec.env)) : 'unknown',
      }),
    }),
  };
}
