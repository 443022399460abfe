/*
 * Runs the application and a second browser from the same executable, so that both windows carry
 * one program name, and checks that the desktop tools tell them apart. First the application is
 * alone, and listing, reading, capturing and moving its window must all come to nothing. Then the
 * other browser opens, and the same tools have to work on that window while still leaving out the
 * application's.
 */
import { expect, it } from 'vitest';
import { runTurn } from '../dudor/steps.ts';
import { startFakeModel, textOf } from '../harness/fake-model.ts';
import { createSandbox, startApplication } from '../harness/index.ts';
import { startPrograms } from '../harness/programs/index.ts';

it('reads another browser of the same name, and never its own windows', { timeout: 120_000 }, async (test) => {
  const programs = await startPrograms(test, { monitors: true });
  const model = await startFakeModel('好了');
  const tools = createSandbox();
  const { KQ_CHROMIUM: browser } = tools.env;
  const flags = '--force-renderer-accessibility --no-sandbox --no-first-run';
  // `exec` puts the browser in the shell's place, and `"$@"` hands on whatever arguments the
  // caller adds to the flags.
  tools.install({ 'open-browser': `#!/bin/sh\nexec ${browser} ${flags} "$@"\n` });
  const env = {
    ...model.env,
    ...programs.env,
    ACCESSIBILITY_ENABLED: '1',
    KQ_CHROMIUM: tools.path('bin', 'open-browser'),
  };
  const { page, sandbox } = await startApplication({ files: { 'home/p/a': '' }, env });
  const call = async (name: string, args: object) => {
    model.reply({ tools: [{ name, args }] });
    await runTurn(page, '.vibe::1', { root: sandbox.path('home/p'), perm: 'bypass' }, '试试', 'allow');
    return model.requests
      .at(-1)!
      .body.messages.filter(({ role }) => role === 'tool')
      .map(textOf)
      .at(-1)!;
  };
  const listed = async () => (await programs.ask('list-windows')).data as { id: string; app_name: string }[];
  // No other program has been opened so far, so the first window listed is the application's.
  const [own] = await listed();
  expect(own).toBeDefined();
  expect(await call('desktop_apps', {})).not.toContain(own!.id);
  const reads = { app: own!.app_name };
  expect(await call('desktop_observe', reads)).not.toContain('快照');
  expect(await call('desktop_observe', { ...reads, window_id: own!.id })).not.toContain('快照');
  expect(await call('desktop_screenshot', { ...reads, window_id: own!.id })).not.toContain(' pt');
  // Tries the name alone and then the window's id, as either could lead to the window.
  for (const target of [reads, { window_id: own!.id }])
    expect(await call('desktop_screen', { action: 'move_in', ...target })).not.toContain('移进了工作屏');

  await programs.openProgram(tools.path('bin', 'open-browser'), [
    ...[
      `--user-data-dir=${tools.path('profile')}`,
      '--app=data:text/html,<title>Elsewhere</title><button>Hello</button>',
    ],
  ]);
  const other = (await listed()).find(({ id }) => id !== own!.id)!;
  const read = () => call('desktop_observe', { app: other.app_name });
  // Polled, because the page and its accessibility tree take a while to appear after the window
  // does.
  await expect.poll(read, { timeout: 20_000 }).toMatch(/「Elsewhere[\s\S]*button 「Hello」/);
  const moved = await call('desktop_screen', { action: 'move_in', ...reads });
  // The name fits both windows, yet exactly one line may report a move, and it has to hold the
  // other window's id.
  expect(moved.match(/w-\d+ 「.*」 移进了工作屏/g)).toEqual([expect.stringContaining(other.id)]);
  await model.close();
});
