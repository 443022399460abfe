/*
 * Exercises the guard's wrappers against the shared `configs`, where each case first sets its own
 * configuration for the same chat id.
 */
import type { SessionConfig } from '@lumivane/core/channels';
import { setFolder } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { changePermRule, configs } from '../../guard/index.ts';
import { qualifiedTool } from '../mcp-name/index.ts';
import { check, delegatedAppTools, getPerm, setPerm } from './guard.ts';

const sid = '.vibe::delegated';
const root = folderWith();
setFolder('userData', folderWith());

it('holds a read-only delegation at the level plan, whatever its shell asks', async () => {
  configs.set(sid, { root, perm: 'bypass', botReadOnly: true });
  // `setPerm` stores `plan` in place of `auto`. `getPerm` answers `plan` for such a chat without
  // reading the stored level, so only the second value shows what was written.
  setPerm(sid, 'auto');
  expect([getPerm(sid), configs.get(sid)?.perm]).toEqual(['plan', 'plan']);
  const call = { tool: 'bash', input: { command: 'ls' } };
  await expect(check(sid, call, { tool: 'bash', title: '', detail: '' })).rejects.toThrow('Read-only');
});

it('knows a library tool to the rules by a name that outlasts this run, and no other server’s by that name', async () => {
  configs.set(sid, { root, perm: 'manual' });
  await changePermRule({ op: 'add', list: 'allow', rule: 'app_create_set' });
  // The signal aborts after 200 ms, so a check that no rule settles cannot hang the test.
  const checked = (tool: string) =>
    check(sid, { tool, input: {} }, { tool, title: '', detail: '' }, AbortSignal.timeout(200));
  await checked(qualifiedTool('app_create_set'));
  await expect(checked('mcp__lumivane_kvr00000000__app_create_set')).rejects.toThrow();
});

// Undefined means no restriction, an empty list means no tools. `botEditOnly` wins even over `app:
// 'write'`, and an empty `botTools` still lends the reading tools.
it.for<[Partial<SessionConfig>, string[] | undefined]>([
  [{}, undefined],
  [{ botEditOnly: true, botTools: { app: 'write' } }, []],
  [{ botTools: { app: 'none' } }, []],
  [{ botTools: {} }, ['app_read_cards']],
  [{ botTools: { app: 'write' } }, ['app_read_cards', 'app_add_cards']],
])('lends %j the library tools of its scope', ([config, expected]) => {
  configs.set(sid, { root, ...config });
  // The last two samples appear in no expected list: even the `write` scope does not lend them.
  const samples = ['app_read_cards', 'app_add_cards', 'app_screenshot', 'app_undo'];
  expect(delegatedAppTools(sid)?.filter((name) => samples.includes(name))).toEqual(expected);
});
