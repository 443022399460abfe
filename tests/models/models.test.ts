/*
 * Covers the model settings and what a model does for PDFs. The first tests follow keys: how they
 * are stored, hidden and kept, and what happens when the secret that protects them is missing or
 * damaged. The next one signs in to a vendor that watched.ts plays inside the application, whose
 * printed lines also show what was loaded and fetched. The last two let a fake model write a table
 * of contents and recognise a drawn area, each after a PDF has been imported through the page.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { gate, startFakeModel } from '../harness/fake-model.ts';
import { type Application, plainBrowser, startApplication } from '../harness/index.ts';
import { renewedApplication } from '../harness/vitest/shared.ts';
import { paper } from '../pdf/documents.ts';

const patient = { timeout: 30_000 };
/**
 * Node imports this module before the application's own code, so its hooks and its fetch are in
 * place from the first import on.
 */
const watched = { NODE_OPTIONS: `--import=${new URL('./watched.ts', import.meta.url)}` };
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).first();

async function fakeModel() {
  const model = await startFakeModel();
  onTestFinished(model.close);
  return model;
}

async function openModelSettings(page: Page): Promise<void> {
  await page.getByRole('button', { name: /^设置/ }).first().click();
  await page.getByText('AI 模型', { exact: true }).first().click();
}

/** The places where the text can be read: files of the home and data folders, and the application's output. */
function traces(app: Application, secret: string): string[] {
  const files = readdirSync(app.sandbox.root, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
  // Looks for the text in two encodings, as a browser may store strings with two bytes for each
  // character. A search in UTF-8 alone would miss those.
  const holds = (bytes: Buffer) => bytes.includes(secret) || bytes.includes(secret, 0, 'utf16le');
  return [...files.filter((file) => holds(readFileSync(file))), ...(app.output().includes(secret) ? ['output'] : [])];
}

it('keeps a key and the chosen models over a restart, and shows the key nowhere', async () => {
  const model = await fakeModel();
  const key = 'very-private-7391';
  const first = await startApplication({ env: { KQ_MOCK_AI_URL: model.url } });
  let { page } = first;
  await openModelSettings(page);
  await page.getByText('没有系统钥匙串').waitFor();
  // Without a key there is nothing to test, so the button is off.
  expect(await button(page, '测试').isDisabled()).toBe(true);
  await page.getByLabel('添加服务商').selectOption('Mock');
  await button(page, '填写 key').click();
  // The spaces around the key are deliberate. The header checked at the end of the test holds the
  // key without them.
  await page.getByLabel('API key', { exact: true }).fill(` ${key} `);
  await page.keyboard.press('Enter');
  await page.getByText('已保存 API key').waitFor();

  // The first answer repeats the key in its message, which the page must show as asterisks. The
  // second is a plain refusal, which has to lead to advice about entering the key again.
  model.reply({ error: { status: 400, message: `What is ${key}?` } }, { error: { status: 401 } });
  for (const result of ['✗ What is ***?', '请在设置里重新填写或登录']) {
    await button(page, '测试').click();
    await page.getByText(result).waitFor();
  }
  await page.getByLabel('小模型').selectOption('Mock Audio');
  // Proves that the search works, with a text that is known to be stored, and that the choice of
  // model is in one file alone. Without this the empty result for the key would mean little.
  await expect.poll(() => traces(first, '"mock-audio"')).toEqual([first.sandbox.path('data/ai-settings.json')]);
  // Quitting first lets the application finish its writing, so the search sees what really stays
  // behind.
  await first.quit();
  expect(traces(first, key)).toEqual([]);
  // The mask drops the bits for the file type; what is left has to allow its owner to read and
  // write, and nobody else anything.
  expect(statSync(first.sandbox.path('data/credentials.bin')).mode & 0o777).toBe(0o600);

  ({ page } = await first.restart());
  await openModelSettings(page);
  expect(await page.getByLabel('小模型').inputValue()).toBe('mock/mock-audio');
  model.reply('好的');
  await button(page, '测试').click();
  await page.getByText('✓ 好的').waitFor();
  // The key comes from disk here, as nobody has typed it since the restart.
  expect(model.requests.at(-1)?.headers.authorization).toBe(`Bearer ${key}`);
});

it('says so when the keychain of the stored keys is missing, and leaves them alone', async () => {
  const stored = `LV1K${'x'.repeat(40)}`;
  const { page, sandbox } = await startApplication({ env: watched, files: { 'data/credentials.bin': stored } });
  await openModelSettings(page);
  await page.getByRole('alert').getByText('找不到系统钥匙串').waitFor();
  // A new key has to be refused: writing it would replace the stored ones, which can be read again
  // once the keychain is back.
  await expect(page.evaluate(() => window.kq.ai.setKey('openai', 'new'))).rejects.toThrow('找不到系统钥匙串');
  expect(readFileSync(sandbox.path('data/credentials.bin'), 'utf8')).toBe(stored);
});

it('says so when the key to what is stored is damaged, until there is a new one', async () => {
  // Here the key to the stored data is a file of its own, and its content is of no use.
  const files = { 'data/credentials.bin': `LV1F${'x'.repeat(40)}`, 'data/storage.key': 'damaged' };
  const { page, sandbox } = await startApplication({ files });
  await openModelSettings(page);
  const warning = page.getByRole('alert').getByText('读不出来了');
  await warning.waitFor();
  await page.evaluate(() => window.kq.ai.setKey('openai', 'new'));
  // Unlike with a missing keychain, a new key is accepted and ends the warning at once.
  await warning.waitFor({ state: 'detached' });
  const aside = readdirSync(sandbox.path('data')).filter((name) => name.startsWith('storage.key.unreadable-'));
  // The damaged file is moved aside under a new name with its content unchanged, not deleted.
  expect(aside.map((name) => readFileSync(sandbox.path('data', name), 'utf8'))).toEqual(['damaged']);
});

it('loads no model library until it is needed, then signs in and out', async () => {
  // The false xdg-open writes the address it is given to a file, so no browser opens and the test
  // can read where the sign-in would have gone.
  const app = await startApplication({
    env: watched,
    fromSource: true,
    programs: { 'xdg-open': '#!/bin/sh\necho "$1" > "$HOME/opened"' },
  });
  const { page } = app;
  // The catalogue is asked for at the start and gets a 404 from watched.ts. Waiting for that
  // failure makes sure that the list checked next is not read too early.
  await expect.poll(app.output, patient).toContain('取公开目录失败');
  // Picks the lines printed by watched.ts out of the output: one fetch and not a single library.
  expect(app.output().match(/^(?:loads|fetches) .*/gm)).toEqual(['fetches https://models.dev/api.json']);

  await openModelSettings(page);
  await page.getByLabel('添加服务商').selectOption('Anthropic');
  expect(app.output()).toContain('loads ');
  const dialog = page.getByRole('dialog').last();
  async function enter(code: string): Promise<void> {
    await dialog.getByRole('button', { name: /code/i }).click();
    await dialog.getByRole('textbox').fill(code);
    await page.keyboard.press('Enter');
  }
  await button(page, '登录').click();
  await dialog.getByRole('button', { name: /code/i }).waitFor();
  // The first attempt is given up with Escape, and the second has to start afresh without being
  // blocked by it.
  await page.keyboard.press('Escape');
  await button(page, '登录').click();
  // The false vendor refuses a code unless the request contains right-code, so this one comes back
  // with its error message in the dialog.
  await enter('wrong-code');
  await dialog.getByText('没能登录：Unknown code').waitFor();
  expect(readFileSync(app.sandbox.path('home/opened'), 'utf8')).toMatch(/^https:.*authorize/);
  await button(page, '重试').click();
  await enter('right-code');
  await page.getByText(/^已登录 · /).waitFor();
  // With no model chosen by hand, the automatic choice now names one from the vendor just signed
  // in to.
  expect(await page.getByLabel('对话模型').locator('option').first().textContent()).toMatch(/^自动（Claude/);

  await button(page, '退出登录').click();
  await dialog.getByRole('button', { name: '退出登录' }).click();
  // The test button goes off again, which shows that the sign-in has been forgotten.
  await expect.poll(() => button(page, '测试').isDisabled()).toBe(true);
});

const renewed = renewedApplication(({ env }) => ({ env }));

/**
 * Makes an empty set and imports the given bytes as its source, with the path prepared as the
 * answer to the choice of a file. It returns once the first text of the PDF has been laid over the
 * page, so callers can use the reader straight away.
 */
async function readPdf(bytes: Uint8Array) {
  const app = await renewed(({ path }) => ({
    answers: [[path('home/book.pdf')]],
    files: { 'home/book.pdf': bytes },
  }));
  await app.page.getByRole('button', { name: '新建空集合' }).first().click();
  await app.page.keyboard.type('Set');
  await app.page.keyboard.press('Enter');
  await app.page.getByRole('button', { name: '导入原文' }).first().click();
  await app.page.locator('.pdf-text span').first().waitFor();
  return app;
}

it('has the contents of a long PDF made from its headings, and keeps them', async () => {
  const book = await PDFDocument.create();
  for (let n = 1; n <= 14; n++) book.addPage().drawText(`Chapter ${n}\nSome words.`, { x: 60, y: 600 });
  const app = await readPdf(await book.save());
  const { model } = app;
  let { page } = app;
  // Holds back the second answer until it is opened, which leaves time to close the panel while
  // the model is still at work.
  const written = gate();
  // The first answer breaks off after one line. What had arrived must not pass for the contents,
  // so an error is shown and the button can be used again. The second number of a line is the
  // page: Chapter 9 leads to page 9.
  model.reply({ text: '1 | 1 | Half', end: 'drop' }, { after: written, text: '1 | 1 | Chapter 1\n2 | 9 | Chapter 9' });
  await button(page, '目录 / 大纲').click();
  await button(page, '让 AI 读全文整理出目录').click();
  await page.getByRole('alert').getByText('连接断了').waitFor();
  await button(page, '让 AI 读全文整理出目录').click();
  // Requests count from 0, so this is the second attempt. The model gets candidates for headings
  // with their pages, which the application has found by itself.
  expect((await model.request(1)).last).toMatch(
    /^Document has 14 pages\. Heading candidates:\np1 s1\.00 \| Chapter 1\np2/,
  );
  await page.getByText('AI 正在阅读全文').waitFor();
  // Closing the panel must not stop the work, because the answer that arrives afterwards is
  // expected in the contents.
  await button(page, '关闭（Esc）').click();
  written.open();
  await button(page, '目录 / 大纲').click();
  await page.locator('.read-contents').getByText('Chapter 9').click();
  await expect.poll(() => page.getByLabel('页码').inputValue(), patient).toBe('9');

  ({ page } = await app.restart());
  await button(page, '目录 / 大纲').click();
  // The model has no further reply prepared, so these contents come from what was stored.
  await page.getByText('✦ AI 生成的目录').waitFor();
});

it('reads a short PDF by its pictures, restores its own contents, and recognises an area', async () => {
  const { page, model } = await readPdf(await paper(await plainBrowser()));
  const contents = page.locator('.read-contents');
  // The first reply is for the contents, the second for the area recognised further down.
  model.reply('1 | 1 | By the model', 'Read: \\(e^x\\) grows');
  await button(page, '目录 / 大纲').click();
  await button(page, '让 AI 重新整理目录，替换 PDF 自带目录').click();
  await contents.getByText('By the model').waitFor();
  // The pages of this PDF go to the model as JPEG pictures.
  expect(JSON.stringify(model.requests[0]?.body)).toContain('data:image/jpeg;base64,/9j/');
  await button(page, '恢复 PDF 自带目录').click();
  await contents.getByText('Of margins').waitFor();
  await button(page, '关闭（Esc）').click();

  await page.getByRole('button', { name: '框选' }).click();
  const { x, y, width } = (await page.locator('.pdf-page').first().boundingBox())!;
  await page.mouse.move(x + width * 0.05, y + width * 0.05);
  await page.mouse.down();
  // Both offsets down the page are measured by its width. On a page 600 wide the frame runs from
  // 30, 30 to 540, 120, a strip near the top. The steps send moves in between, as a real drag
  // would.
  await page.mouse.move(x + width * 0.9, y + width * 0.2, { steps: 4 });
  await page.mouse.up();
  await button(page, '识别文字').click();
  // The formula in the reply has to arrive in the outline as a rendered one, not as its source.
  await page.getByRole('treeitem').filter({ hasText: 'grows' }).locator('.katex').waitFor();
  expect(model.requests[1]?.last).toContain('On Finding Lines Again');
});
