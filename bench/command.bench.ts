/*
 * Compares the `lumivane` command and its MCP server with bare counterparts, running both sides by
 * turns. Consent is given before the timed rounds, so that waiting for it doesn't count. The
 * server's calls also get thousands of untimed ones first, and everything is closed at the end,
 * also after an error.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { allow, mcpClient, shell, shellEnv } from '../tests/command/steps.ts';
import { closeAll, type Sandbox, startApplication } from '../tests/harness/index.ts';
import { sandboxWithSets } from './libraries.ts';
import { median, openPlainWindow, timed } from './measuring.ts';

const WARM_UP = 2000;
const bareWay = fileURLToPath(new URL('./bare-way.mjs', import.meta.url));

/** By turns, so that both meet the same load. */
async function compare(rounds: number, ours: () => unknown, plain: () => unknown) {
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    times[0].push(await timed(ours));
    times[1].push(await timed(plain));
  }
  return { value: median(times[0]), baseline: median(times[1]), unit: 'ms' };
}

/**
 * Gives a function that can be timed again and again. A failing tool reports `isError` in its
 * result instead of throwing, so without the check quick failures would pass for fast calls.
 */
const calling = (client: Client, name: string, args?: Record<string, unknown>) => async () => {
  const { isError, content } = await client.callTool({ name, arguments: args });
  if (isError) throw new Error(JSON.stringify(content));
};

/** An MCP client whose calls a plain page answers. */
async function startBareWay(sandbox: Sandbox) {
  const socket = sandbox.path('bare-way');
  // The hub prints twice: first the address that the window needs, then once more after the window
  // is opened. The client is made only after that second sign.
  const hub = spawn(process.execPath, [bareWay, 'hub', socket], { stdio: ['ignore', 'pipe', 'inherit'] });
  const [address] = await once(hub.stdout, 'data');
  const window = openPlainWindow(sandbox, String(address).trim());
  await once(hub.stdout, 'data');
  const close = async () => {
    await window.close();
    hub.kill();
  };
  return { client: await mcpClient(sandbox, 'bench', 'node', [bareWay, 'relay', socket]), close };
}

export default async function* measure() {
  try {
    const { page, sandbox } = await startApplication({ language: 'en', sandbox: sandboxWithSets(10) });
    await page.evaluate(() => window.kq.extAgents.installCli());
    // Both have to run at once, because the command's first call waits for the consent that is
    // given in the page.
    await Promise.all([shell(sandbox, 'lumivane state'), allow(page, 'wants to connect')]);
    const running = (program: string, args: string[]) => () => execFileSync(program, args, { env: shellEnv(sandbox) });
    const starts = await compare(40, running('lumivane', ['state']), running('node', ['-e', '0']));
    yield { name: 'lumivane state from start to exit, against node -e 0', ...starts, aim: 2 };

    const read = calling(await mcpClient(sandbox, 'bench'), 'app_state');
    const bare = await startBareWay(sandbox);
    const answer = calling(bare.client, 'any');
    // The consent goes through `page`, so it has to come before the browser connection is closed
    // below.
    await Promise.all([read(), allow(page, 'wants to connect')]);
    // A debugger that listens copies every message of the page.
    await page.context().browser()!.close();
    // Code that runs for the first time counts for neither.
    await compare(WARM_UP, read, answer);
    yield {
      name: 'a read through lumivane mcp, against a bare way to a page',
      ...(await compare(1000, read, answer)),
      aim: 1.3,
    };
    await bare.close();
  } finally {
    await closeAll();
  }
}
