/*
 * Runs judgePhoneCall on a table of calls: each row gives the device's right, the channel, the
 * arguments as they arrive and the outcome. An array outcome is the exact argument list the
 * handler would get, while a string need only occur in the verdict's JSON, so one column covers
 * refusals and ignored calls alike. Rows that get past the right 'never' need the built
 * contract.json, since fitArguments throws without it.
 */
import { expect, it } from 'vitest';
import { judgePhoneCall } from './index.ts';

const wrong = '版本对不上';
const never = '不能远程调用';

// `toString` is refused because only the rights table's own keys count; a plain lookup would find
// the function that every object inherits.
it.each([
  ['operate', 'fs:writeText', ['Set/a.md', 'text', null], ['Set/a.md', 'text', null]],
  ['view', 'fs:writeText', ['Set/a.md', 'text'], '能操作'],
  ['operate', 'fs:writeText', [['Set', 'a'], 'text'], wrong],
  ['operate', 'fs:writeText', ['Set/a.md', { length: 1 }], wrong],
  ['operate', 'fs:writeText', ['Set/a.md'], wrong],
  ['operate', 'fs:writeBinary', ['a.png', new Uint8Array(2)], ['a.png', new Uint8Array(2), undefined]],
  ['operate', 'fs:writeBinary', ['a.png', [1, 2]], wrong],

  ['operate', 'agent:configure', ['a::b', { root: '/p', perm: 'root' }], wrong],
  ['operate', 'agent:configure', ['a::b', { root: '/p', botTools: { app: 'all' } }], wrong],
  ['operate', 'agent:configure', ['a::b', { perm: 'plan' }], wrong],
  // What is missing becomes null on the way, at any depth; a null that the type allows keeps its meaning.
  ['operate', 'browser:settings', [null], [undefined]],
  [
    'operate',
    'agent:configure',
    ['a::b', { root: '/p', perm: null, botTools: { web: true, mcp: null } }],
    ['a::b', { root: '/p', botTools: { web: true } }],
  ],
  ['operate', 'ai:setSettings', [{ chat: null, ultraConcurrency: 2 }], [{ chat: null, ultraConcurrency: 2 }]],

  ['view', 'agent:permRules', [], [undefined]],
  ['operate', 'agent:permRules', [{ deny: [], ask: [], allow: ['*'] }], '能审批'],
  ['approve', 'agent:approve-result', [1, 'allow'], [1, 'allow', undefined]],
  ['approve', 'agent:approve-result', [1, 'ALLOW'], wrong],
  [undefined, 'agent:approve-result', [1, 'deny'], [1, 'deny', undefined]],
  ['approve', 'terminal:open', ['/p', null, 80, 24], never],
  ['approve', 'toString', [], never],
  ['approve', 'win:theme', ['dark'], 'ignored'],
] as const)('with the right to %s a phone calls %s with %j: %j', async (perm, channel, args, outcome) => {
  const verdict = await judgePhoneCall({ perm, channel, args });
  // Strict equality also tells a missing key from one that holds undefined, so `mcp: null` must be
  // dropped entirely.
  if (typeof outcome !== 'string') expect(verdict).toStrictEqual({ args: outcome });
  else expect(JSON.stringify(verdict)).toContain(outcome);
});
