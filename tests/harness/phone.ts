import { execFileSync } from 'node:child_process';
import { type BrowserContextOptions, chromium, devices, type Page } from 'playwright-core';
import type { TestContext } from 'vitest';
import { findBrowser } from '../../packages/runtime/src/browser/find.ts';
import { createSandbox } from './sandbox.ts';
import { currentScope } from './scope.ts';

/** A name that leads to this computer, without the rights that a browser gives to loopback addresses. */
const HOST = 'computer.local';

/** A network of two machines: this computer, and a phone that reaches it by its address alone. */
export interface PhoneNetwork {
  /** This computer's address there. */
  address: string;
  /** The name of the phone's side. */
  space: string;
  cut(): void;
  mend(): void;
}

const ip = (...args: string[]) => execFileSync('ip', args, { stdio: 'pipe' });

/** Only an administrator can make one; for anybody else the test is skipped. */
export function phoneNetwork(test: Pick<TestContext, 'skip'>): PhoneNetwork {
  const id = process.pid % 65_536;
  const [space, near, far] = [`phone${id}`, `near${id}`, `far${id}`];
  const net = `10.${200 + (id >> 13)}.${(id >> 5) & 255}.${(id & 31) * 8}`.split('.').map(Number);
  const at = (host: number) => [...net.slice(0, 3), net[3]! + host].join('.');
  try {
    ip('netns', 'add', space);
  } catch {
    return test.skip('This machine allows no network of its own');
  }
  currentScope().resources.defer(() => void ip('netns', 'del', space));
  ip('link', 'add', near, 'type', 'veth', 'peer', 'name', far, 'netns', space);
  ip('addr', 'add', `${at(1)}/29`, 'dev', near);
  ip('link', 'set', near, 'up');
  for (const [name, address] of [
    ['lo', null],
    [far, `${at(2)}/29`],
  ] as const) {
    if (address) ip('-n', space, 'addr', 'add', address, 'dev', name);
    ip('-n', space, 'link', 'set', name, 'up');
  }
  return {
    address: at(1),
    space,
    cut: () => void ip('link', 'set', near, 'down'),
    mend: () => void ip('link', 'set', near, 'up'),
  };
}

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
