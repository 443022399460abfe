/*
 * Holds the hub's host to the config of a conversation: what level it reports, which calls it lets
 * through and which library tools it lends. The tests share one conversation id, so each writes
 * its own config before it asks the host anything.
 */
import type { SessionConfig } from '@lumivane/core/channels';
import { setFolder } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { qualifiedTool } from '../../corvash/mcp-name/index.ts';
import { changePermRule, configs } from '../../guard/index.ts';
import { hubHost } from './index.ts';

const sid = '.vibe::delegated';
const root = folderWith();
setFolder('userData', folderWith());

it('holds a read-only delegation at the level plan, whatever its shell asks', async () => {
  configs.set(sid, { root, perm: 'bypass', botReadOnly: true });
  hubHost.setPerm(sid, 'auto');
  // Both the answer and the stored config must say plan, so neither the initial bypass nor the
  // later auto survives `botReadOnly`.
  expect([hubHost.getPerm(sid), configs.get(sid)?.perm]).toEqual(['plan', 'plan']);
  const call = { tool: 'bash', input: { command: 'ls' } };
  await expect(hubHost.check(sid, call, { tool: 'bash', title: '', detail: '' })).rejects.toThrow('Read-only');
});

it('knows a library tool to the rules by a name that outlasts this run, and no other server’s by that name', async () => {
  configs.set(sid, { root, perm: 'manual' });
  await changePermRule({ op: 'add', list: 'allow', rule: 'app_create_set' });
  // The signal bounds a check that would wait for an answer: after 200 ms it rejects instead of
  // hanging the test.
  const check = (tool: string) =>
    hubHost.check(sid, { tool, input: {} }, { tool, title: '', detail: '' }, AbortSignal.timeout(200));
  await check(qualifiedTool('app_create_set'));
  // The tool's own name is the same, but the allow rule must not carry over to another prefix.
  await expect(check('mcp__lumivane_kvr00000000__app_create_set')).rejects.toThrow();
});

// Undefined means no delegation, an empty list a delegation without library tools. `botEditOnly`
// outweighs a write scope, and a scope that leaves out `app` still reads.
it.for<[Partial<SessionConfig>, string[] | undefined]>([
  [{}, undefined],
  [{ botEditOnly: true, botTools: { app: 'write' } }, []],
  [{ botTools: { app: 'none' } }, []],
  [{ botTools: {} }, ['app_read_cards']],
  [{ botTools: { app: 'write' } }, ['app_read_cards', 'app_add_cards']],
])('lends %j the library tools of its scope', ([config, expected]) => {
  configs.set(sid, { root, ...config });
  // The last two samples stand in no expected list, so lending either would fail the row.
  const samples = ['app_read_cards', 'app_add_cards', 'app_screenshot', 'app_undo'];
  expect(hubHost.delegatedAppTools!(sid)?.filter((name) => samples.includes(name))).toEqual(expected);
});
