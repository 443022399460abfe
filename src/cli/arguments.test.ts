/*
 * Tests the way from a typed line to the tool call that is sent, or to the error that refuses it.
 * The first two tables take whole lines through parsing, the choice of a tool and the resolving of
 * paths; the rest covers the options of a task and the choice of the application to start.
 */
import { resolve } from 'node:path';
import { expect, it } from 'vitest';
import { agentOptions, parseArgs } from './arguments.ts';
import { absolutize, toCall } from './calls.ts';
import { appToLaunch } from './launch.ts';

/**
 * Words are split at single spaces, so no case can hold a quoted word with a space in it. The trip
 * through JSON drops undefined arguments, so the expected objects list only what was given.
 */
async function sent(line: string) {
  const [name, ...words] = line.split(' ');
  const { positionals, options } = parseArgs(words);
  const [tool, args] = await toCall(name!, positionals, options);
  return [tool, JSON.parse(JSON.stringify(absolutize(tool, args)))];
}

// A value option takes the next word whatever it looks like, hence the note `---` and the title
// `--x`. A repeated option keeps its last value, and `007` is read as 7.
it.each([
  ['new-set --open a b', 'app_create_set', { name: 'a b', open: true }],
  ['search --set=集合 -x -- --limit 3', 'app_search_notes', { query: '-x --limit 3', set: '集合' }],
  ['find --limit 2 --limit 007', 'app_find_cards', { limit: 7 }],
  [
    'add-card --note --- --title --x --tags a,,\tb --parent n1',
    'app_add_cards',
    { parent_node: 'n1', cards: [{ title: '--x', note: '---', tags: ['a', 'b'] }] },
  ],
  ['import S a.md ~/b.md', 'app_import_source', { set: 'S', paths: [resolve('a.md'), '~/b.md'] }],
  ['call app_import_source {"path":"a.md"}', 'app_import_source', { path: resolve('a.md') }],
  ['call app_state', 'app_state', {}],
])('sends "%s"', async (line, ...call) => expect(await sent(line)).toEqual(call));

// `--limit=` counts as given, with the empty text as its value, and so fails as a number and not
// as a missing value. `constructor` stands for the names that every object inherits.
it.each([
  ['find --set', '--set needs a value'],
  ['find --sets x', /^Unknown option: --sets\n\n.*Usage:/s],
  ['new-set a --open=1', '--open takes no value'],
  ...['abc', '0', '-1', '1.5', '1e3', ''].map((limit) => [`find --limit=${limit}`, 'must be a positive integer']),
  ['search', 'Missing query'],
  ['import S', 'Missing file'],
  ['add-card --color red', 'Give at least one of'],
  ['undo 5', 'Unexpected argument: 5'],
  ['add-card Tea --note x', 'Unexpected argument: Tea'],
  ['call app_undo {} 5', 'Unexpected argument: 5'],
  ['call x [1]', 'Arguments must be a JSON object'],
  ['call x {', 'Arguments are not valid JSON'],
  ['constructor', 'Unknown command: constructor'],
] as [string, string | RegExp][])('refuses "%s"', (line, error) => expect(sent(line)).rejects.toThrow(error));

it('reads the options of a task', () => {
  // `--resume` before a word with a dash stands alone, while `-p` takes even `--go` as its value.
  expect(agentOptions(['--resume', '-p', '--go', '--format', 'json'])).toEqual({
    resume: '',
    prompt: '--go',
    format: 'json',
  });
  for (const [line, error] of [
    ['--resume a --resume b', 'Invalid argument: --resume'],
    ['-p \t', 'Invalid argument: -p'],
    ['--engine=storm', 'Invalid argument: --engine=storm'],
    ['--format json', 'requires -p'],
    ['-p x --format xml', 'requires -p'],
    ['--shell codex --engine storm', 'requires --engine corvash'],
  ])
    expect(() => agentOptions(line!.split(' '))).toThrow(error);
});

it('starts the application that it belongs to, and none for an isolated instance', () => {
  // The program lies in a helper bundle inside the application; the outer bundle is the one to
  // open.
  const bundled = '/Applications/Lumivane.app/Contents/MacOS/Helper.app/Contents/MacOS/Lumivane';
  expect(appToLaunch({}, bundled, 'darwin')).toEqual({ program: 'open', args: ['-g', '/Applications/Lumivane.app'] });
  expect(appToLaunch({}, '/opt/lumivane', 'linux')).toEqual({ program: '/opt/lumivane', args: [] });
  expect(appToLaunch({}, '/opt/lumivane', 'darwin')).toBeUndefined();
  const node = '/clone/node_modules/node/bin/node';
  // Under plain node the path of the script decides.
  expect(appToLaunch({}, node, 'linux', resolve('dist/cli/index.cjs'))).toEqual({
    program: node,
    args: [resolve('scripts/start.mjs')],
  });
  expect(appToLaunch({}, node, 'linux', '/elsewhere/dist/cli/index.cjs')).toBeUndefined();
  // One of these variables is enough to prevent the start.
  for (const name of ['KQ_USER_DATA', 'LUMIVANE_SOCKET', 'LUMIVANE_NO_LAUNCH'])
    expect(appToLaunch({ [name]: '1' }, '/opt/lumivane', 'linux')).toBeUndefined();
});
