/*
 * Takes two paired phones through one run of the application, over a network that can be cut and
 * mended. The first may operate: it reads a PDF, allows a command and gets a reply across the cut.
 * The second may only look. The steps build on each other, because the devices are found by their
 * place in the status list and then lose their rights one after the other.
 */
import { expect, it, onTestFinished } from 'vitest';
import { bookWith } from '../harness/book.ts';
import { startFakeModel } from '../harness/fake-model.ts';
import { phoneNetwork } from '../harness/phone-network.ts';
import { turnedPages } from '../ink/steps.ts';
import { answered, composer, say } from '../zarize/steps.ts';
import { pairedPhone, startForPhones } from './steps.ts';

it('serves phones elsewhere in the network, each as far as it may', { timeout: 300_000 }, async (test) => {
  const network = phoneNetwork(test);
  const model = await startFakeModel();
  onTestFinished(model.close);
  const files = bookWith({ 'sources/p.pdf': await turnedPages(0) });
  const { app, port } = await startForPhones(files, { env: model.env });
  const { page } = app;
  const phone = await pairedPhone(app, port, 'approve', { network });

  await phone.locator('.phone-modes button').first().tap();
  await phone.getByText('Book', { exact: true }).first().tap();
  await phone.locator('.pdf-sheet[data-drawn]').first().waitFor();
  await phone.locator('.phone-modes').getByRole('button', { name: 'Zarize' }).tap();

  // Numbered words make a gap visible: the network is cut once `w5` was seen, and the text from
  // `w0` to `w79` has to stand there in the end.
  const words = Array.from({ length: 80 }, (_, at) => `w${at} `);
  model.reply({ tools: [{ name: 'bash', args: { command: 'touch made.txt' } }] });
  model.reply({ text: words, pace: 50 });
  await say(phone, 'Make a file');
  const allow = phone.getByRole('button', { name: '允许', exact: true });
  await allow.waitFor();
  // Phone and window both ask; the answer given on the phone has to take the question away from
  // the window too.
  await page.getByRole('button', { name: '允许', exact: true }).waitFor();
  await allow.tap();
  await page.getByRole('button', { name: '允许', exact: true }).waitFor({ state: 'detached' });
  await phone.getByText('w5').waitFor();
  network.cut();
  await phone.waitForTimeout(2000);
  network.mend();
  await answered(phone, 'w79');
  // `w79` would also be there if words sent during the cut were missing, so the whole text is
  // looked for.
  await phone.getByText(words.join('').trim()).waitFor();

  const watcher = await pairedPhone(app, port, 'view', { network });
  await watcher.locator('.composer-closed').waitFor();
  expect(await watcher.evaluate(() => window.kq.fs.readText('Book/maps/m.map.json'))).toContain('Overview');
  // `catch(String)` turns the refusal into text, which the page can hand back as a value.
  expect(await watcher.evaluate(() => window.kq.fs.remove('Book').catch(String))).toContain('能操作');
  const [first] = (await page.evaluate(() => window.kq.remote.status())).devices;
  await page.evaluate((id) => window.kq.remote.setPerm(id, 'view'), first!.id);
  // Nothing reloads the phone here: its open page has to hear of the lost right.
  await phone.locator('.composer-closed').waitFor();
  expect(await composer(phone).count()).toBe(0);
  await page.evaluate((id) => window.kq.remote.revoke(id), first!.id);
  await phone.getByRole('button', { name: '配对' }).waitFor();

  // Removed while its page was closed.
  const address = watcher.url();
  await watcher.goto('about:blank');
  // With the first device revoked, the watcher now stands at the head of the list.
  const [second] = (await page.evaluate(() => window.kq.remote.status())).devices;
  await page.evaluate((id) => window.kq.remote.revoke(id), second!.id);
  await watcher.goto(address);
  await watcher.getByRole('button', { name: '配对' }).waitFor();
});
