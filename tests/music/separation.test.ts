/*
 * Sets up small test models and a generated song, then takes both through the settings and the
 * separation dialog. Models go from lacking parameters to usable once the table is chosen. One
 * separation is cancelled on the way, and a second one runs to its end and is undone.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { it } from 'vitest';
import { writeTestModels } from '../../packages/tessik-engine/src/networks/testing.ts';
import { soundFile, startMusic } from '../harness/index.ts';

const soon = { timeout: 30_000 };

it('takes a song apart with models from a folder, puts the stems on tracks, and can be stopped', async () => {
  await using app = await startMusic();
  const { page, sandbox } = app;
  const folder = sandbox.path('models');
  mkdirSync(folder);
  const { table } = writeTestModels(folder, ['Low', 'Slow', 'Quarters']);
  // Plain text under a model's name. It must be reported as unreadable without keeping the three
  // good models from being used.
  writeFileSync(sandbox.path('models', 'broken.onnx'), 'no network');
  const song = sandbox.path('song.wav');
  // Four seconds of a 300 Hz sine, since 600π per second is 300 full turns.
  writeFileSync(
    song,
    soundFile(4, (second) => 0.3 * Math.sin(600 * Math.PI * second), 44_100),
  );
  // The file dialogs take these answers in turn: first the model folder, then the parameter table,
  // then the song. Opening them in another order would hand over the wrong path.
  sandbox.write({ 'answers.json': JSON.stringify([[folder], [table], [song]]) });

  await page.keyboard.press('Control+Comma');
  await page.getByRole('navigation', { name: '设置' }).getByText('音乐', { exact: true }).click();
  await page.getByRole('button', { name: '添加模型文件夹…' }).click();
  await page.getByText('这些模型缺参数，还不能用').waitFor(soon);
  await page.getByRole('button', { name: '选择参数表文件…' }).click();
  await page.getByText('3 个可用 · 0 个需转换').waitFor(soon);
  await page.getByText('文件坏了，或者读不出来').waitFor();
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: '工程菜单' }).click();
  await page.getByRole('menuitem', { name: '源分离…' }).click();
  const dialog = page.getByRole('dialog', { name: '源分离' });
  await dialog.getByRole('button', { name: '选择音频…' }).click();
  await dialog.getByLabel('模型').selectOption({ label: 'Slow' });
  await dialog.getByLabel('茎作为新轨放进工程').check();
  await dialog.getByRole('button', { name: '分离', exact: true }).click();
  // Waits until the work is shown to be running, so that the cancel meets a separation under way
  // and not one still to begin.
  await dialog.locator('small').filter({ hasText: '分离' }).waitFor(soon);
  await dialog.getByRole('button', { name: '取消' }).click();
  // A much shorter limit than elsewhere: stopping has to take effect promptly, not when the model
  // is done.
  await dialog.getByText('已取消').waitFor({ timeout: 2000 });

  // The dialog keeps the chosen song and the ticked box, so only the model is changed for the
  // second run.
  await dialog.getByLabel('模型').selectOption({ label: 'Low' });
  await dialog.getByRole('button', { name: '分离', exact: true }).click();
  await dialog.getByText('2 条新轨道').waitFor(soon);
  await page.keyboard.press('Escape');
  await page.getByText('Instrumental').first().waitFor();
  // A single undo must take back the tracks that the separation added.
  await page.keyboard.press('Control+z');
  await page.getByText('Instrumental').first().waitFor({ state: 'detached' });
});
