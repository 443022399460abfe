/*
 * Checks how parseAgentFile turns an agent file's front matter and body into a definition, and
 * which of a conversation's tools subagentTools leaves to a subagent. The tools are stubs whose
 * execute returns 'ran', so that answer proves a call got through the read-only wrapper, and a
 * rejection proves it was held back.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { expect, it } from 'vitest';
import { parseAgentFile, subagentTools } from './index.ts';

it.each([
  ['no front matter', null],
  ['---\nname: x\n---', null],
  [
    '---\ndescription: >\n  Finds\n  bugs\n---\n\n Be brief. ',
    { name: 'my-file', description: 'Finds bugs', prompt: 'Be brief.' },
  ],
  [
    '---\nname: a  b\ndescription: d\ntools: Read,Bash constructor，WebFetch\n---',
    { name: 'a-b', tools: ['read_file', 'bash', 'constructor', 'web_fetch'] },
  ],
  ['---\ndescription: d\nmodel: HAIKU\n---', { model: 'fast' }],
  ['---\ndescription: d\nmodel: Acme/Big/V2\n---', { model: 'Acme/Big/V2' }],
  ['---\ndescription: d\nmodel: other\neffort: high\n---', { model: 'inherit', effort: 'high' }],
])('reads the agent file %j', (text, expected) => {
  // A null row must come back as exactly null; the other rows name only the fields they care
  // about, and further fields may be present.
  expect(parseAgentFile(text, 'my file', 'user')).toEqual(expected && expect.objectContaining(expected));
});

const NAMES = 'read_file write_file bash task task_send workflow exit_plan_mode browser_open phone_act app_add_cards';
const all = NAMES.split(' ').map((name) => ({ name, execute: async () => 'ran' }) as unknown as AgentTool);

it.each([
  [{}, 'read_file write_file bash app_add_cards'],
  [{ readOnly: true }, 'read_file bash'],
  [{ allow: ['read_file', 'task', 'exit_plan_mode', 'unknown'] }, 'read_file'],
])('cuts the tools for %j', (cut, names) => {
  expect(subagentTools(all, cut, false).map(({ name }) => name)).toEqual(names.split(' '));
});

it('lets a read-only subagent run only commands that read', async () => {
  const [bash, onWindows] = [false, true].flatMap((windows) =>
    subagentTools(all, { readOnly: true, allow: ['bash'] }, windows),
  );
  for (const command of ['git log -3 | head', 'ls src/*.ts', 'cd src && grep -rn x .'])
    expect(await bash.execute('1', { command })).toBe('ran');
  for (const command of ['ls > x', 'rm x', 'ls $(touch x)', 'npm test'])
    await expect(bash.execute('1', { command })).rejects.toThrow('只读');
  // Where a backslash does not escape, the quote after `a\` ends the string and `rm x` is a
  // command of its own; with POSIX quoting the same text is one echo.
  await expect(onWindows.execute('1', { command: 'echo "a\\"; rm x #"' })).rejects.toThrow('只读');
});
