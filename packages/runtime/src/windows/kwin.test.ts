import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { runInNewContext } from 'node:vm';
import { Message, sessionBus } from '@jellybrick/dbus-next';
import { expect, it, onTestFinished, vi } from 'vitest';
import { needPeer } from '../../../../tests/harness/peers.ts';
import { offer } from '../tray/service.ts';
import { hideOnKwin } from './kwin.ts';

it.runIf(process.platform === 'linux')('has Plasma take a window off the desktop, and bring it back', async (test) => {
  const daemon = spawn(needPeer(test, 'dbus-daemon'), ['--session', '--nofork', '--print-address']);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    daemon.kill();
  });
  const [address] = await once(daemon.stdout, 'data');
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', String(address).trim());
  const bus = sessionBus();
  const window = { internalId: '{7}', caption: 'Lumivane - mark', minimized: false, skipTaskbar: false };
  const other = { internalId: '{8}', caption: 'Files', minimized: false, skipTaskbar: false };
  const workspace = { windowList: () => [other, window], activeWindow: other };
  const callDBus = (destination: string, path: string, of: string, member: string, text: string) =>
    void bus.call(new Message({ destination, path, interface: of, member, signature: 's', body: [text] }));
  let file = '';
  const load = (path: string) => {
    file = path;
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

  expect(await hideOnKwin('nobody')).toBeUndefined();
  const bringBack = await hideOnKwin('mark');
  expect([window, other]).toMatchObject([
    { minimized: true, skipTaskbar: true },
    { minimized: false, skipTaskbar: false },
  ]);
  await bringBack!();
  expect(window).toMatchObject({ minimized: false, skipTaskbar: false });
  expect(workspace.activeWindow).toBe(window);
});
