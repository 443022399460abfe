import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { windowSystem } from '../browser/index.ts';
import { onKde } from '../keychain/index.ts';
import { loadSessionBus } from '../session-bus/index.ts';

/** Milliseconds for the answer of a script that has run. */
const PATIENCE = 300;

/** Plasma on Wayland, where no window can bring itself back or to the front, but a script in the window manager can. */
export const onKwin = (): boolean => windowSystem() === 'wayland' && onKde();

/** Gives what the script hands to `tell`; undefined when it tells nothing. */
async function inKwin(script: string): Promise<string | undefined> {
  const { Message } = await import('@jellybrick/dbus-next');
  const { joinSession, offer } = await loadSessionBus();
  const bus = await joinSession();
  const name = `lumivane-${randomUUID()}`;
  const file = join(tmpdir(), `${name}.js`);
  const call = async (path: string, of: string, member: string, ...body: string[]) => {
    const order = { destination: 'org.kde.KWin', path, interface: `org.kde.kwin.${of}`, member };
    return (await bus.call(new Message({ ...order, signature: 's'.repeat(body.length), body })))?.body[0];
  };
  try {
    const told = new Promise<string>((resolve) => {
      const tell = (text: string) => {
        resolve(text);
        return [];
      };
      offer(bus, { '/script': { name: 'lumivane.Script', properties: {}, methods: { tell: ['', tell] } } });
    });
    const own = (bus as { name?: string | null }).name;
    const begin = `const tell = (text) => callDBus('${own}', '/script', 'lumivane.Script', 'tell', String(text));
const windows = (workspace.windowList ?? workspace.clientList)();\n`;
    await writeFile(file, begin + script, { mode: 0o600 });
    const id = await call('/Scripting', 'Scripting', 'loadScript', file, name);
    await call(`/Scripting/Script${id}`, 'Script', 'run');
    return await Promise.race([told, sleep(PATIENCE, undefined)]);
  } finally {
    await call('/Scripting', 'Scripting', 'unloadScript', name).catch(() => {});
    bus.disconnect();
    await rm(file, { force: true });
  }
}

const raise = `one.skipTaskbar = one.skipSwitcher = one.minimized = false;
  if ('activeWindow' in workspace) workspace.activeWindow = one;
  else workspace.activeClient = one;`;

const withTitle = (
  title: string,
  what: string,
) => `const one = windows.find(({ caption }) => caption.includes('${title}'));
if (one) {
  ${what}
  tell(one.internalId);
}`;

/** Brings a window to the front, also one that was minimised; undefined while none has this title. */
export const raiseOnKwin = (title: string) => inKwin(withTitle(title, raise));

/** Undefined while no window has this title. */
export async function hideOnKwin(title: string): Promise<(() => Promise<void>) | undefined> {
  const id = await inKwin(withTitle(title, 'one.skipTaskbar = one.skipSwitcher = one.minimized = true;'));
  if (!id) return undefined;
  return async () => {
    await inKwin(
      `const one = windows.find(({ internalId }) => String(internalId) === '${id}');\nif (one) {\n  ${raise}\n}`,
    );
  };
}
