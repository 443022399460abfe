import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { Message, sessionBus } from '@jellybrick/dbus-next';
import { expect, it, onTestFinished, vi } from 'vitest';
import { needPeer } from '../../../../tests/harness/peers.ts';
import { offer } from '../tray/service.ts';
import { hearSessionEnd } from './session-end.ts';

it.runIf(process.platform === 'linux')(
  'lets the desktop end the session, and quits before the screen goes',
  async (test) => {
    const daemon = spawn(needPeer(test, 'dbus-daemon'), ['--session', '--nofork', '--print-address']);
    onTestFinished(() => {
      vi.unstubAllEnvs();
      daemon.kill();
    });
    const [address] = await once(daemon.stdout, 'data');
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', String(address).trim());
    const desktop = sessionBus();
    const client = '/org/gnome/SessionManager/Client1';
    const agreed = vi.fn(() => []);
    const service = { name: 'org.gnome.SessionManager', properties: {} };
    offer(desktop, {
      '/org/gnome/SessionManager': { ...service, methods: { RegisterClient: ['o', () => [client]] } },
      [client]: { ...service, methods: { EndSessionResponse: ['', agreed] } },
    });
    await desktop.requestName(service.name, 0);
    const quit = vi.fn();
    await hearSessionEnd(quit);
    const tell = (member: string) =>
      desktop.send(Message.newSignal(client, `${service.name}.ClientPrivate`, member, 'u', [0]));
    tell('QueryEndSession');
    await expect.poll(() => agreed.mock.calls).toEqual([[true, '']]);
    expect(quit).not.toHaveBeenCalled();
    tell('EndSession');
    await expect.poll(() => quit.mock.calls.length).toBe(1);
  },
);
