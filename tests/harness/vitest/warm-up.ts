import { closeAll, startApplication } from '../index.ts';
import { browserGone } from '../sandbox.ts';
import { keepWarmCache } from '../warm-cache.ts';

/** Opens the pages that most tests need until the browser has compiled their scripts, and puts its caches into the folder. */
export async function warmUp(folder: string): Promise<void> {
  try {
    const { page, sandbox, quit } = await startApplication({ build: false });
    // A script's compiled form is kept when it has run for the second time.
    for (let times = 0; times < 3; times++) {
      if (times > 0) await page.reload();
      await page.locator('.mode-switch').getByRole('button', { name: 'Zarize' }).click();
      await page.locator('.vibe-text').first().waitFor();
      await page.waitForTimeout(2000);
    }
    await quit();
    await browserGone(sandbox);
    keepWarmCache(sandbox.data, folder);
  } finally {
    await closeAll();
  }
}
