import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, freePort, startApplication } from '../harness/index.ts';
import { createLine } from '../harness/line.ts';

/** Asks the bots of this computer, or with a link those of another one. */
const ask = <Result>(page: Page, method: string, params?: unknown, link?: string): Promise<Result> =>
  page.evaluate(
    ([name, given, id]) => {
      const { bots, botLinks } = window.kq;
      return (id ? botLinks!.bridge(id as string) : bots).rpc(name as string, given) as Promise<Result>;
    },
    [method, params, link] as const,
  );

interface Chat {
  pending: { card: { id: string } }[];
}

it('two computers pair, and what one is asked the other answers, once', { timeout: 240_000 }, async () => {
  const model = await startFakeModel(({ last, tools }) => {
    if (tools.length === 0) return '{"decision":"ask"}';
    const [, line] = /Write (\w+)/.exec(last) ?? [];
    return line ? { tools: [{ name: 'bash', args: { command: `echo ${line} >> log.txt` } }] } : 'All done';
  });
  onTestFinished(model.close);
  const port = await freePort();
  const desk = createSandbox();
  const atDesk = { ...model.env, KQ_BOT_HWID: 'desk', KQ_REMOTE_NO_LAN: '1' };
  const host = await startApplication({
    sandbox: desk,
    env: atDesk,
    files: { 'data/remote.json': JSON.stringify({ port, tunnel: false }) },
  });
  const laptop = await startApplication({ env: { KQ_BOT_HWID: 'laptop' } });
  const { config } = await ask<{ config: { primaryChat: string; workspace: string } }>(host.page, 'bots.create', {
    name: 'Ada',
  });
  const { primaryChat: chatId, workspace } = config;
  const log = () => readFileSync(`${workspace}/log.txt`, 'utf8');

  const line = await createLine(port);
  const code = await host.page.evaluate(async () => {
    await window.kq.remote.set({ enabled: true });
    return (await window.kq.remote.newCode('approve')).code!;
  });
  await laptop.page.getByRole('button', { name: '设置' }).first().click();
  await laptop.page.getByRole('dialog').getByRole('button', { name: 'Bot', exact: true }).click();
  await laptop.page.getByRole('button', { name: '连接…' }).click();
  await laptop.page.getByRole('textbox', { name: '地址' }).fill(`127.0.0.1:${line.port}`);
  await laptop.page.getByRole('textbox', { name: '配对码' }).fill(code);
  await laptop.page.getByRole('button', { name: '连接', exact: true }).click();
  await laptop.page.getByText('正连着 · 1 个 Bot').waitFor();
  await laptop.page.keyboard.press('Escape');
  const link = await laptop.page.evaluate(async () => (await window.kq.botLinks!.list())[0]!.id);
  const cardOf = async () => {
    const found = async () => (await ask<Chat>(laptop.page, 'host.snapshot', undefined, link)).pending[0]?.card.id;
    await expect.poll(found, { timeout: 20_000 }).toBeTruthy();
    return (await found())!;
  };
  await laptop.page.getByRole('button', { name: 'Bot', exact: true }).first().click();
  await laptop.page.getByRole('button', { name: /Ada/ }).first().click();
  const composer = laptop.page.getByRole('textbox', { name: '消息' });
  await composer.fill('Write one');
  await composer.press('Enter');
  await laptop.page.getByRole('button', { name: '允许一次' }).first().waitFor();
  const cardId = await cardOf();

  // The line breaks before the answer has left.
  line.cut();
  const answer = ask(laptop.page, 'cards.answer', { cardId, choice: 'once' }, link);
  await sleep(3000);
  line.mend();
  expect(await answer).toMatchObject({ ok: true });
  await expect.poll(log).toBe('one\n');

  // The computer dies with a request on its way.
  host.process.kill('SIGSTOP');
  const lost = ask(laptop.page, 'chat.send', { chatId, text: 'Write two' }, link).catch(String);
  await sleep(1000);
  host.process.kill('SIGKILL');
  const again = await host.restart({ env: atDesk });
  expect(await lost).toContain('unsure: ');
  await ask(laptop.page, 'chat.send', { chatId, text: 'Write three' }, link);
  await ask(laptop.page, 'cards.answer', { cardId: await cardOf(), choice: 'once' }, link);
  await expect.poll(log).toBe('one\nthree\n');

  // Nobody who has listened learns the login; a computer that was removed is out at once.
  const { devices } = JSON.parse(readFileSync(desk.path('data/remote.json'), 'utf8'));
  expect(line.record().includes(devices[0].rv)).toBe(false);
  await again.page.evaluate((id) => window.kq.remote.revoke(id), devices[0].id);
  await expect
    .poll(() => laptop.page.evaluate(async () => (await window.kq.botLinks!.list())[0]?.state.revoked))
    .toBe(true);
  expect(await ask(laptop.page, 'host.snapshot', undefined, link).catch(String)).toContain('revoked: ');
  await laptop.page.evaluate((id) => window.kq.botLinks!.forget(id), link);
  expect(await laptop.page.evaluate(() => window.kq.botLinks!.list())).toEqual([]);
});
