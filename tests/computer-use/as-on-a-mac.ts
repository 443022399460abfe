import type { Page } from 'playwright-core';

/** Loads the page anew as on a Mac, where it has what belongs to computer use. */
export async function asOnMac(page: Page): Promise<void> {
  const protocol = await page.context().newCDPSession(page);
  const userAgent = await page.evaluate(() => navigator.userAgent);
  await protocol.send('Emulation.setUserAgentOverride', { userAgent, platform: 'MacIntel' });
  await page.reload();
  await page.locator('.toolbar').waitFor();
}
