/*
 * Checks which variables a shell inherits, how its PATH is put together on each platform, and how
 * the Windows PATH is read from the registry. Platform, environment and program runner are passed
 * in, so the cases give the same result on any system and start no process.
 */
import { expect, it } from 'vitest';
import { HOST_SESSION_VARS, pathOf, readRegistryPath, shellEnv } from './index.ts';
import { REG_SYSTEM, REG_USER } from './windows-path.ts';

it('hands on the user’s variables, and none of the application or of a session around it', () => {
  const users = { ANTHROPIC_API_KEY: 'k', CLAUDE_CODE_USE_BEDROCK: '1', CODEX_HOME: '/c', Path: 'unrelated' };
  const ours = [...HOST_SESSION_VARS, 'NODE_OPTIONS', 'NODE_ENV', 'NODE_COMPILE_CACHE', 'KQ_USER_DATA', 'LUMIVANE_KEY'];
  const base = {
    ...users,
    ...Object.fromEntries(ours.map((name) => [name, '1'])),
    PATH: '/app/node_modules/.bin:/b::/usr/bin',
    NONE: undefined,
  };
  // Strict equality matters, since toEqual would overlook a NONE left as undefined. CLAUDECODE is
  // dropped from the base yet returns through the extras, which are applied last.
  expect(shellEnv(base, '/a:/usr/bin', { CLAUDECODE: '' }, 'linux')).toStrictEqual({
    ...users,
    PATH: '/a:/usr/bin:/b:/app/node_modules/.bin',
    CLAUDECODE: '',
  });
});

it('leaves Windows one Path, with the registry’s folders first and each folder once', () => {
  const base = { Path: 'C:\\Windows;C:\\Tools\\', PATH: 'c:\\windows;"C:\\Extra";', SystemRoot: 'C:\\Windows' };
  // "C:\Tools\" and "c:\windows" repeat earlier folders but for case and a closing backslash, so
  // the first spelling stays; "C:\Extra" loses its quotes.
  expect(shellEnv(base, 'C:\\npm;C:\\TOOLS', {}, 'win32')).toEqual({
    SystemRoot: 'C:\\Windows',
    Path: 'C:\\npm;C:\\TOOLS;C:\\Windows;C:\\Extra',
  });
  expect([pathOf({ pAtH: 'x' }, 'win32'), pathOf({ Path: 'x' }, 'darwin')]).toEqual(['x', undefined]);
});

/**
 * PATHEXT stands first to show that a longer name is not taken for Path. The reference in small
 * letters must still find SystemRoot, and the spaces at the end must go.
 */
const system =
  '\r\nHKEY\r\n    PATHEXT    REG_SZ    .EXE\r\n    Path    REG_EXPAND_SZ    %systemroot%\\a;%NO%\\Program Files  \r\n';

it.each([
  [system, '    path    REG_SZ    C:\\u\r\n', 'D:\\Win\\a;%NO%\\Program Files;C:\\u'],
  [system, '', 'D:\\Win\\a;%NO%\\Program Files'],
  [
    'ERROR: The system was unable to find the specified registry key or value.',
    '    Path    REG_SZ    \r\nnext',
    undefined,
  ],
])('reads the PATH from the registry (%#)', async (ofSystem, ofUser, expected) => {
  const outputs: Record<string, string> = { [REG_SYSTEM]: ofSystem, [REG_USER]: ofUser };
  // Only the full path under the given SystemRoot gets an answer, so a bare reg.exe would fail the
  // first two cases.
  const path = await readRegistryPath({ SystemRoot: 'D:\\Win' }, (file, [, key], _, done) =>
    done(null, file === 'D:\\Win\\System32\\reg.exe' ? outputs[key!]! : ''),
  );
  expect(path).toBe(expected);
});
