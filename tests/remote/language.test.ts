/*
 * Checks that each side speaks its own language: an English phone with a Chinese computer, and a
 * Chinese phone with an English one. `startApart` sets up the second pair and, unlike the first
 * test, gives its phone the right to approve. Refusals, errors and approval cards are compared as
 * they reach the phone, while quoted paths and tasks have to stay as they were given.
 */
import { expect, it, onTestFinished } from 'vitest';
import { rpc } from '../bots/steps.ts';
import { startFakeModel } from '../harness/fake-model.ts';
import { openPhone } from '../harness/phone.ts';
import { say } from '../zarize/steps.ts';
import { pairingCode, startForPhones, typeCode } from './steps.ts';

it('speaks English to a phone that does, though the computer speaks Chinese', async () => {
  const { app, port } = await startForPhones({ 'data/Library/note.md': 'words' });
  const code = await pairingCode(app, 'operate');
  const phone = await openPhone(port, { locale: 'en-GB' });
  // Whatever code was drawn, this one differs from it: `000000`, or `000001` should the real code
  // be `000000`.
  await phone.getByRole('textbox').fill(code === '000000' ? '000001' : '000000');
  await phone.getByRole('button', { name: 'Pair' }).tap();
  await phone.getByText('Wrong code (you can try 2 more times)').waitFor();
  await phone.getByRole('textbox').fill(code);
  await phone.getByRole('button', { name: 'Pair' }).tap();
  const composer = phone.locator('.composer');
  await composer.waitFor();
  expect(await composer.innerText()).not.toMatch(/[\u3400-\u9fff]/);
  expect(await phone.getByRole('alert').allInnerTexts()).toEqual([]);

  const ask = () => window.kq.ai.complete({ prompt: 'hello' }).catch(({ code }) => code);
  expect(await phone.evaluate(ask)).toBe('no-model');
  // `note.md` is a file, so nothing can be written below it. The error has to surface as a notice
  // by itself, because the promise is dropped.
  await phone.evaluate(() => void window.kq.fs.writeText('note.md/inside.md', 'more words'));
  await phone.getByText(/^Not saved/).waitFor();
});

/** A computer that speaks English, and a phone in Chinese that may answer its cards. */
async function startApart(answer?: Parameters<typeof startFakeModel>[0]) {
  const model = await startFakeModel(answer);
  onTestFinished(model.close);
  const { app, port } = await startForPhones({}, { language: 'en', env: model.env });
  const code = await app.page.evaluate(async () => {
    await window.kq.remote.set({ enabled: true });
    return (await window.kq.remote.newCode('approve')).code;
  });
  const phone = await openPhone(port);
  await typeCode(phone, code!);
  return { app, model, phone };
}

it('tells a phone in Chinese what went wrong on a computer that speaks English', async () => {
  const { model, phone } = await startApart();
  const failed = await phone.evaluate(async () => {
    const answers = await Promise.allSettled([
      window.kq.agent.prompt('.vibe::x', 'hello', [], { requireSession: 'x' }),
      window.kq.bots!.rpc('bots.create', { name: '' }),
    ]);
    // A call that unexpectedly succeeds gives `false` here, and the comparison below then fails.
    return answers.map((answer) => answer.status === 'rejected' && answer.reason.message);
  });
  expect(failed).toEqual([expect.stringContaining('找不到这段会话'), expect.stringContaining('名字不能空')]);
  model.always({ error: { status: 401 } });
  await say(phone, 'hello');
  expect(await phone.locator('.message-error p').innerText()).toContain('登录已失效');
});

it('asks a phone in Chinese what agents and bots of such a computer may do, and quotes what they were given', async () => {
  const use = (name: string, args: object) => ({ tools: [{ name, args }] });
  const { app, phone } = await startApart(({ last, tools }) => {
    // A request without tools is not a turn of the conversation; it is asked for a decision, and
    // `ask` is what brings the card to the person.
    if (tools.length === 0) return '{"decision":"ask"}';
    // `last` tells the two turns apart: 'Read hosts' gets a file to read, 'Look at it' gets a task
    // for Zarize.
    return last.includes('hosts')
      ? use('read_file', { path: '/etc/hosts' })
      : use('zarize_start', { project: '/tmp', task: 'Cancel', rights: 'read' });
  });
  const card = phone.locator('.ask-card');
  await say(phone, 'Read hosts');
  await card.getByText('受保护的位置：/etc/hosts').waitFor();
  expect(await card.locator('.approval-title').innerText()).toBe('读取文件');

  const { bot, config } = await rpc<{ bot: { id: string }; config: { primaryChat: string } }>(app.page, 'bots.create', {
    name: 'Ada',
  });
  await rpc(app.page, 'chat.send', { chatId: config.primaryChat, text: 'Look at it' });
  const place = encodeURIComponent(`bots/${bot.id}/${config.primaryChat}`);
  await phone.goto(`${new URL(phone.url()).origin}/?open=${place}`);
  await card.getByText('想把编程任务交给 Zarize').waitFor();
  // The labels are translated, but the task's text `Cancel` stays as the model gave it.
  expect(await card.locator('.approval-text').innerText()).toBe(
    '项目：/tmp\n权限：只读：看文件和 git 的改动，不能改，也不能运行命令\n\nCancel',
  );
});
