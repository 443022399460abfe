/*
 * Runs the application with a scripted `tailscale` command whose whole state is one JSON file, and
 * reads that file to see which route exists. Switching the tailnet on writes a route to the
 * application's port, quitting brings the file back to `{}`, and a restart has to write the route
 * again.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { createSandbox } from '../harness/index.ts';
import { startForPhones } from './steps.ts';

const HOST = 'desk.tail1234.ts.net';

it('leaves no way through the tailnet to its port when it has quit, and opens it again', {
  timeout: 240_000,
}, async () => {
  const sandbox = createSandbox();
  const file = sandbox.path('serve.json');
  sandbox.write({ 'serve.json': '{}' });
  // The script goes by its arguments: `status` in first place tells the machine's state, `status`
  // in second place prints the file, `off` empties it, and anything else stores the last argument
  // as the target of HOST on 443.
  sandbox.install({
    tailscale: `#!${process.execPath}
const fs = require('fs'), args = process.argv.slice(2), file = ${JSON.stringify(file)};
if (args[0] === 'status') console.log(JSON.stringify({ BackendState: 'Running', CertDomains: ['${HOST}'], Self: { DNSName: '${HOST}.' } }));
else if (args[1] === 'status') console.log(fs.readFileSync(file, 'utf8'));
else if (args.includes('off')) fs.writeFileSync(file, '{}');
else fs.writeFileSync(file, JSON.stringify({ TCP: { 443: { HTTPS: true } }, Web: { '${HOST}:443': { Handlers: { '/': { Proxy: args.at(-1) } } } } }));
`,
  });
  const { app, port } = await startForPhones({}, { sandbox, env: { KQ_TAILSCALE_BIN: sandbox.path('bin/tailscale') } });
  const route = () => readFileSync(file, 'utf8');
  await app.page.evaluate(() => window.kq.remote.set({ enabled: true }));
  await app.page.evaluate(() => window.kq.remote.tailscaleSet(true));
  expect(route()).toContain(`127.0.0.1:${port}`);
  expect(await app.quit()).toBe(0);
  expect(route()).toBe('{}');
  await app.restart();
  // The same `port` as before the restart is expected, so the application has to come back on it.
  await expect.poll(route).toContain(`127.0.0.1:${port}`);
});
