/*
 * Runs the phone app against a computer reached through a line that the test can cut and mend. The
 * app's own screen and the pane with the computer's page take turns: the pane is visible while the
 * line holds, and the app shows its kept copy while it is cut. Text written on either side of such
 * a change has to turn up in the pane's composer. The secret from the key store is looked for at
 * the end, when all the traffic has passed.
 */
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { createLine } from '../harness/line.ts';
import { openPhoneApp } from '../harness/phone-app.ts';
import { answered, composer, say, sendWritten } from '../zarize/steps.ts';
import { pairingCode, startForPhones } from './steps.ts';

const PATIENT = { timeout: 30_000 };

it('shows the computer in the phone app, and what it knows of it while the line is cut', {
  timeout: 300_000,
}, async () => {
  const model = await startFakeModel();
  onTestFinished(model.close);
  const { app: computer, port } = await startForPhones({}, { env: model.env });
  const line = await createLine(port);
  const { app, pane, keyStore, isPaneVisible, openLink } = await openPhoneApp(`http://127.0.0.1:${line.port}`);
  // Stripped to bare digits, because it is compared with a six-digit code below and goes into the
  // link.
  const code = (await pairingCode(computer, 'approve')).replace(/\D/g, '');

  await app.locator('.phone-modes').getByRole('button', { name: 'Zarize' }).tap();
  await app.getByLabel('电脑上显示的地址').fill(`127.0.0.1:${line.port}`);
  // Six characters, but one is a letter, so the button has to stay disabled.
  await app.getByLabel('6 位配对码').fill('a00000');
  expect(await app.getByRole('button', { name: '连接' }).isDisabled()).toBe(true);
  // Surely wrong: `000000`, or `000001` if the real code happens to be `000000`.
  const wrong = code === '000000' ? '000001' : '000000';
  await app.getByLabel('6 位配对码').fill(wrong);
  await app.getByRole('button', { name: '连接' }).tap();
  await app.getByText('配对码不对').waitFor();
  await openLink(`lumivane://remote?c=${code}&h=Desk&l=http%3A%2F%2F127.0.0.1%3A${line.port}`);
  await composer(pane).waitFor(PATIENT);
  expect(isPaneVisible()).toBe(true);

  model.reply({ text: ['An **answer** from the desk'] });
  await say(pane, 'A question from the phone');
  await answered(pane, 'from the desk');
  // The app keeps what the page tells it now and then.
  await expect.poll(() => app.evaluate(() => JSON.stringify(localStorage)), PATIENT).toContain('from the desk');

  line.cut();
  await app.getByRole('list', { name: '最近的对话内容' }).getByText('A question from the phone').waitFor(PATIENT);
  await app.locator('.remote-preview strong', { hasText: 'answer' }).waitFor();
  await app.getByText('连不上').waitFor(PATIENT);
  expect(isPaneVisible()).toBe(false);
  await app.getByRole('textbox', { name: '回复' }).fill('Written on the train');

  line.mend();
  await expect.poll(isPaneVisible, PATIENT).toBe(true);
  await expect.poll(() => composer(pane).inputValue(), PATIENT).toBe('Written on the train');
  model.reply({ text: ['Arrived'] });
  await sendWritten(pane);
  await answered(pane, 'Arrived');
  await pane.getByRole('button', { name: '电脑', exact: true }).tap();
  await app.getByRole('textbox', { name: '回复' }).fill('And more');
  await app.getByRole('button', { name: '回到电脑' }).tap();
  await expect.poll(() => composer(pane).inputValue(), PATIENT).toBe('And more');

  // The length is checked first, since a very short value could turn up in the stored text or the
  // traffic by chance.
  const { rv } = JSON.parse(keyStore.text!);
  expect(rv.length).toBeGreaterThan(20);
  const stored = JSON.stringify([
    await app.evaluate(() => ({ ...localStorage })),
    await pane.evaluate(() => ({ ...localStorage })),
  ]);
  expect(stored).not.toContain(rv);
  expect(line.record().includes(rv)).toBe(false);
});
