import { execFileSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { allow, mcpClient, shell, shellEnv } from '../tests/command/steps.ts';
import { closeAll, startApplication } from '../tests/harness/index.ts';
import { sandboxWithSets } from './libraries.ts';
import { median, timed } from './measuring.ts';

const everything = fileURLToPath(import.meta.resolve('@modelcontextprotocol/server-everything/dist/index.js'));

/** By turns, so that both meet the same load. */
async function compare(rounds: number, ours: () => unknown, plain: () => unknown) {
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    times[0].push(await timed(ours));
    times[1].push(await timed(plain));
  }
  return { value: median(times[0]), baseline: median(times[1]), unit: 'ms' };
}

const calling = (client: Client, name: string, args?: Record<string, unknown>) => async () => {
  const { isError, content } = await client.callTool({ name, arguments: args });
  if (isError) throw new Error(JSON.stringify(content));
};

export default async function* measure() {
  try {
    const { page, sandbox } = await startApplication({ language: 'en', sandbox: sandboxWithSets(10) });
    await page.evaluate(() => window.kq.extAgents.installCli());
    await Promise.all([shell(sandbox, 'lumivane state'), allow(page, 'wants to connect')]);
    const running = (program: string, args: string[]) => () => execFileSync(program, args, { env: shellEnv(sandbox) });
    const starts = await compare(40, running('lumivane', ['state']), running('node', ['-e', '0']));
    yield { name: 'lumivane state from start to exit, against node -e 0', ...starts, aim: 2 };

    const read = calling(await mcpClient(sandbox, 'bench'), 'app_state');
    const echo = calling(await mcpClient(sandbox, 'bench', 'node', [everything]), 'echo', { message: 'x' });
    await Promise.all([read(), allow(page, 'wants to connect')]);
    // A debugger that listens copies every message of the page.
    await page.context().browser()!.close();
    yield { name: 'a read through lumivane mcp, against an echo server', ...(await compare(500, read, echo)), aim: 3 };
  } finally {
    await closeAll();
  }
}
