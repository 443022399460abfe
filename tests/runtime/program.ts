// A main program for tests: opens one window, says what its page finds in local storage, and waits.
import { handle, onApp, openWindow, quit, setFolder } from '@lumivane/runtime';
import { takeInstanceLock } from '@lumivane/runtime/launch';
import { startSmallApplication } from '../harness/runtime.ts';

const folder = process.argv[2]!;
setFolder('userData', folder);
if (!(await takeInstanceLock())) process.exit(0);
onApp('secondLaunch', ({ args }) => {
  console.log(`again with ${args.at(-1)}`);
  quit();
});
handle('found', (_, text) => console.log(`found ${text}`));
await startSmallApplication(
  '<script>ipc.invoke("found", localStorage.kept); localStorage.kept = "yes";</script>',
  folder,
);
openWindow({ address: '/index.html' });
