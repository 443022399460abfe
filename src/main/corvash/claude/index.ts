import type { ShellAdapter } from '../adapter/index.ts';
import type { ShellMeta } from '../catalog/index.ts';
import { claudeLogin } from './login.ts';
import { createClaudeModels } from './models.ts';

export function createClaudeAdapter(meta: ShellMeta): ShellAdapter {
  const { claudeModels } = createClaudeModels();
  return { meta, models: async ({ env }) => claudeModels(env), login: claudeLogin };
}
