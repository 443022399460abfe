/*
 * Imports a small workspace from a fake Notion server, once stopped halfway and once to the end. A
 * gate holds back one answer, which keeps the first import running long enough to be stopped;
 * opening it lets the second one through. Pictures come from a separate server.
 */
import { expect, it } from 'vitest';
import { gate } from '../harness/fake-model.ts';
import { fakeNotion } from '../harness/fake-notion.ts';
import { startApplication } from '../harness/index.ts';
import { startMcpServer } from '../harness/mcp-servers.ts';

const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

it('imports from Notion: stopped it says what is missing, and whole it opens with its pictures and links', async () => {
  const held = gate();
  const files = await startMcpServer({});
  // Answers any path with the same picture, so whatever attachment is fetched arrives as an image.
  files.app.use((_: unknown, reply: { end(bytes: Buffer): void }) => reply.end(PICTURE));
  const notion = await startMcpServer(fakeNotion(files.origin, (digit) => digit === '4' && held));
  const { page } = await startApplication({ env: { KQ_NOTION_ALLOW_LOCAL: '1' } });
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
  async function openDialog(): Promise<void> {
    await page
      .getByRole('button', { name: /^新建空?集合/ })
      .first()
      .click();
    await press('从 Notion 导入');
  }
  async function importTravel(): Promise<void> {
    await page.getByRole('checkbox', { name: 'Travel' }).check();
    await press('导入');
  }

  await openDialog();
  await page.getByText('Notion 还没连接').waitFor();
  // The server is saved behind the dialog's back, so the dialog learns of it through the retry.
  await page.evaluate((url) => window.kq.agent.mcp.save('notion', { url }), notion.url);
  await press('重试');
  await importTravel();
  await page.getByText('正在导入「Snow」').waitFor();
  // Started while the first import hangs at the gate, which is what makes the refusal certain.
  const second = page.evaluate(() => window.kq.agent.mcp.notion.start([]));
  await expect(second).rejects.toThrow('已经有一个 Notion 导入在进行');
  await press('停止');
  await page.getByText('导入已停止').waitFor();
  expect(await page.locator('.import-summary li b').allInnerTexts()).toEqual(['Snow', '无标题']);
  await press('完成');

  // Has to happen before the second import, which would otherwise hang at the same page.
  held.open();
  await page.keyboard.press('Control+,');
  await press('工作区与工具');
  await press('导入到 Lumivane');
  await importTravel();
  await page.getByText('1 个集合：4 个页面、1 个数据库、4 个图片和附件').waitFor();
  await press('打开集合');
  await page.locator('.source-row:not(.folder)', { hasText: 'Travel' }).click();
  // A picture that is missing or broken has a natural width of 0, so a width of 1 shows that it
  // was really loaded.
  await page.waitForFunction(() => document.querySelector<HTMLImageElement>('.md-img')?.naturalWidth === 1);
  await page.locator('.wikilink', { hasText: 'Snow' }).click();
  await page.getByText('Cold.').waitFor();
});
