// Serves the pages as you edit them, and runs the application on them.
import { spawn } from 'node:child_process';
import { createServer } from 'vite';
import { program, programArguments } from './application.mjs';
import { buildOutputs } from './outputs.mjs';

await buildOutputs({ names: ['bridge script', 'script for web pages', 'command', 'tiered compaction for Pi'] });
const server = await createServer();
await server.listen().catch((error) => {
  console.error(`The pages can't be served: ${error.message}. "npm run dev" may be running already.`);
  process.exit(1);
});
const [address] = server.resolvedUrls.local;
console.log(`The pages are at ${address}, also for any browser without the application.`);
console.log('Starting Lumivane on them. Edits of the pages show at once, those of src/main at the next start…');
console.log('The first time the window stays empty for some seconds, until the pages’ packages are prepared.');

const application = spawn(process.execPath, [program, ...programArguments()], {
  stdio: 'inherit',
  env: { ...process.env, KQ_PAGES: address },
});
let ending = false;
for (const signal of ['SIGINT', 'SIGTERM'])
  process.on(signal, () => {
    ending = true;
    if (!application.kill(signal)) process.exit(0);
  });
application.on('exit', (code) => {
  if (ending) process.exit(code ?? 0);
  // It may have started itself anew, in another language for instance, and still needs the pages.
  console.log('Lumivane has ended. The pages are still served; Ctrl+C ends that too.');
});
