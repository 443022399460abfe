import { existsSync } from 'node:fs';
import type { DevicePerm } from '@lumivane/core/device-rights';
import type { Page } from 'playwright-core';
import {
  type Application,
  createSandbox,
  type Files,
  freePort,
  type Sandbox,
  startApplication,
} from '../harness/index.ts';
import { openPhone } from '../harness/phone.ts';
import type { PhoneNetwork } from '../harness/phone-network.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';

const LEVELS = { view: '只能看', operate: '能操作', approve: '能审批' };

/** An application that phones can reach once it is switched on; `options` are those of the launcher. */
export async function startForPhones(files: Files = {}, options: Parameters<typeof startApplication>[0] = {}) {
  const port = await freePort();
  const { sandbox = createSandbox(), ...others } = options;
  const app = await startApplication({
    ...others,
    sandbox,
    files: { ...files, 'data/remote.json': JSON.stringify({ port, tunnel: false }) },
  });
  return { app, port, sandbox };
}

const commonPort = await freePort();
const renewed = renewedApplication(({ env }) => ({ env }));

/** The same for tests that can take one application in turn: it knows no phone, and has a model. */
export async function renewForPhones(files: Files = {}, answers?: (sandbox: Sandbox) => unknown[]) {
  const app = await renewed((sandbox) => {
    const isKnown = existsSync(sandbox.path('data/remote.json'));
    const remote = !isKnown && { 'data/remote.json': JSON.stringify({ port: commonPort, tunnel: false }) };
    return { files: { ...files, ...remote }, answers: answers?.(sandbox) };
  });
  await app.page.evaluate(async () => {
    const { devices } = await window.kq.remote.status();
    for (const { id } of devices) await window.kq.remote.revoke(id);
  });
  return { app, port: commonPort, sandbox: app.sandbox, model: app.model };
}

/** Gives a phone the code, which it types by touch, and waits for its interface. */
export async function typeCode(phone: Page, code: string): Promise<void> {
  await phone.getByRole('textbox').fill(code);
  const pair = phone.getByRole('button', { name: '配对' });
  await pair.tap();
  const shown = phone.locator('.composer, .composer-closed').first();
  // Quick tests pair more phones in a minute than the computer allows.
  const refused = phone.getByText('配对请求太频繁');
  while (true) {
    await shown.or(refused).first().waitFor();
    if (!(await refused.isVisible())) break;
    await phone.waitForTimeout(10_000);
    if (await refused.isVisible()) await pair.tap();
  }
  await shown.waitFor();
}

/** Switches remote access on and gives the code that the settings show for a new phone. */
export async function pairingCode({ page }: Application, perm: DevicePerm): Promise<string> {
  await page.keyboard.press('Control+Comma');
  const settings = page.getByRole('dialog', { name: '设置' });
  await settings.getByRole('button', { name: '手机远程' }).click();
  const access = settings.getByRole('switch', { name: '允许手机远程' });
  if (!(await access.isChecked())) await access.click();
  await settings.getByText('正在端口').waitFor();
  await settings.getByRole('button', { name: LEVELS[perm] }).click();
  await settings.getByRole('button', { name: '生成配对码' }).click();
  const code = await settings.locator('.remote-code b').innerText();
  await page.keyboard.press('Escape');
  return code;
}

export async function pairedPhone(
  app: Application,
  port: number,
  perm: DevicePerm,
  options: { network?: PhoneNetwork; host?: string } = {},
) {
  const code = await pairingCode(app, perm);
  const phone = await openPhone(port, options);
  await typeCode(phone, code);
  return phone;
}
