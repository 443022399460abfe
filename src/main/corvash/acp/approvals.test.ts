/*
 * Feeds sample tool calls to acpToPerms and compares the checks that come out, passes some of
 * those checks on to permDecide, and finally tests which option pickOption returns. An empty list
 * of checks is a meaningful result: isAllowed answers no when a call yields none.
 */
import { NO_RULES, permDecide } from '@lumivane/ai/guard';
import type { JsonRecord } from '@lumivane/core/formats';
import { expect, it } from 'vitest';
import { acpToPerms, pickOption } from './approvals.ts';

/**
 * Without `oldText` the check becomes `write_file`, with it `edit_file`. The new text has two
 * lines so that the card test sees a mark on each.
 */
const diff = (path?: string, oldText?: string) => ({ type: 'diff', path, oldText, newText: 'new\nlines' });
const at = (...paths: string[]) => ({ locations: paths.map((path) => ({ path })) });
const run = (rawInput: object) => ({ kind: 'execute', rawInput });

// A deletion ignores its diffs: `diff('a')` would otherwise be checked as `write_file a`. The root
// is `/p`, so a `Cwd` of `/p` adds nothing while `/h/.ssh` puts a `cd` in front.
it.for<[string, JsonRecord, string[]]>([
  ['each file of an edit', { kind: 'edit', content: [diff('a'), diff('b', 'o')] }, ['write_file a', 'edit_file b']],
  ['both ends of a move', { kind: 'move', content: [diff('a', 'o')], ...at('a', 'b') }, ['edit_file a', 'edit_file b']],
  ['a deletion by its paths', { kind: 'delete', content: [diff('a')], ...at('b') }, ['edit_file b', 'edit_file a']],
  ['each file that is read', { kind: 'read', ...at('a', 'b') }, ['read_file a', 'read_file b']],
  ['the folder of a search', { kind: 'search', title: 'subagent', ...at('/h/.ssh') }, ['grep subagent /h/.ssh']],
  ['a command in the project', run({ CommandLine: 'cat a', Cwd: '/p' }), ['bash cat a']],
  ['a command elsewhere', run({ command: 'cat config', cwd: '/h/.ssh' }), ["bash cd '/h/.ssh' && cat config"]],
  ['no title as one of our tools', { kind: 'other', title: 'read_file', rawInput: { path: 'a' } }, ['acp:read_file a']],
  ['nothing of diffs without a path', { kind: 'edit', content: [diff()], ...at('a') }, []],
  ['nothing of an edit without a file', { kind: 'edit' }, []],
  ['nothing of a command that is only a title', { ...run({ command: ' ' }), title: 'ls' }, []],
  ['nothing of a change of mode', { kind: 'switch_mode' }, []],
])('checks %s', ([, given, checks]) => {
  // Flattens a check to its tool and input values, so the order of the input's keys matters here.
  const told = acpToPerms(given, '/p').map(({ call }) => [call.tool, ...Object.values(call.input)].join(' '));
  expect(told).toEqual(checks);
});

it('shows on the cards what will be written', () => {
  const cards = acpToPerms({ kind: 'edit', content: [diff('a'), diff('b', 'o'.repeat(2000))] }, '/p');
  expect(cards.map(({ card }) => [card.title, card.detail])).toEqual([
    ['写入文件', 'a\n\nnew\nlines'],
    ['修改文件', `b\n\n- ${'o'.repeat(2000)}\n+ new\n+ lines`],
  ]);
});

// Words given as a list are quoted before they are joined: `#` becomes `'#'`, which keeps
// `-delete` visible to the guard instead of turning it into a comment.
it.for([
  [['git', 'status'], 'allow'],
  [['find', '.', '#', '-delete'], 'ask'],
  [['/bin/bash', '-lc', 'ls; git push --force'], 'deny'],
  ['/bin/bash -lc "git push"', 'deny'],
] as const)('has %j judged by what it runs', ([command, action]) => {
  const [{ call }] = acpToPerms(run({ command }), '/p') as [ReturnType<typeof acpToPerms>[0]];
  const rules = { ...NO_RULES, deny: ['bash(git push *)'] };
  expect(permDecide({ mode: 'edits', windows: false, root: '/p', home: '/h', rules, call }).action).toBe(action);
});

it('never picks an option that the agent would remember', () => {
  // The lasting kinds come first in the list, so picking by position would fail.
  const options = ['allow_always', 'reject_always', 'reject_once', 'allow_once'].map((kind) => ({
    kind,
    optionId: kind,
  }));
  // Three lists, each asked for yes and for no, make six picks. Just the full list has one-time
  // options; the other two, one of them no list at all, give undefined four times.
  const picks = [options, options.slice(0, 2), 'x'].flatMap((list) => [
    pickOption(list, true),
    pickOption(list, false),
  ]);
  expect(picks).toEqual(['allow_once', 'reject_once', ...Array(4).fill(undefined)]);
});
