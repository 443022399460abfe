import { type BrowserContextOptions, chromium, devices, type Page } from 'playwright-core';
import { findBrowser } from '../../packages/runtime/src/browser/find.ts';
import type { PhoneNetwork } from './phone-network.ts';
import { createSandbox } from './sandbox.ts';
import { currentScope } from './scope.ts';

/** A name that leads to this computer, without the rights that a browser gives to loopback addresses. */
const HOST = 'computer.local';

/** A phone's browser at the computer's address: a small touch screen that reaches it over plain HTTP. */
export async function openPhone(
  port: number,
  { network, host = HOST, ...options }: BrowserContextOptions & { network?: PhoneNetwork; host?: string } = {},
): Promise<Page> {
  const scope = currentScope();
  const sandbox = createSandbox();
  const program = `#!/bin/sh\nPATH=$PATH:/usr/sbin:/sbin exec ip netns exec ${network?.space} ${findBrowser()} "$@"\n`;
  if (network) sandbox.install({ phone: program });
  const browser = await chromium.launch({
    executablePath: network ? sandbox.path('bin/phone') : findBrowser(),
    env: sandbox.env,
    args: network ? [] : [`--host-resolver-rules=MAP ${HOST} 127.0.0.1`],
  });
  scope.resources.defer(() => browser.close());
  const context = await browser.newContext({ ...devices['Pixel 7'], locale: 'zh-CN', ...options });
  await scope.watch(context);
  const page = await context.newPage();
  await page.goto(`http://${network?.address ?? host}:${port}/`);
  return page;
}
