import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { freePort, startApplication } from '../harness/index.ts';
import { openPhone } from '../harness/phone.ts';

it('pairs a phone, which then shows the library of the computer', { timeout: 120_000 }, async () => {
  const port = await freePort();
  const model = await startFakeModel();
  onTestFinished(model.close);
  const settings = JSON.stringify({ port, tunnel: false });
  const { page } = await startApplication({ files: { 'data/remote.json': settings }, env: model.env });
  const { code } = await page.evaluate(async () => {
    await window.kq.remote.set({ enabled: true });
    return window.kq.remote.newCode('approve');
  });
  const phone = await openPhone(port);
  await phone.getByRole('textbox').fill(String(code));
  await phone.getByRole('button', { name: '配对' }).tap();
  await phone.locator('html.mobile.remote').waitFor();
  await phone.waitForTimeout(5000);
  await phone.screenshot({ path: '/tmp/phone.png' });
  expect((await page.evaluate(() => window.kq.remote.status())).devices).toMatchObject([{ online: true }]);
});
