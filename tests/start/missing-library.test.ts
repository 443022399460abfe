import { renameSync } from 'node:fs';
import { expect, it, vi } from 'vitest';
import { createSandbox, startApplication } from '../harness/index.ts';

it('says so when the chosen library is away, and opens it again when it is back', async () => {
  const sandbox = createSandbox();
  sandbox.write({
    'disk/Sky/.set.json': '{"name":"Sky"}',
    'data/config.json': JSON.stringify({ vaultPath: sandbox.path('disk') }),
  });
  renameSync(sandbox.path('disk'), sandbox.path('away'));
  const application = await startApplication({ sandbox });
  const shown = () =>
    Promise.all(
      application.page
        .context()
        .pages()
        .map((page) => page.locator('body').innerText()),
    );
  await vi.waitFor(async () => expect((await shown()).join()).toContain(`找不到书库文件夹 ${sandbox.path('disk')}`));
  await application.quit();

  renameSync(sandbox.path('away'), sandbox.path('disk'));
  const { page } = await application.restart();
  await page.locator('main').getByText('Sky').first().waitFor();
});
