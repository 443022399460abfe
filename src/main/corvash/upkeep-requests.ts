/*
 * Registers the handlers for requests about shell updates and diagnostics. The modules that do the
 * work are imported only when a handler runs, so registering stays cheap. Later imports yield the
 * same module instance, and so the requests to start, query, hurry, cancel and clear a job all
 * meet the same updater.
 */
import { homedir, release } from 'node:os';
import { delimiter } from 'node:path';
import type { ShellId } from '@lumivane/core/channels';
import { handle } from '../channels/index.ts';
import { version } from '../release/index.ts';

const updates = () => import('./updates/index.ts');
const diag = () => import('./diag/index.ts');

async function diagnostics(): Promise<string> {
  const { detectMissing, runPath } = await import('./shells/index.ts');
  const { buildDiagnostics, lastLaunch, stderrTail } = await diag();
  const shells = await detectMissing();
  // Shells without a path get no key at all: of two shells, one of them missing its path, the
  // result names just the other.
  const byShell = <T>(read: (path: string) => T): Record<ShellId, T> =>
    Object.fromEntries(shells.flatMap(({ id, path }) => (path ? [[id, read(path)]] : [])));
  // The process's own search path goes in front of the one from `runPath`, so the report covers
  // both.
  return buildDiagnostics({
    ...{ appVersion: version, platform: process.platform, arch: process.arch, osRelease: release() },
    ...{ shells, launch: byShell(lastLaunch), stderr: byShell(stderrTail) },
    ...{ pathVar: [process.env.PATH, await runPath()].join(delimiter), pathSep: delimiter, home: homedir() },
  });
}

export function registerUpkeepRequests(): void {
  handle('corvash:updateInfo', async () => (await updates()).overview());
  handle('corvash:updateLatest', async (_, id) => (await updates()).latest(id));
  handle('corvash:updateRun', async (_, id, options) => (await updates()).run(id, options));
  handle('corvash:updateJob', async (_, id) => (await updates()).updater.get(id));
  handle('corvash:updateNow', async (_, id) => (await updates()).updater.now(id));
  handle('corvash:updateCancel', async (_, id) => (await updates()).updater.cancel(id));
  handle('corvash:updateClear', async (_, id) => (await updates()).updater.clear(id));
  handle('corvash:diagnostics', diagnostics);
  handle('corvash:diagGet', async () => (await diag()).diagConfig().get());
  handle('corvash:diagSet', async (_, enabled) => (await diag()).diagConfig().set(enabled));
}
