import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { claudeLogin } from './login.ts';
import { createClaudeModels } from './models.ts';

it('labels a model with its version, also the one that a run reported', () => {
  const { claudeLabel, noteClaudeModel, claudeDefault } = createClaudeModels();
  noteClaudeModel('claude-sonnet-5-6[1m]');
  const names = ['opus[1M]', 'sonnet', 'claude-opus-4-20250514', 'claude-haiku-4-5-20251001', 'constructor'];
  expect(names.map(claudeLabel)).toEqual(['Opus 5.5 1M', 'Sonnet 5.6', 'Opus 4', 'Haiku 4.5', 'Constructor']);
  expect(claudeDefault({})).toBe('claude-sonnet-5-6[1m]');
});

it('takes the default model, and so fast mode, from the shell’s own environment and folder', () => {
  const CLAUDE_CONFIG_DIR = folderWith({ 'settings.json': '{"model":" opus "}' });
  const first = (env: NodeJS.ProcessEnv) => createClaudeModels().claudeModels(env).models[0];
  expect(first({})).toMatchObject({ name: '默认', flags: { fast: false } });
  expect(first({ CLAUDE_CONFIG_DIR })).toMatchObject({ name: 'Opus 5.5', resolved: 'opus', flags: { fast: true } });
  expect(first({ CLAUDE_CONFIG_DIR, ANTHROPIC_MODEL: 'sonnet' })).toMatchObject({ flags: { fast: false } });
});

const signedIn = '{"loggedIn":true,"email":"me@a.test","subscriptionType":"me@a.test","planTier":"pro"}';

it.each([
  [
    signedIn,
    { ANTHROPIC_BASE_URL: 'https://api.anthropic.com', CLAUDE_CODE_USE_VERTEX: 'Off' },
    { state: 'in', plan: 'pro' },
  ],
  [
    signedIn,
    { ANTHROPIC_BASE_URL: 'https://u:p@notanthropic.com:8/v1?k=1' },
    { state: 'gateway', gateway: 'notanthropic.com' },
  ],
  [signedIn, { CLAUDE_CODE_USE_BEDROCK: 1 }, { state: 'gateway' }],
  ['Not logged in. Run claude auth login.', {}, { state: 'out' }],
  ['{"weird":"not logged in"}', {}, { state: 'unknown' }],
])('tells the login and nothing personal (%#)', async (output, env, expected) => {
  const folder = folderWith({
    'settings.json': JSON.stringify({ env }),
    claude: `#!/bin/sh\necho '${output}'; exit 1`,
  });
  const info = { id: 'claude', name: '', state: 'ok', path: join(folder, 'claude') } as const;
  chmodSync(info.path, 0o755);
  const login = await claudeLogin({ info, env: { CLAUDE_CONFIG_DIR: folder }, version: '1' });
  expect(login).toEqual({ id: 'claude', ...expected });
});
