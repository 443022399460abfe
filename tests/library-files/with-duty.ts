// The application with what the test asks for by files in its data folder: `duty` is work that must go on, `hold`
// holds a quit for a moment, `host` opens the library window that works for bots.
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onApp, quit } from '@lumivane/runtime';
import { provideDuties } from '../../src/main/background/index.ts';
import { createWindow } from '../../src/main/windows/index.ts';

const own = (name: string) => join(process.env.KQ_USER_DATA as string, name);

let held = false;
onApp('beforeQuit', (event) => {
  if (held || !existsSync(own('hold'))) return;
  held = true;
  event.hold();
  setTimeout(() => {
    writeFileSync(own('finished'), '');
    quit();
  }, 300);
});

await import('../../src/main/index.ts');
// In place of the real bots' duties.
provideDuties({ botDuties: () => existsSync(own('duty')) });
if (existsSync(own('host'))) createWindow({ role: 'uihost' }).on('loaded', () => writeFileSync(own('at work'), ''));
