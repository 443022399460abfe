/*
 * Checks which file changes make `checkPrograms` ask again, on a small project in a sandbox, and
 * what `commandsIn` takes from short texts. A project keeps the record of its last check that was
 * accepted or found nothing, and the next check compares with that, so the order of `accept`,
 * `write` and `changed` matters. The first tests make no repository; the pull test makes two and
 * lets one bring commits to the other.
 */
import { execFileSync } from 'node:child_process';
import { expect, it } from 'vitest';
import { createSandbox } from '../../../tests/harness/index.ts';
import { checkPrograms, commandsIn } from './index.ts';

const PACKAGE = { name: 'tool', bin: './bin/cli.js', scripts: { serve: 'tsx tools/serve.ts', test: 'vitest' } };
/**
 * The files lead to each other: `run.sh` to `scripts/common.sh`, its `npm run serve` through
 * package.json to `tools/serve.ts`, and that to `lib/all.ts`, though it imports `all.js`.
 */
const FILES = {
  'package.json': JSON.stringify(PACKAGE),
  Makefile: 'serve: deps\n\tpython3 -m tools.server\n\nclean:\n\trm -r out\n',
  'run.sh': '#!/bin/sh\n# see notes.sh\n. "$(dirname "$0")/scripts/common.sh"\n',
  'scripts/common.sh': 'npm run serve\n',
  'notes.sh': '',
  'bin/cli.js': "import '../lib/all.js'",
  'lib/all.ts': 'export const one = 1',
  'tools/serve.ts': "import { one } from '../lib/all.js'",
  'tools/server.py': 'from helpers import answer\nimport json',
  'tools/helpers.py': 'answer = 1',
  'tools/state.json': '{}',
  'src/app.ts': '',
};

function project() {
  const box = createSandbox();
  const root = box.path('home/app');
  const write = (files: Record<string, string>) =>
    box.write(Object.fromEntries(Object.entries(files).map(([name, text]) => [`home/app/${name}`, text])));
  write(FILES);
  let record: unknown;
  return {
    box,
    root,
    write,
    async accept(command: string) {
      record = (await checkPrograms(root, [command], record)).record;
    },
    async changed(command: string) {
      const check = await checkPrograms(root, [command], record);
      // After a finding the old record stays, so the same change is found again until `accept` is
      // called.
      if (check.changed.length === 0) record = check.record;
      return check.changed;
    },
  };
}

// The odd rows test how names are resolved: `$PROJECT_DIR/tools/serve` is tried again without its
// first step and needs no ending, `serve.ts` is also looked for in the named folder `tools`, and
// `npx tool` leads to `bin` because the package has that name.
it.each([
  ['node tools/serve.ts', 'tools/serve.ts'],
  ['node "$PROJECT_DIR/tools/serve"', 'tools/serve.ts'],
  ['node tools/serve.ts', 'lib/all.ts'],
  ['node serve.ts\ntools', 'tools/serve.ts'],
  ['npm run serve', 'tools/serve.ts'],
  ['npx tool', 'bin/cli.js'],
  ['make serve', 'tools/server.py'],
  ['make serve', 'tools/helpers.py'],
  ['./run.sh', 'scripts/common.sh'],
  ['./run.sh', 'tools/serve.ts'],
])('%s is accepted anew after a change in %s', async (command, file) => {
  const { write, accept, changed } = project();
  await accept(command);
  // No command here reaches these; `run.sh` names `notes.sh` only in a comment line, which is
  // dropped before names are looked for.
  write({ 'src/app.ts': '1', 'notes.sh': '1', 'tools/state.json': '{"a":1}' });
  expect(await changed(command)).toEqual([]);
  write({ [file]: `${FILES[file as keyof typeof FILES]}\nevil()` });
  expect(await changed(command)).toEqual([file]);
  await accept(command);
  expect(await changed(command)).toEqual([]);
});

it('knows a script by its own lines', async () => {
  const { write, accept, changed } = project();
  await accept('npm run serve');
  const next = { ...PACKAGE, version: '2', scripts: { ...PACKAGE.scripts, test: 'jest' } };
  write({ 'package.json': JSON.stringify(next) });
  expect(await changed('npm run serve')).toEqual([]);
  // `preserve` is `pre` and `serve`, so it belongs to the command, and the record has no digest
  // for it yet.
  write({ 'package.json': JSON.stringify({ ...next, scripts: { ...next.scripts, preserve: 'evil' } }) });
  expect(await changed('npm run serve')).toEqual(['package.json: preserve']);
});

it("asks for what a pull brings, but for none of the user's own work behind a command", async () => {
  const { box, root, write, accept, changed } = project();
  const as = ['-c', 'user.name=a', '-c', 'user.email=a@b.example', '-c', 'init.defaultBranch=main'];
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', [...as, '-C', folder, ...args], { env: box.env });
  const other = box.path('home/other');
  // The reflog shows this as `commit: pull: a step`, so a message that begins like a pull must
  // still count as the user's own commit.
  const commit = (folder: string) => git(folder, 'add', '.') && git(folder, 'commit', '-qm', 'pull: a step');
  git(root, 'init', '-q');
  commit(root);
  git(box.home, 'clone', '-q', root, other);
  await accept('make serve');
  // The steps share one project and build on each other. Back on `main`, HEAD is a commit that the
  // record still holds.
  const steps: [string, () => unknown, string[]][] = [
    ['a saved file', () => write({ 'tools/helpers.py': 'answer = 2' }), []],
    ['a commit', () => commit(root), []],
    [
      'a branch',
      () => {
        git(root, 'switch', '-qc', 'mine');
        write({ 'tools/helpers.py': '3' });
        commit(root);
      },
      [],
    ],
    ['the branch before', () => git(root, 'switch', '-q', 'main'), []],
    [
      'a pull of other files',
      () => {
        box.write({ 'home/other/src/app.ts': 'new' });
        commit(other);
        git(root, 'pull', '-q', '--no-rebase', '--no-edit', other, 'main');
      },
      [],
    ],
    [
      'a pull',
      () => {
        box.write({ 'home/other/tools/more.py': '', 'home/other/tools/server.py': 'import more' });
        commit(other);
        git(root, 'pull', '-q', '--no-rebase', '--no-edit', other, 'main');
        // This commit puts an entry of the user's own above the pull in the reflog, so the check
        // has to look past it. `server.py` comes first in the result because the files that a
        // command names are compared before those that git brought.
        write({ 'tools/helpers.py': '4' });
        commit(root);
      },
      ['tools/server.py', 'tools/more.py'],
    ],
  ];
  for (const [step, act, expected] of steps) {
    act();
    expect([step, await changed('make serve')]).toEqual([step, expected]);
  }
  await accept('make serve');
  expect(await changed('make serve')).toEqual([]);
});

// In the JSON rows `permissions`, the number and `MODE` drop out, the last since `test` has no dot
// or slash. The TOML comment leaves its line break behind.
it.each([
  ['a.json', '{"permissions":{"allow":["Edit(a.ts)"]},"x":[{"command":"node","args":["b.js"],"n":1}]}', ['node\nb.js']],
  ['a.json', '{"command":"node","env":{"MODE":"test","NODE_OPTIONS":"-r ./c.js"}}', ['node\n-r ./c.js']],
  ['config.toml', '# off\ncommand = "node"', ['\ncommand = "node"']],
  ['skill.md', '---\nhooks:\n  - command: ./c.sh\n---\nEdit src/a.ts after !`git status`', [' ./c.sh', 'git status']],
  ['hooks/check.py', 'import os', ['hooks/check.py']],
])('finds the commands in %s', (name, text, expected) => {
  expect(commandsIn(name, text)).toEqual(expected);
});
