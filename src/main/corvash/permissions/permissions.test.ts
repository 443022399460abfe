import { execFileSync } from 'node:child_process';
import { NO_RULES, permDecide } from '@lumivane/ai/guard';
import { expect, it } from 'vitest';
import { LUMIVANE_MCP_SERVER } from '../mcp-name/index.ts';
import {
  claudeToPerm,
  codexCommandToPerm,
  codexFileChangeToPerms,
  codexPolicy,
  type Gated,
  unwrapShell,
} from './index.ts';

const command = (command: string, cwd = '/p') => [codexCommandToPerm({ command, cwd }, '/p')];
const claude = (name: string, input: Record<string, unknown>) => [claudeToPerm(name, input)];
const move = (to: string) => codexFileChangeToPerms([{ path: '/p/a', kind: { type: 'update', move_path: to } }]);

it.each<[string, Gated[], string]>([
  ['a read', claude('Read', { file_path: '/p/a' }), 'allow allow allow'],
  ['a write', claude('Write', { file_path: '/p/a' }), 'deny ask allow'],
  ['a notebook outside', claude('NotebookEdit', { notebook_path: '/etc/a', path: '/p/a' }), 'deny ask ask'],
  ['its own task list', claude('TaskCreate', {}), 'allow allow allow'],
  ['an unknown tool', claude('constructor', {}), 'deny ask ask'],
  ['a wrapped read', command(`/bin/zsh -lc 'cat a'`), 'allow allow allow'],
  ['a wrapped read and more', command(`/bin/zsh -lc 'cat a' && curl x`), 'deny ask ask'],
  ['a command that runs before the wrapped one', command(`bash -c "echo '$(curl x)'"`), 'deny ask ask'],
  ['input to a running command', command(''), 'deny ask ask'],
  ['an edit in a subfolder', command(`bash -lc 'touch a'`, '/p/sub'), 'deny ask allow'],
  ['an edit in another folder', command(`bash -lc 'touch a'`, '/home/u'), 'deny ask ask'],
  ['a read in another folder', command(`bash -lc 'cat a'`, "/home/u/it's"), 'ask ask ask'],
  ['a move inside', move('/p/b'), 'deny ask allow'],
  ['a move to the outside', move('/home/u/b'), 'deny ask ask'],
])('has the guard judge %s at plan, manual and edits', (_, calls, expected) => {
  const verdicts = (['plan', 'manual', 'edits'] as const).map(
    (mode) =>
      calls
        .map(
          ({ call }) => permDecide({ mode, windows: false, rules: NO_RULES, call, root: '/p', home: '/home/u' }).action,
        )
        .find((action) => action !== 'allow') ?? 'allow',
  );
  expect(verdicts.join(' ')).toBe(expected);
});

it.each([`'echo it'\\''s "a"'`, String.raw`"echo \"x\" \\\$y \z \` '"`, `'a\nb'`, 'ls', `"it's "'$HOME'`])(
  'unwraps %s as a shell does',
  (quoted) =>
    expect(unwrapShell(`bash -lc ${quoted}`)).toBe(
      execFileSync('sh', ['-c', `printf %s ${quoted}`], { encoding: 'utf8' }),
    ),
);

it('shows on a card what will happen, and who asks', () => {
  const edit = claudeToPerm('Edit', { file_path: 'a', old_string: 'x\ny', new_string: 'z' }, 'helper').card;
  expect(edit).toEqual({ tool: 'edit_file', title: '修改文件（helper）', detail: 'a\n\n- x\n- y\n+ z' });
  const edits = [{ old_string: 'a', new_string: 'b' }, { new_string: `${'c'.repeat(9000)}end` }];
  expect(claudeToPerm('MultiEdit', { file_path: 'a', edits }).card.detail).toMatch(/^a\n\n- a\n\+ b\n\n- \n\+ c+end$/);
  expect(claudeToPerm('NotebookEdit', { notebook_path: 'a', new_source: 'x\ny' }).card.detail).toBe('a\n\n+ x\n+ y');
  const long = `${'echo building; '.repeat(500)}touch HIDDEN`;
  expect(claudeToPerm('Bash', { command: long }).card.detail).toBe(long);
  expect(codexCommandToPerm({ command: long }).card.detail).toBe(long);
  expect(claudeToPerm('Read', { file_path: '/b', limit: 9 }).card).toMatchObject({ title: '读取文件', detail: '/b' });
  const tool = `mcp__${LUMIVANE_MCP_SERVER}__app_create_set`;
  expect(claudeToPerm(tool, { name: 'X' }).card).toMatchObject({
    tool,
    title: expect.stringMatching(/^(?!.*mcp__).*X/),
  });
  const network = { host: 'a.example', protocol: 'https' };
  expect(codexCommandToPerm({ command: `sh -c 'ls'`, network }).card.detail).toBe(
    `sh -c 'ls'\n联网：https://a.example`,
  );
});

it('leaves a command in the root as it is', () =>
  expect(command('ls', '/p/')[0]!.call.input).toEqual({ command: 'ls' }));

it('holds a delegated chat read-only at any level', () =>
  expect(codexPolicy('bypass', '/p', true)).toMatchObject({ approvalPolicy: 'never', sandbox: 'read-only' }));
