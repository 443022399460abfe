/*
 * Presses physical keys on a desktop with a French layout and checks that shortcuts follow the
 * letter a key gives, not its place. The page reports what it heard, and the number of windows and
 * the inner width show what the application did.
 */
import { expect, it } from 'vitest';
import { startDesktop } from '../harness/desktop.ts';
import { startApplication } from '../harness/index.ts';

const CONTROL = 37;
/** Where Americans have W and Z. French keyboards have them the other way round. */
const W_PLACE = 25;
const Z_PLACE = 52;
/** Where the French minus stands. */
const SIX_PLACE = 15;

it('takes shortcuts by the letters on a French keyboard', { timeout: 300_000 }, async (context) => {
  const desktop = await startDesktop(context);
  await desktop.keyboard('fr');
  const application = await startApplication({ env: desktop.env });
  await application.newWindow();
  const [, page] = await application.windows(2);
  // Not awaited here, since the listener has to be in place before the key is pressed.
  const heard = page!.evaluate(
    () =>
      new Promise((resolve) => {
        addEventListener('keyup', ({ key }) => key === 'z' && resolve(key));
      }),
  );
  await page!.bringToFront();
  await expect.poll(() => page!.evaluate(() => document.hasFocus())).toBe(true);
  // This place gives z in French. Taken for a W it would close the window, so two must remain.
  desktop.keys(CONTROL, W_PLACE);
  expect(await heard).toBe('z');
  expect(application.pages()).toHaveLength(2);
  const width = () => page!.evaluate(() => innerWidth);
  const before = await width();
  // Zooming out makes each CSS pixel smaller, so innerWidth grows.
  desktop.keys(CONTROL, SIX_PLACE);
  await expect.poll(width).toBeGreaterThan(before);
  await page!.getByRole('button', { name: '设置（' }).click();
  await page!.getByRole('button', { name: '快捷键' }).click();
  await page!.getByText('Ctrl+*', { exact: true }).waitFor();
  desktop.keys(CONTROL, Z_PLACE);
  await application.windows(1);
});
