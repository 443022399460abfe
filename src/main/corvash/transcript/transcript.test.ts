import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { turnsOf } from './claude-chain.ts';
import { claudeSlug } from './paths.ts';
import { readJsonl } from './rows.ts';

it.each([
  ['/a/my dir.v2_x', '-a-my-dir-v2-x'],
  ['/中😀', '----'],
  ['\\\\?\\C:\\Users\\me', 'C--Users-me'],
  [`C:\\${'a\\'.repeat(150)}`, `C--${'a-'.repeat(98)}a-qib8y1`],
])('names the folder of a project as Claude Code does (%#)', (path, slug) => expect(claudeSlug(path)).toBe(slug));

it('follows the last branch of a long file, past odd lines and a circle', async () => {
  const row = (type: string, uuid: string, parentUuid: string, content: unknown = 'Words', flags = {}) =>
    JSON.stringify({ type, uuid, parentUuid, message: { content }, ...flags });
  const lines = [
    row('user', 'u1', 'a3', '长'.repeat(100_000)),
    'not JSON',
    row('assistant', 'a1', 'u1'),
    row('user', 'abandoned', 'a1'),
    row('attachment', 'x', 'a1'),
    row('user', 'meta', 'x', 'Words', { isMeta: true }),
    row('user', 'echo', 'meta', ' <command-name>/x</command-name>'),
    row('user', 'u2', 'echo', [{ type: 'text', text: '<system-reminders> are mine' }]),
    row('assistant', 'a2', 'u2'),
    row('user', 'result', 'a2', [{ type: 'tool_result' }]),
    row('assistant', 'a3', 'result'),
  ];
  const rows = await readJsonl(join(folderWith({ file: lines.join('\n') }), 'file'), true);
  expect(rows.map(({ raw }) => raw)).toEqual(lines);
  expect(turnsOf(rows)).toEqual([
    { user: 'u1', replies: ['a1'] },
    { user: 'u2', replies: ['a2', 'a3'] },
  ]);
});
