/*
 * Checks, with real files in a temporary folder, what a bot may hand over for import. One
 * workspace is bound for the bot, files and a link are laid in and around it, and the outcome of
 * readImports is compared.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setLang } from '@lumivane/core/i18n';
import { expect, it, onTestFinished, vi } from 'vitest';

/**
 * On macOS, for one, the temporary folder lies behind a link. Resolving it first leaves the link
 * made in the test as the one that matters.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'lumivane-imports-')));
vi.mock('@lumivane/runtime', async (original) => ({
  ...(await original<object>()),
  getFolder: () => join(folder, 'data'),
}));
/**
 * Loaded only now, because the mocked getFolder needs `folder` to have its value, and static
 * imports would run before that.
 */
const { bindBot, unbindBot } = await import('../computer/index.ts');
const { readImports } = await import('./imports.ts');

it('brings a bot’s note with the pictures beside it, and nothing from outside its folders', async () => {
  setLang('en');
  const put = (name: string, text: string) => writeFileSync(join(folder, name), text);
  for (const name of ['data', 'work/charts']) mkdirSync(join(folder, name), { recursive: true });
  await bindBot('b_one', { workspace: join(folder, 'work') });
  onTestFinished(() => {
    unbindBot('b_one');
    rmSync(folder, { recursive: true, force: true });
  });
  // Only charts/rain.svg comes along: key.png is a link that leads out of the workspace, and
  // ../key.png names that same outside file directly.
  put('work/a.md', '![](charts/rain.svg) ![](key.png) ![](../key.png)');
  put('work/charts/rain.svg', '<svg/>');
  put('key.png', 'secret');
  put('work/a.exe', 'x');
  symlinkSync(join(folder, 'key.png'), join(folder, 'work/key.png'));
  expect(await readImports([join(folder, 'work/a.md')])).toEqual([
    { name: 'a.md', data: expect.anything(), pictures: [{ path: 'charts/rain.svg', data: Buffer.from('<svg/>') }] },
  ]);
  await expect(readImports([join(folder, 'key.png')])).rejects.toThrow("outside the Bot's folders");
  await expect(readImports([join(folder, 'work/a.exe')])).rejects.toThrow('Importing .exe files is not supported');
});
