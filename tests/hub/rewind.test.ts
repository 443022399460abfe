/*
 * Takes a chat back to before its first turn while other things write to the same folder: a
 * background loop, a second chat and the user. The first turn edits files with tools, the second
 * changes them through a command, and the rewind must tell these changes from the rest. Restoring
 * is then undone, which has to bring the turns' changes back.
 */
import { spawn } from 'node:child_process';
import { appendFileSync, existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { answered, say } from '../zarize/steps.ts';
import { bash, call, PATIENT, pick, startClaudeChat } from './steps.ts';
import { listenTo } from './through-bridge.ts';

const LONG = { timeout: 300_000 };

it('rewinds beside a busy chat, a growing log and a user who writes meanwhile', LONG, async (test) => {
  const { page, model, root, read, button } = await startClaudeChat(test, 'en');
  const at = (name: string) => join(root, name);
  await pick(page, /^Permission/, 'Bypass');
  const writer = spawn('sh', ['-c', 'while :; do date >> dev.log; sleep 0.2; date > saved.md; sleep 0.2; done'], {
    cwd: root,
  });
  onTestFinished(() => void writer.kill());

  model.reply(bash('env sleep 600'));
  const busy = await listenTo(page, '.vibe::busy', root);
  const waiting = busy.send('Wait', 'bypass');
  // The busy chat must have taken its reply before more are queued, or the two chats would take
  // each other's.
  await busy.event('tool_start');
  const write = (name: string, content: string) => call('Write', { file_path: at(name), content });
  model.reply(
    call('Read', { file_path: at('cart.js') }),
    write('cart.js', 'two\n'),
    write('new.txt', 'new\n'),
    'Edited.',
  );
  await say(page, 'Edit two files');
  await answered(page, 'Edited.');
  await button('2 files changed').waitFor();
  await busy.stop();
  await waiting;

  // The sleep at the end keeps the command running after the files are made. The missing old.txt
  // is the sign to write as the user in that time.
  const build = 'mkdir -p out; for n in $(seq 300); do echo $n > out/$n.js; done; rm old.txt; env sleep 4';
  writeFileSync(at('make.sh'), build);
  model.reply(bash('sh make.sh'), 'Built.');
  await say(page, 'Build');
  await expect.poll(() => existsSync(at('old.txt')), PATIENT).toBe(false);
  writeFileSync(at('essay.md'), 'My words\n');
  appendFileSync(at('docs/Read me.md'), 'My line\n');
  await answered(page, 'Built.');
  // The 300 files in out, old.txt and the user's two files make 303. The background loop can add
  // its own, so the last digit is left open.
  await button(/^Changes while commands ran: 30\d$/).waitFor();

  async function askRewind(place: number) {
    await page.locator('.user-message').nth(place).hover();
    await button('Go back to before this turn').nth(place).click();
    await page.getByText(/^Files that will change back: \d/).waitFor();
  }
  await askRewind(0);
  // These are cart.js, new.txt and old.txt. The folder out is not ticked beforehand; ticking it
  // adds its 300 files.
  await page.getByText('Files that will change back: 3').waitFor();
  expect(await page.getByLabel('old.txt', { exact: true }).isChecked()).toBe(true);
  expect(await page.getByLabel('essay.md', { exact: true }).isChecked()).toBe(false);
  await page.getByLabel('out/', { exact: true }).check();
  await page.getByText('Files that will change back: 303').waitFor();
  await button('Restore files only').click();
  await page.getByText('Files restored', { exact: true }).first().waitFor();
  const files = () =>
    readdirSync(root)
      .filter((name) => name !== '.git')
      .join(' ');
  // new.txt and out are gone and old.txt is back, while the user's texts and the loop's files stay
  // as they were written.
  expect(files()).toBe('cart.js dev.log docs essay.md make.sh old.txt saved.md');
  expect([read('cart.js'), read('essay.md'), read('docs/Read me.md')]).toEqual([
    'one\n',
    'My words\n',
    'Hello\nMy line\n',
  ]);
  await page.locator('.hub-pill').getByRole('button', { name: 'Undo' }).click();
  await expect.poll(files, PATIENT).toBe('cart.js dev.log docs essay.md make.sh new.txt out saved.md');
  expect(read('cart.js')).toBe('two\n');
});
