/*
 * Runs the packaged application in a bwrap box whose /usr holds the unpacked Debian package and
 * links to the rest of the system, without Node.js or npm. A small module, started by the harness
 * in place of the application, turns itself into that box. One long test then goes through
 * reading, a card, a question to a fake model and a song, and ends by closing the window.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, globSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { runTurn } from '../dudor/steps.ts';
import { startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, needPeer, newSong, showMusic, startApplication } from '../harness/index.ts';
import { inProject } from '../harness/project.ts';
import { select } from '../pdf/text.ts';
import { print } from '../walk/printed.ts';

/** The system has them here, and the package must do without. */
const hidden = /^(?:corepack|local|node|node_modules|nodejs|npm|npx)$/;

/** Unpacks the Debian package, and links to all else that the system has. */
function systemWith(debian: string, folder: string): void {
  execFileSync('dpkg-deb', ['--extract', debian, folder]);
  // Files of the package come first, and only names it lacks are linked. The links lead to
  // /system, which exists only in the box, so they resolve there and not outside.
  for (const place of ['usr', 'usr/bin', 'usr/lib', 'usr/share']) {
    mkdirSync(join(folder, place), { recursive: true });
    for (const name of readdirSync(join('/', place)))
      if (!hidden.test(name) && !existsSync(join(folder, place, name)))
        symlinkSync(join('/system', place, name), join(folder, place, name));
  }
}

it('runs where there is neither Node.js nor npm nor its sources: reads, makes a card, asks Dudor, plays a song', async (test) => {
  const [debian] = globSync(inProject('dist/packages/*.deb'));
  // Without a built package there is nothing to test, so the test is skipped rather than failed.
  if (!debian) return test.skip('There is no package; "npm run package" makes it');
  const sandbox = createSandbox();
  systemWith(debian, sandbox.path('system'));
  const [paper] = await print([['What was read must be found again.']]);
  // bwrap applies these in order: the sandbox is bound after the empty /tmp, which would otherwise
  // hide a sandbox lying beneath it.
  const box = [
    ...[needPeer(test, 'bwrap'), '--die-with-parent', '--unshare-pid', '--proc', '/proc', '--dev', '/dev'],
    ...['--ro-bind', '/etc', '/etc', '--ro-bind', '/usr', '/system/usr'],
    ...['--ro-bind', sandbox.path('system/usr'), '/usr'],
    ...['bin', 'lib', 'lib64', 'sbin'].flatMap((name) => ['--symlink', `usr/${name}`, `/${name}`]),
    ...['--tmpfs', '/tmp', '--bind', sandbox.root, sandbox.root, '--chdir', sandbox.home, '--clearenv'],
  ];
  await using model = await startFakeModel('It was read before.');
  // The box starts with a cleared environment, so whatever the application needs must be listed
  // here or in the module below.
  const env = {
    ...model.env,
    HOME: sandbox.home,
    PATH: '/usr/bin',
    KQ_USER_DATA: sandbox.data,
    KQ_MUSIC_NULL_AUDIO: '1',
  };
  // The module adds the variables that the harness sets only when it starts the program. Then
  // execve replaces the process and keeps its id, so the harness goes on watching the right one.
  // The path of bwrap appears twice because the first argument is the program's own name.
  sandbox.write({
    'offline.mjs': readFileSync(inProject('tests/harness/offline.mjs')),
    'home/paper.pdf': paper!,
    // The harness runs a module, which becomes the box.
    'box.mjs': `
      const { KQ_DEBUG_PORT, KQ_DIALOG_ANSWERS, LANGUAGE } = process.env;
      const env = { ...${JSON.stringify(env)}, KQ_DEBUG_PORT, KQ_DIALOG_ANSWERS, LANGUAGE };
      env.NODE_OPTIONS = '--import=${sandbox.path('offline.mjs')}';
      const set = Object.entries(env).flatMap(([name, value]) => ['--setenv', name, value]);
      const program = ['/usr/lib/lumivane/node', '/usr/lib/lumivane/start.mjs', ...process.argv.slice(2)];
      process.execve('${box[0]}', [...${JSON.stringify(box)}, ...set, ...program], {});`,
  });
  const app = await startApplication({
    sandbox,
    main: sandbox.path('box.mjs'),
    language: 'en',
    answers: [[sandbox.path('home/paper.pdf')]],
  });
  const { page } = app;
  await page.getByRole('button', { name: 'New empty collection' }).first().click();
  await page.keyboard.type('Reading');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Import sources' }).first().click();
  await select(page, 'What', 'again.');
  await page.getByRole('button', { name: 'Yellow' }).first().click();
  // The new card shows that the text of the PDF could be read and selected in the box.
  await page.getByRole('treeitem').filter({ hasText: 'What was read' }).waitFor();

  const dudor = { root: sandbox.path('home'), engine: 'pro' } as const;
  expect((await runTurn(page, '.vibe::a', dudor, 'Where was it?')).text).toBe('It was read before.');

  await showMusic(page);
  await newSong(page);
  await page.keyboard.press('Space');
  // The place moves on from 1.1 only if the song really plays, which the null audio output allows
  // without a sound card.
  await expect.poll(() => page.locator('.mu-place output').textContent(), { timeout: 30_000 }).not.toBe('1.1');
  // The window may be gone before the keys are up.
  await page.keyboard.press('Control+w').catch(() => {});
  // Closing the window must end the whole application with code 0.
  expect(await app.ended()).toBe(0);
}, 180_000);
