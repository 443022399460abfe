/*
 * Plays GNOME's session manager on the test's session bus and checks that the application agrees
 * to the session's end when asked, but quits only at the `EndSession` signal.
 */
import { Message } from '@jellybrick/dbus-next';
import { expect, it, vi } from 'vitest';
import { ownSessionBus } from '../../../../tests/harness/session-bus.ts';
import { offer } from '../session-bus/bus.ts';
import { hearSessionEnd } from './session-end.ts';

it.runIf(process.platform === 'linux')(
  'lets the desktop end the session, and quits before the screen goes',
  async (test) => {
    const desktop = await ownSessionBus(test);
    const client = '/org/gnome/SessionManager/Client1';
    const agreed = vi.fn(() => []);
    const service = { name: 'org.gnome.SessionManager', properties: {} };
    offer(desktop, {
      '/org/gnome/SessionManager': { ...service, methods: { RegisterClient: ['o', () => [client]] } },
      [client]: { ...service, methods: { EndSessionResponse: ['', agreed] } },
    });
    // The name must be owned before `hearSessionEnd` registers: its call starts no service, and
    // when it fails the bus is disconnected and no signal is heard.
    await desktop.requestName(service.name, 0);
    const quit = vi.fn();
    await hearSessionEnd(quit);
    const tell = (member: string) =>
      desktop.send(Message.newSignal(client, `${service.name}.ClientPrivate`, member, 'u', [0]));
    tell('QueryEndSession');
    await expect.poll(() => agreed.mock.calls).toEqual([[true, '']]);
    // The answer shows that the query was handled, so a quit tied to it would be seen here.
    expect(quit).not.toHaveBeenCalled();
    tell('EndSession');
    await expect.poll(() => quit.mock.calls.length).toBe(1);
  },
);
