import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { Dav, mergeSyncedFile, needsBase, syncOnce } from '@lumivane/core/sync';
import { keptUnder } from '../src/main/sync/kept-states.ts';
import { nodeLocal } from '../src/main/sync/local.ts';
import { stateFile } from '../src/main/sync/state-file.ts';
import { webRequest } from '../src/main/sync/web-request.ts';
import { startDav } from '../tests/harness/webdav.ts';
import { sandboxWithSets } from './libraries.ts';
import { median, orSkip } from './measuring.ts';

const SET = 'Set 5';

/** What a run costs after one card of 100,000 was edited, with reading and saving what is known of all files. */
export default async function* measure() {
  await using server = await startDav(orSkip);
  const sandbox = sandboxWithSets(1000);
  const states = stateFile(sandbox.path('states.json'));

  async function sync(only?: string[]): Promise<number> {
    const before = process.cpuUsage();
    const kept = keptUnder(states, 'key', () => undefined);
    const [local, dav] = [nodeLocal(sandbox.library), new Dav(webRequest, server.settings)];
    const ports = { local, dav, remoteName: 'Server', merge: mergeSyncedFile, keepBase: needsBase };
    const done = await syncOnce({ ...ports, states: kept, only });
    await kept.save(done.reached);
    const { user, system } = process.cpuUsage(before);
    return (user + system) / 1000;
  }

  await sync();
  const times: number[] = [];
  for (let edit = 0; edit < 5; edit++) {
    appendFileSync(join(sandbox.library, SET, 'cards/card7.md'), 'One more thought.\n');
    times.push(await sync([SET]));
  }
  yield { name: 'processor time after one card of 100,000 was edited', value: median(times), unit: 'ms', aim: 1500 };
  yield { name: 'of a run over the whole library', value: await sync(), unit: 'ms' };
  await sandbox.remove();
}
