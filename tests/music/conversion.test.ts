/*
 * Puts a voice model on a recording the way a user would: a tone is dropped on the lanes, a model
 * folder is imported in the dialog, and the conversion is confirmed after the folder's readme has
 * been shown and agreed to. The result is read from the engine through a second window. The folder
 * lacks its encoder at first, so the second half adds it and imports the same folder again.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import type { ProjectSnapshot } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { testEncoder, testVoice } from '../../packages/tessik-engine/src/networks/testing-voices.ts';
import { askEngine, dragFilesTo, openBeside, soundFile, startMusic } from '../harness/index.ts';

const soon = { timeout: 30_000 };

it('gives a recording the voice of a model from a folder, once its terms are agreed to', async () => {
  await using app = await startMusic();
  const { page, sandbox } = app;
  const { other, project } = await openBeside(app);
  const folder = sandbox.path('alto');
  mkdirSync(folder);
  writeFileSync(sandbox.path('alto', 'alto.onnx'), testVoice());
  // The two answers match the two presses of 导入模型… below, and both name the same folder.
  sandbox.write({ 'alto/readme.txt': 'Only for songs', 'answers.json': JSON.stringify([[folder], [folder]]) });
  // Three seconds of a 220 Hz tone, since 440π a second makes 220 turns of 2π.
  writeFileSync(
    sandbox.path('take.wav'),
    soundFile(3, (second) => 0.3 * Math.sin(440 * Math.PI * second), 44_100),
  );
  const lanes = (await page.locator('.mu-lanes').boundingBox())!;
  await dragFilesTo(page, lanes.x + 10, lanes.y + 20, [sandbox.path('take.wav')]);

  await page.getByRole('option', { name: /^take/ }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: '换声…' }).click();
  const dialog = page.getByRole('dialog', { name: '换声' });
  await dialog.getByLabel('换到').selectOption({ label: '这条轨' });
  await dialog.getByRole('button', { name: '导入模型…' }).click();
  await dialog.getByLabel('音色', { exact: true }).waitFor(soon);
  await dialog.getByRole('button', { name: '换声', exact: true }).click();
  await dialog.getByText('Only for songs').waitFor(soon);
  await dialog.getByLabel('我有权使用这个声音').check();
  await dialog.getByRole('button', { name: '确认…' }).click();
  await dialog.getByRole('button', { name: '完成' }).click(soon);
  const { tables } = await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project });
  // Tracks without a conversion drop out, so the match below also proves that exactly one track
  // has one. The empty consent matches an object with any content, but not a missing one.
  const conversions = Object.values(tables.tracks).flatMap(({ voiceConversion }) => voiceConversion ?? []);
  expect(conversions).toMatchObject([{ model: folder, consent: {} }]);

  // What is missing is said where it can be brought, and heard as soon as it is there.
  await page.getByRole('button', { name: '音色模型打不开' }).first().click(soon);
  const popover = page.getByRole('dialog', { name: '音色转换' });
  await popover.getByText('还缺内容编码器').waitFor();
  // Has to be on disk before the second import, which is what makes the message go.
  writeFileSync(sandbox.path('alto', 'encoder.onnx'), testEncoder());
  await popover.getByRole('button', { name: '导入模型…' }).click();
  await popover.getByText('还缺内容编码器').waitFor({ state: 'detached', ...soon });
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '音色转换', exact: true }).first().waitFor();
});
