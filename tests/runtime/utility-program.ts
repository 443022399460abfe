// A utility process for tests: says back what its ports say, and writes a file once the main process is gone.
import { writeFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { connectParent, startUtility } from '@lumivane/runtime/utility';

const parent = connectParent();
if (!parent) process.exit(64);
parent.hear((message, port) => {
  if (message === 'end') process.exit(7);
  parent.postMessage({ heard: message, port: port !== undefined });
  port?.on('message', (said) => {
    if (said === 'hang up') port.close();
    else port.postMessage({ said, pid: process.pid });
  });
  port?.on('close', () => parent.postMessage('port closed'));
  // It is the main process of another one then.
  const { start, lastWords } = message as { start?: string; lastWords?: string };
  if (!start) return;
  const env = { ...process.env, LAST_WORDS: lastWords };
  const other = startUtility(start, { name: 'Another', env, hear: () => parent.postMessage('started') });
  other.postMessage('hello');
});
parent.gone.then(async () => {
  await sleep(200);
  if (process.env.LAST_WORDS) writeFileSync(process.env.LAST_WORDS, 'saved');
  process.exit(0);
});
