/*
 * Checks execAppTool from outside, on real temporary files and a real picture: which imports are
 * refused before the user is asked, what the approval card shows, and how a screenshot is scaled.
 * importCard declines each card, so the import tests look at the question and never at a finished
 * import.
 */
import { symlinkSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { appToolDecl } from '@lumivane/ai/library-tools';
import { setLang } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import sharp from 'sharp';
import { beforeEach, expect, it, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { type AppToolOptions, execAppTool } from './execute.ts';

// The expected messages below are the English ones.
beforeEach(() => setLang('en'));

/** The card of an import, which is then declined. */
async function importCard(args: object, root?: string, external = false) {
  const approve = vi.fn<AppToolOptions['approve']>(() => Promise.reject(new Error('declined')));
  const options = { sid: 'a', root: () => root, external, approve };
  const error = await execAppTool({} as AppWindow, appToolDecl('app_import_source')!, args, undefined, options).catch(
    String,
  );
  // Without a card there is no first call, so `detail` and `confirm` are undefined. toEqual
  // ignores undefined properties, which is how the refusal test also proves that nothing was
  // asked.
  const [card, , confirm] = approve.mock.calls[0] ?? [];
  return { error, detail: card?.detail, confirm };
}

it.each([
  [{ paths: [], path: '' }, 'path or paths'],
  [{ paths: Array(51).fill('none.md') }, 'At most 50'],
  [{ path: 'folder.md' }, 'File not found: '],
  [{ path: 'notes' }, 'A folder can’t be imported, but the files in it can: notes'],
  [{ path: 'huge.pdf' }, 'File exceeds 300MB: huge.pdf'],
  [{ paths: Array(31).fill('large.pdf') }, 'exceeds 600MB'],
])('refuses the import of %j before it asks', async (args, text) => {
  // The key 'folder.md/a' makes a folder whose name looks like that of a file.
  const root = folderWith({ 'folder.md/a': '', 'notes/a.md': '', 'huge.pdf': '', 'large.pdf': '' });
  // Sets the size without writing any content. One byte over 300 MB is enough to be refused.
  truncateSync(join(root, 'huge.pdf'), 300 * 2 ** 20 + 1);
  // 31 mentions of this 20 MB file add up to 620 MB, over the limit of 600, though no single file
  // is too large; repeated paths count each time.
  truncateSync(join(root, 'large.pdf'), 20 * 2 ** 20);
  expect(await importCard(args, root)).toEqual({ error: expect.stringContaining(text) });
});

it('asks with full paths, and insists for an outside agent where they lead to a sensitive place', async () => {
  const home = folderWith({ 'a.md': '', '.ssh/key.txt': '' });
  vi.stubEnv('HOME', home);
  // The link has a harmless name, so the warning can only come from following it to its target.
  symlinkSync(join(home, '.ssh/key.txt'), join(home, 'b.md'));
  expect((await importCard({ path: 'a.md' })).error).toMatch('A relative path requires');
  expect(await importCard({ paths: [], path: '~/b.md' })).toMatchObject({
    detail: JSON.stringify({ paths: [join(home, 'b.md')] }, null, 2),
    confirm: false,
  });
  // The warning names b.md by its own full path and leaves a.md out. The same link brought no
  // warning and no `confirm` above, where the agent was not external.
  expect(await importCard({ paths: ['a.md', 'b.md'] }, home, true)).toMatchObject({
    detail: expect.stringContaining(`sensitive location:\n${join(home, 'b.md')}\n\n{`),
    confirm: true,
  });
});

it('scales the picture of a wide window down, and tells its real size', async () => {
  const create = { width: 3200, height: 400, channels: 3, background: 'white' } as const;
  const window = {
    isDestroyed: () => false,
    capture: () => sharp({ create }).png().toBuffer(),
  } as unknown as AppWindow;
  // The options are empty, so a screenshot has to work without an approval.
  const [text, image] = await execAppTool(window, appToolDecl('app_screenshot')!, {}, undefined, {} as AppToolOptions);
  expect(text).toEqual({ type: 'text', text: 'Window 3200×400' });
  const png = Buffer.from(image?.type === 'image' ? image.data : '', 'base64');
  // Both sides are halved, so the proportions stay, while the text still gives 3200×400.
  expect(await sharp(png).metadata()).toMatchObject({ width: 1600, height: 200 });
});
