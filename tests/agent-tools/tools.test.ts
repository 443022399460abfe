/*
 * Drives the whole application with a scripted model, whose tool calls act on real files and
 * processes in a sandbox. The first test follows one turn through edit, background command,
 * restart and rewind; the second kills the application in the middle of a command. Both have the
 * command write its process id to a file, so that its end can be checked from outside.
 */
import { existsSync, readFileSync, utimesSync } from 'node:fs';
import iconv from 'iconv-lite';
import { expect, it, vi } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, startApplication } from '../harness/index.ts';
import { isRunning } from '../harness/processes.ts';

const sid = '.vibe::tools';

it('edits and looks, leaves no command behind at quit, and rewinds after a restart', async () => {
  await using model = await startFakeModel('好了');
  // The edit below gives its text with bare line feeds, yet the file has to keep both its encoding
  // and its CRLF line ends.
  const original = iconv.encode('标题\r\n旧的\r\n', 'gb18030');
  const sandbox = createSandbox();
  sandbox.write({
    'home/p/a.txt': original,
    'home/p/drawing.png': '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>',
    'data/checkpoints/old/turn.json': '{}',
  });
  // utimes takes seconds, hence the division. The folder looks 40 days old, and it has to be gone
  // by the end of the test.
  const long = Date.now() / 1000 - 40 * 24 * 60 * 60;
  utimesSync(sandbox.path('data/checkpoints/old'), long, long);
  const root = sandbox.path('home/p');
  const read = (name: string) => readFileSync(sandbox.path('home/p', name));
  let app = await startApplication({ sandbox, env: model.env });

  // The shell ignores TERM, and what it becomes through exec inherits that, so a polite signal
  // can't end it. As exec also keeps the process id, the number in the file is that of sleep.
  const server = `sh -c 'trap "" TERM; echo $$ > pid; echo ready; exec sleep 600'`;
  model.reply({
    tools: [
      { name: 'edit_file', args: { path: 'a.txt', old_text: '标题\n旧的', new_text: '标题\n新的' } },
      { name: 'read_file', args: { path: 'drawing.png' } },
      { name: 'read_app_guide', args: { section: '脑图' } },
      { name: 'bash', args: { command: server, run_in_background: true } },
    ],
  });
  await app.page.evaluate(
    async ({ sid, root }) => {
      await window.kq.agent.configure(sid, { root, perm: 'bypass' });
      await window.kq.agent.prompt(sid, '改一下', undefined, { turn: 'first' });
    },
    { sid, root },
  );
  expect(read('a.txt')).toEqual(iconv.encode('标题\r\n新的\r\n', 'gb18030'));
  // The drawing is SVG text under a .png name, and has to reach the model as real PNG data.
  expect(JSON.stringify((await model.request(1)).body.messages)).toMatch(
    /已修改 a\.txt.*拖进窗口.*bg1.*data:image\/png;base64,iVBOR/s,
  );
  await expect.poll(() => app.page.evaluate((sid) => window.kq.agent.bgOutput(sid, 'bg1'), sid)).toBe('ready');
  const pid = Number(read('pid'));
  expect(isRunning(pid)).toBe(true);

  app = await app.restart();
  await vi.waitUntil(() => !isRunning(pid));
  // The turn is found by the name given to prompt, although the application has started anew
  // since.
  const diff = await app.page.evaluate(([sid, path]) => window.kq.agent.turnDiff(sid, 'first', path), [
    sid,
    `${root}/a.txt`,
  ] as const);
  expect(diff).toEqual({ before: '标题\r\n旧的\r\n', after: '标题\r\n新的\r\n' });
  await app.page.evaluate((sid) => window.kq.agent.rewindFiles(sid, ['first']), sid);
  expect(read('a.txt')).toEqual(original);
  expect(['使用说明.md', 'checkpoints/old'].map((name) => existsSync(sandbox.path('data', name)))).toEqual([
    true,
    false,
  ]);
});

it('leaves no command behind when it is killed', async () => {
  const command = `sh -c 'trap "" TERM; echo $$ > pid; exec sleep 60'`;
  await using model = await startFakeModel({ tools: [{ name: 'bash', args: { command } }] });
  const app = await startApplication({ env: model.env });
  await app.page.evaluate(
    async ({ sid, root }) => {
      await window.kq.agent.configure(sid, { root, perm: 'bypass' });
      // Not awaited, as the command would hold the answer back for a minute.
      window.kq.agent.prompt(sid, '运行').catch(() => {});
    },
    { sid, root: app.sandbox.home },
  );
  const file = app.sandbox.path('home/pid');
  // An empty file gives 0, so the wait goes on until the number has been written.
  const pid = await vi.waitUntil(() => existsSync(file) && Number(readFileSync(file)), 20_000);
  // The command can be quicker than the call that started it; an answer shows that this call has returned.
  await app.page.evaluate((sid) => window.kq.agent.running(sid), sid);
  await app.kill();
  await vi.waitUntil(() => !isRunning(pid), 10_000);
});
