// The application with work that the test can give it: it must go on while the file `duty` is in its data folder, and
// it holds a quit for a moment while there is a file `hold`.
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onApp, quit } from '@lumivane/runtime';
import { provideDuties } from '../../src/main/background/index.ts';

const own = (name: string) => join(process.env.KQ_USER_DATA as string, name);
provideDuties({ scheduleDuties: () => existsSync(own('duty')) });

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
