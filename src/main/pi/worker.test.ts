/*
 * Runs two jobs through stormRun against one fake model server, with a small shell script in the
 * place of the sandbox program. The first job has to change files, keep a key out of the shell's
 * environment and empty its temporary folder. The second has to be cut off by its timeout. Each
 * run uses up the replies queued just before it, so the order of the steps matters.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { setFolder } from '@lumivane/runtime';
import { afterAll, expect, it, vi } from 'vitest';
import { startFakeModel, textOf } from '../../../tests/harness/fake-model.ts';
import { createSandbox } from '../../../tests/harness/index.ts';
import { aiModels, pickModel } from '../models/index.ts';
import { proxyClose } from './proxy.ts';
import { stormRun } from './worker.ts';

const fake = await startFakeModel('好了');
for (const [name, value] of Object.entries(fake.env)) vi.stubEnv(name, value);
afterAll(async () => {
  await proxyClose();
  await fake.close();
});

it('does one job in the sandbox, leaves nothing behind, and stops in time', { timeout: 60_000 }, async () => {
  const sandbox = createSandbox();
  // Emptied so that `requests[0]` below belongs to the first run.
  fake.requests.length = 0;
  setFolder('userData', sandbox.path('data'));
  await aiModels();
  const model = await pickModel('agent');
  // Runs the program without the rules, and notes them.
  sandbox.write({
    'work/in.txt': 'seven',
    'sandbox-exec': `#!/bin/sh\nprintf '%s' "$2" >"${sandbox.path('rules')}"\nshift 2\nexec "$@"\n`,
  });
  // stormRun starts the script itself with `-p <rules> <command>`, so it needs the execute bit; it
  // saves the second argument, shifts both away and runs the rest.
  chmodSync(sandbox.path('sandbox-exec'), 0o755);
  mkdirSync(sandbox.path('tmp'), { recursive: true });
  const charge = vi.fn();
  const run = (task: string, timeoutMs = 30_000) =>
    stormRun(
      {
        id: 'b_1-7',
        cwd: sandbox.path('work'),
        tmp: sandbox.path('tmp'),
        env: { PATH: process.env.PATH, HOME: sandbox.home },
        profile: (port) => `port ${port}`,
        model: model!,
        task,
        timeoutMs,
        charge,
        log() {},
      },
      sandbox.path('sandbox-exec'),
    );

  fake.reply(
    { text: '先看看', tools: [{ name: 'bash', args: { command: 'cp in.txt out.txt; env >env.txt' } }] },
    { text: '写好了 out.txt' },
  );
  expect(await run('抄一份')).toEqual({ report: '写好了 out.txt' });
  expect(readFileSync(sandbox.path('work/out.txt'), 'utf8')).toBe('seven');
  expect(readFileSync(sandbox.path('work/env.txt'), 'utf8')).not.toContain('made-up-key');
  expect(readFileSync(sandbox.path('rules'), 'utf8')).toMatch(/^port \d+$/);
  expect(textOf(fake.requests[0]!.body.messages.at(-1)!)).toContain('抄一份');
  // One charge for the reply that calls the tool and one for the closing reply.
  expect(charge).toHaveBeenCalledTimes(2);
  expect(readdirSync(sandbox.path('tmp'))).toEqual([]);

  fake.reply({ text: '开始了', tools: [{ name: 'bash', args: { command: 'sleep 50' } }] });
  // The 6 seconds end long before `sleep 50` does, and the text said before the tool call is still
  // reported.
  expect(await run('等着', 6000)).toEqual({ report: '开始了', error: 'Dudor 超时被停止了' });
  expect(existsSync(sandbox.path('tmp/storm-b_1-7'))).toBe(false);
});
