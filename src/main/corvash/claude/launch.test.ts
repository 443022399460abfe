/*
 * Checks how a turn's options become command line arguments and settings, and that unfit values
 * are dropped instead of passed on.
 */
import { expect, it } from 'vitest';
import { type ClaudeTurn, claudeLaunchArgs, claudeSettings } from './launch.ts';

/**
 * Cuts away the arguments common to these cases, so that each row lists only what its options and
 * version add.
 */
const argsOf = (cfg: ClaudeTurn['cfg'], version?: string) =>
  claudeLaunchArgs(
    { cfg, trust: 'trusted', info: { id: 'claude', name: '', state: 'ok', version } },
    'bypass',
    'S',
    'M',
  )
    .join(' ')
    .replace(
      /.*--include-partial-messages ?| ?--permission-mode manual --permission-prompt-tool \S+ --mcp-config M --settings S$/g,
      '',
    );

// An unknown version counts as able to echo input, but not to take the thinking switch. A fallback
// equal to the model is left out.
it.each([
  [{}, '1.0.50', ''],
  [{ model: 'default', fallback: 'default' }, undefined, '--replay-user-messages'],
  [{}, '2.1.329', '--replay-user-messages --thinking-display summarized'],
  [{ summary: 'none' }, '2.1.330', '--replay-user-messages'],
  [
    { model: 'vendor/model:1', effort: 'low', fallback: 'opus[1m]' },
    '1.0',
    '--model vendor/model:1 --effort low --fallback-model opus[1m]',
  ],
  [{ model: 'opus', fallback: 'opus', effort: 'a b' }, '1.0', '--model opus'],
  [{ model: '--bare' }, '1.0', ''],
] as const)('passes on of %j only what version %s can take', (cfg, version, args) =>
  expect(argsOf(cfg, version)).toBe(args),
);

it('turns fast mode on only where it leaves the model as it is', () => {
  const hook = { url: '', token: '', env: {} };
  const cfg = { model: 'default', speed: 'fast', style: 'Custom' };
  expect(claudeSettings(hook, { ...cfg, ultra: true }, 'opus[1m]')).toMatchObject({ fastMode: true, ultracode: true });
  // Neither `fast` on sonnet nor the unlisted style leaves a trace.
  expect(claudeSettings(hook, cfg, 'sonnet')).toEqual(claudeSettings(hook, {}, ''));
});
