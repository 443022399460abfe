/*
 * Starts the application with phone access switched off and logs the address of each module loaded
 * by the Node processes that get its options. Two things are then checked together: nobody answers
 * on the port, and the log names no phone code. The check is repeated once a bot exists, then
 * turned round by switching access on.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { createSandbox } from '../harness/index.ts';
import { startForPhones } from './steps.ts';

it('listens for no phone and loads nothing for one while it is switched off', { timeout: 120_000 }, async () => {
  const sandbox = createSandbox();
  const log = sandbox.path('loaded');
  // The doubled backslash leaves `\n` as an escape in the generated source, so each address gets
  // its own line.
  const noting = `import { appendFileSync } from 'node:fs'; import { registerHooks } from 'node:module';
    registerHooks({ load(url, context, next) { appendFileSync('${log}', url + '\\n'); return next(url, context); } });`;
  const env = {
    NODE_OPTIONS: `${sandbox.env.NODE_OPTIONS} --import=data:text/javascript,${encodeURIComponent(noting)}`,
  };
  const { app, port } = await startForPhones({}, { sandbox, env, fromSource: true });
  const loaded = () => readFileSync(log, 'utf8').split('\n');
  const ofPhones = () => loaded().filter((url) => /main\/remote\/(?!index|hooks)|@noble/.test(url));
  const answers = () =>
    fetch(`http://127.0.0.1:${port}/ping`).then(
      ({ status }) => status,
      () => 'nobody',
    );
  // Shows that the hook does log; with an empty log the checks below would pass for nothing.
  expect(loaded().some((url) => url.endsWith('main/remote/index.ts'))).toBe(true);
  expect([await answers(), ofPhones()]).toEqual(['nobody', []]);
  // The same with bots, which other devices could reach.
  await app.page.evaluate(() => window.kq.bots.rpc('bots.create', { name: 'Ada' }));
  await app.page.evaluate(() => window.kq.botLinks!.list());
  const others = /main\/remote\/(?!index|hooks)|ai\/src\/bots\/wire|bots\/links\/(?!index|addresses)|@noble\/c/;
  expect([await answers(), loaded().filter((url) => others.test(url))]).toEqual(['nobody', []]);
  await app.page.evaluate(() => window.kq.remote.set({ enabled: true }));
  expect([await answers(), ofPhones().length > 20]).toEqual([200, true]);
  await app.page.evaluate(() => window.kq.remote.set({ enabled: false }));
  // Polled, as the port may close a little after the call returns.
  await expect.poll(answers).toBe('nobody');
});
