import { loadSessionBus } from '../session-bus/index.ts';

const destination = 'org.gnome.SessionManager';
const manager = { destination, path: '/org/gnome/SessionManager', interface: destination };

/**
 * GNOME and its relatives tell those who have signed up before a session ends, and wait until they have quit; all others
 * lose the screen at once, and the browser with it. Elsewhere the desktop closes the windows first.
 */
export async function hearSessionEnd(quit: () => void): Promise<void> {
  const { Message, MessageFlag } = await import('@jellybrick/dbus-next');
  const { hearSignals, joinSession } = await loadSessionBus();
  const bus = await joinSession((why) => console.error('The end of the session will not be heard:', why));
  try {
    const register = { member: 'RegisterClient', signature: 'ss', flags: MessageFlag.NO_AUTO_START };
    const body = ['lumivane', process.env.DESKTOP_AUTOSTART_ID ?? ''];
    const answer = await bus.call(new Message({ ...manager, ...register, body }));
    const path = String(answer?.body[0]);
    await hearSignals(bus, `path='${path}'`);
    const client = { destination, path, interface: `${destination}.ClientPrivate` };
    const agree = { ...client, member: 'EndSessionResponse', signature: 'bs', body: [true, ''] };
    bus.on('message', (signal) => {
      if (signal.path !== path) return;
      if (signal.member === 'QueryEndSession') bus.call(new Message(agree)).catch(() => {});
      else if (signal.member === 'EndSession' || signal.member === 'Stop') quit();
    });
  } catch {
    // Another desktop.
    bus.disconnect();
  }
}
