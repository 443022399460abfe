/*
 * Runs the scripts that `hideOnKwin` writes against a small window manager offered on a session
 * bus of the test's own. Loading remembers the script's file, running executes it on plain window
 * objects, and `callDBus` carries its answer back over the bus.
 */
import { readFileSync } from 'node:fs';
import { runInNewContext } from 'node:vm';
import { Message } from '@jellybrick/dbus-next';
import { expect, it } from 'vitest';
import { ownSessionBus } from '../../../../tests/harness/session-bus.ts';
import { offer } from '../session-bus/bus.ts';
import { hideOnKwin } from './kwin.ts';

it.runIf(process.platform === 'linux')('has Plasma take a window off the desktop, and bring it back', async (test) => {
  const bus = await ownSessionBus(test);
  const window = { internalId: '{7}', caption: 'Lumivane - mark', minimized: false, skipTaskbar: false };
  const other = { internalId: '{8}', caption: 'Files', minimized: false, skipTaskbar: false };
  const workspace = { windowList: () => [other, window], activeWindow: other };
  const callDBus = (destination: string, path: string, of: string, member: string, text: string) =>
    void bus.call(new Message({ destination, path, interface: of, member, signature: 's', body: [text] }));
  let file = '';
  const load = (path: string) => {
    file = path;
    // This number becomes part of the path `/Scripting/Script0`, where `run` is called next.
    return [0];
  };
  const run = () => {
    runInNewContext(readFileSync(file, 'utf8'), { workspace, callDBus });
    return [];
  };
  offer(bus, {
    '/Scripting': { name: '', properties: {}, methods: { loadScript: ['i', load], unloadScript: ['b', () => [true]] } },
    '/Scripting/Script0': { name: '', properties: {}, methods: { run: ['', run] } },
  });
  await bus.requestName('org.kde.KWin', 0);

  // No caption contains this title, so the script tells nothing and the wait runs out.
  expect(await hideOnKwin('nobody')).toBeUndefined();
  const bringBack = await hideOnKwin('mark');
  expect([window, other]).toMatchObject([
    { minimized: true, skipTaskbar: true },
    { minimized: false, skipTaskbar: false },
  ]);
  // Finds the window by the `{7}` that the hiding script told, not by its title, and makes it the
  // active one.
  await bringBack!();
  expect(window).toMatchObject({ minimized: false, skipTaskbar: false });
  expect(workspace.activeWindow).toBe(window);
});
