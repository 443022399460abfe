// The two files of a turn. They hold its tokens, so only the user may read them and they go when it ends.
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { KvDeps, TurnRequest } from '../adapter/index.ts';
import type { HookServer } from './hook.ts';
import { claudeMcpConfig, claudeSettings, type HookAccess } from './launch.ts';
import { ensureStub, stubConfig } from './stub.ts';

/** A packaged application has none. */
export const devSwitch = (deps: KvDeps, name: string): string | undefined =>
  deps.isPackaged ? undefined : deps.env[`KQ_CORVASH_${name}`];

export async function hookUrl(deps: KvDeps, hooks: HookServer): Promise<string> {
  const down = devSwitch(deps, 'TEST_HOOK_DOWN');
  return hooks.url(down && (down === '1' || existsSync(down)) ? 1 : await hooks.start());
}

export function turnFiles(deps: KvDeps) {
  const folder = join(deps.tmp, 'run');
  // What a crash leaves is swept up by these names.
  const named = (prefix: string) => join(folder, `${prefix}-${randomBytes(8).toString('hex')}.json`);
  const [settings, mcp] = [named('claude'), named('claude-mcp')];
  // Not flushed: a crash ends their tokens too, and every turn waits for this.
  const write = (file: string, content: object) =>
    writeFile(file, JSON.stringify(content), { mode: 0o600, flag: 'wx' });

  return {
    settings,
    mcp,
    async write(request: TurnRequest, hook: HookAccess, defaultModel: string): Promise<void> {
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await write(settings, claudeSettings(hook, request.cfg, defaultModel));
      await write(mcp, claudeMcpConfig(stubConfig(await ensureStub(folder)), request.mcp));
    },
    remove: () => Promise.allSettled([settings, mcp].map((file) => rm(file, { force: true }))),
  };
}
