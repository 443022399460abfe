/*
 * Checks which sources are put down for a run before its first call, and which one for a single
 * call. The first two tests build a whole start and look at the merged list; the last goes through
 * a table of calls with the source expected of each, or null. The time is handed in and not read
 * from a clock, so whole entries can be compared.
 */
import { expect, it } from 'vitest';
import type { PermAction } from '../../guard/index.ts';
import { callTaint, memoryTaint, mergeTaint, readOutside, runTaint } from './index.ts';

const now = 5;
const bot = { id: 'b_one' };

it('starts an owner’s run clean, and any other with what began it', () => {
  expect(runTaint({ origin: 'owner', bot }, now)).toEqual([]);
  const routine = runTaint({ origin: 'routine', bot, from: 'r1' }, now);
  expect(routine).toEqual([{ kind: 'routine', ref: 'r1', at: now }]);
  // The routine is listed as what began the run, but readOutside passes over that kind, so the run
  // does not yet count as having read outside content.
  expect(readOutside(routine)).toBe(false);
});

it('takes over what the chat, the earlier run, memories and outside edits bring', () => {
  const web = { kind: 'web', ref: 'a.example', at: 1 };
  const edit = (botId: string) => ({ botId, file: 'memory.md', at: 1 });
  const taint = runTaint(
    {
      origin: 'owner',
      bot,
      chat: { chatId: 'c', grants: [], okHosts: [], taint: [web], at: 1 },
      given: memoryTaint([{ id: 'm1', tier: 'core', text: 'x', at: '', by: 'bot', tainted: true }], now),
      routineResults: ['r1'],
      unconfirmed: [edit('_shared'), edit('b_other')],
    },
    now,
  );
  // The order is that in which runTaint merges: chat, memories, routine results, edits. The edit
  // to b_other is missing, because only edits to the bot's own memory and the shared one are taken
  // over. A memory entry carries no ref.
  expect(taint.map(({ kind, ref }) => [kind, ref])).toEqual([
    ['web', 'a.example'],
    ['memory', undefined],
    ['routine-result', 'r1'],
    ['external-edit', '_shared/memory.md'],
  ]);
  // The same source read again at 9 adds no entry, and its first time, 1, stays.
  expect(mergeTaint(taint, [{ ...web, at: 9 }])).toEqual(taint);
});

type Call = Pick<PermAction, 'tool' | 'effect' | 'target'>;
// A row holds the call, the expected kind and ref, and the provenance of a library call. Without a
// provenance a library read counts as outside content, while a write does so only if it is
// "external". For the shell the ref is the first word of the command, so "echo $(cat letter.txt)"
// gives "shell echo". A web address is cut down to its host, without user and port.
it.each<[Call, string | null, ('clean' | 'external' | 'unknown')?]>([
  [{ tool: 'todo_write', effect: 'read_local' }, null],
  [{ tool: 'app_read_cards', effect: 'read_local', target: { set: 's1' } }, null, 'clean'],
  [{ tool: 'app_read_cards', effect: 'read_local', target: { set: 's1' } }, 'library s1'],
  [{ tool: 'app_add_cards', effect: 'write_app', target: { set: 's1' } }, null, 'unknown'],
  [{ tool: 'app_add_cards', effect: 'write_app', target: { set: 's1' } }, 'library s1', 'external'],
  [
    { tool: 'mcp__mail__send', effect: 'outbound_message', target: { mcp: { server: 'mail', tool: 'send' } } },
    'mcp mail',
  ],
  [{ tool: 'bash', effect: 'exec_sandboxed', target: { command: 'ls' } }, null],
  [{ tool: 'bash', effect: 'exec_unsandboxed', target: { command: 'mkdir -p a && ls -l a; git status' } }, null],
  [{ tool: 'bash', effect: 'exec_sandboxed', target: { command: 'cat letter.txt' } }, 'shell cat'],
  [{ tool: 'bash', effect: 'exec_sandboxed', target: { command: 'pdftotext invoice.pdf -' } }, 'shell pdftotext'],
  [{ tool: 'bash', effect: 'exec_sandboxed', target: { command: 'echo $(cat letter.txt)' } }, 'shell echo'],
  [{ tool: 'bash', effect: 'exec_sandboxed', target: { command: 'git status -v' } }, 'shell git'],
  [{ tool: 'bash', effect: 'security_setting', target: { command: 'sudo cat letter.txt' } }, 'shell sudo'],
  [{ tool: 'bash', effect: 'exec_unsandboxed', target: { command: 'curl x', hosts: ['x'] } }, 'shell curl'],
  [{ tool: 'bash', effect: 'exec_net', target: { command: 'git pull' } }, 'shell git'],
  [{ tool: 'browser_read', effect: 'browser_view', target: { url: 'https://a.example/x' } }, 'screen a.example'],
  [{ tool: 'read_file', effect: 'read_local', target: { path: '/a' } }, 'file /a'],
  [{ tool: 'web_fetch', effect: 'read_external', target: { url: 'https://u@b.example:8/x' } }, 'web b.example'],
])('knows what %j brings in', (call, expected, provenance) => {
  const action = { risk: 'low', reversible: true, key: 'k', family: 'f', ...call } as PermAction;
  const found = callTaint(action, now, { provenance });
  // A null passes through && unchanged, so the rows that expect nothing need no comparison of
  // their own.
  expect(found && `${found.kind} ${found.ref}`).toBe(expected);
});
