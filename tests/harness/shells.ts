import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { TestContext } from 'vitest';
import type { Environment } from './environment.ts';
import { inProject } from './project.ts';

const installed = (...path: string[]) => inProject('.peers', 'shells', 'node_modules', ...path);
const windows = process.platform === 'win32';

/** The copies that `npm run peers` brings. Codex is npm's launcher, which needs `node`, as on a user's computer. */
export const realShells = {
  claude: installed(
    '@anthropic-ai',
    `claude-code-${process.platform}-${process.arch}`,
    windows ? 'claude.exe' : 'claude',
  ),
  codex: installed('.bin', windows ? 'codex.cmd' : 'codex'),
};

/**
 * The variables with which an application under test finds the real Claude Code and Codex, and with which those reach
 * only this machine. Without them the test is skipped, and the run says so.
 */
export function needShells(test: Pick<TestContext, 'skip'>): Environment {
  if (!Object.values(realShells).every(existsSync))
    test.skip('Claude Code and Codex are missing; "npm run peers" fetches them');
  const nowhere = 'http://127.0.0.1:9';
  return {
    KQ_CORVASH_CLAUDE: realShells.claude,
    KQ_CORVASH_CODEX: realShells.codex,
    HTTPS_PROXY: nowhere,
    HTTP_PROXY: nowhere,
    NO_PROXY: '127.0.0.1,localhost,.localhost',
    // Codex has git ask a real server for its plugins, which must fail at once. Those of this machine speak plain HTTP.
    GIT_ALLOW_PROTOCOL: 'file:http',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
  };
}

/** Codex runs commands in a sandbox, which on Linux needs what many containers forbid. */
export function needCodexSandbox(test: Pick<TestContext, 'skip'>): void {
  if (process.platform === 'linux' && spawnSync('unshare', ['--user', 'true']).status !== 0)
    test.skip("Codex's sandbox needs user namespaces, which this system refuses");
}
