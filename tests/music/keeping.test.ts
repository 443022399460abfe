/*
 * Drives the sound library panel of the running application through the whole life of one pack,
 * served by a local catalogue that the test starts itself. A request made as an agent has to be
 * agreed to in the window, and only then is the pack written to disk. The later steps lean on the
 * earlier ones: the repair needs the installed folder, the credits and the uninstall warning need
 * the pack in use in the project, and the archive fills the gap that uninstalling left.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { expect, it } from 'vitest';
import { startCatalogue } from '../harness/catalogue.ts';
import { askEngine, createSandbox, dragFilesTo, openBeside, soundFile, startMusic, step } from '../harness/index.ts';

const soon = { timeout: 30_000 };

it('a pack is asked for by an agent, repaired, credited, uninstalled, and taken from an archive', async () => {
  const sandbox = createSandbox();
  // The same contents serve the catalogue and, at the end, the archive. The sine turns at 2764
  // radians a second, which is 2764 / 2π ≈ 440 Hz, the pitch of key 69 that the region names as
  // its centre.
  const files = {
    'Piano.sfz': '<region> sample=a4.wav pitch_keycenter=69',
    'a4.wav': soundFile(1, (second) => 0.5 * Math.sin(second * 2764)),
    LICENSE: 'Name the author',
  };
  const hub = await startCatalogue(sandbox.path('catalogue'), [
    { id: 'small-piano', tier: 3, entries: ['Piano.sfz'], files, about: { restrictions: ['non-commercial'] } },
  ]);
  const { catalogDir, fetchRewrite } = hub.libraryDev;
  const env = { KQ_MUSIC_CATALOG_DIR: catalogDir, KQ_MUSIC_DEV_FETCH: fetchRewrite };
  await using app = await startMusic({ sandbox, env });
  const { page } = app;
  const { other, project } = await openBeside(app);
  const folder = join(sandbox.data, 'tessik/library/small-piano');
  // The pack's record on disk stands for an installed pack, so the test doesn't have to trust what
  // the panel says.
  const isInstalled = () => existsSync(join(folder, '.pack.json'));

  const library = page.getByRole('region', { name: '资源库' });
  await step('agrees to a pack', async () => {
    const args = { pack: 'small-piano', note: 'For the melody' };
    await askEngine(other, 'project.tool', { project, name: 'tessik_install_asset', args, actor: 'agent:1' });
    await page.getByText('AI 想安装「small-piano」').waitFor();
    await page.getByRole('button', { name: '资源库', exact: true }).click();
    await library.getByRole('button', { name: '安装队列' }).click();
    await library.getByText('For the melody').waitFor(soon);
    await library.getByRole('button', { name: '安装', exact: true }).click();
    const agree = page.getByRole('button', { name: '同意并安装' });
    await agree.waitFor(soon);
    // Pressing install in the queue must not be enough: the pack may reach the disk only after the
    // terms are agreed to.
    expect(isInstalled()).toBe(false);
    await agree.click();
    await expect.poll(isInstalled, soon).toBe(true);
  });

  const row = library.getByRole('option', { name: 'small-piano' });
  const choose = async (name: string) => {
    await row.click({ button: 'right' });
    await page.getByRole('menuitem', { name }).click();
  };
  await step('repairs it', async () => {
    await library.getByRole('button', { name: '安装队列' }).click();
    await library.getByRole('searchbox').fill('small');
    // The file stays in place with other contents, so the check has to count 0 missing and 1
    // damaged.
    writeFileSync(join(folder, 'LICENSE'), 'Name nobody');
    await choose('校验');
    await library.getByText('缺 0 个、坏 1 个').waitFor(soon);
    await library.getByRole('button', { name: '修复' }).click();
    const check = library.getByRole('button', { name: '校验' });
    // The visible state is read at once, without waiting, so each round asks for a new check until
    // one finds the repaired pack whole.
    await expect
      .poll(async () => {
        await check.click();
        return library.getByText('完好').isVisible();
      }, soon)
      .toBe(true);
    await library.getByRole('button', { name: '用到工程里' }).click();
  });

  await step('reads whom to credit', async () => {
    await page.getByRole('button', { name: '工程菜单' }).click();
    await page.getByRole('menuitem', { name: '许可与署名…' }).click();
    const rights = page.getByRole('dialog', { name: '许可与署名' });
    await rights.getByText('small-piano (Somebody), CC BY-NC 4.0, https://sounds.example/license').waitFor(soon);
    await rights.getByRole('button', { name: '关闭' }).last().click();
  });

  await step('uninstalls it', async () => {
    await library.getByRole('button', { name: '返回' }).click();
    await choose('卸载');
    await page.getByText('用着它的轨道').waitFor(soon);
    await page.getByRole('button', { name: '仍然卸载' }).click();
    await expect.poll(() => existsSync(folder), soon).toBe(false);
    await page.getByRole('button', { name: '缺 1 件乐器' }).waitFor(soon);
  });

  await step('drops its archive in', async () => {
    const archive = sandbox.path('small-piano-main.zip');
    // Everything lies under one top folder, as in small-piano-main/Piano.sfz, so taking it in has
    // to find the pack one level down.
    const members = Object.entries(files).map(([name, content]) => [
      `small-piano-main/${name}`,
      typeof content === 'string' ? strToU8(content) : new Uint8Array(content),
    ]);
    writeFileSync(archive, zipSync(Object.fromEntries(members)));
    // The count of ranges the catalogue has noted so far. It must be the same after the drop,
    // which shows that the pack came from the archive and not from another download.
    const asked = hub.ranges.length;
    const { x, y } = (await library.boundingBox())!;
    await dragFilesTo(page, x + 100, y + 300, [archive]);
    await expect.poll(isInstalled, soon).toBe(true);
    expect(hub.ranges).toHaveLength(asked);
    await page.getByRole('button', { name: '缺 1 件乐器' }).waitFor({ state: 'detached', ...soon });
  });
});
