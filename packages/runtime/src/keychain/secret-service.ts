// The keychain of Linux desktops, as far as its library leaves that out.
import type { EventEmitter } from 'node:events';
import type { Message, MessageBus } from '@jellybrick/dbus-next';

const SERVICE = 'org.freedesktop.secrets';
const SECRETS = { destination: SERVICE, path: '/org/freedesktop/secrets', interface: 'org.freedesktop.Secret.Service' };
const BROKER = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};
/** In place of an object's path. */
const NONE = '/';

type Fields = ConstructorParameters<typeof Message>[0];

async function onBus<T>(
  work: (call: (fields: Fields) => Promise<unknown[]>, bus: MessageBus) => Promise<T>,
): Promise<T> {
  const { Message, sessionBus } = await import('@jellybrick/dbus-next');
  const bus = sessionBus();
  const broken = new Promise<never>((_, reject) => (bus as EventEmitter).on('error', reject));
  const call = async (fields: Fields) => (await bus.call(new Message(fields)))?.body ?? [];
  try {
    return await Promise.race([work(call, bus), broken]);
  } finally {
    bus.disconnect();
  }
}

/** On Linux: whether the session has a keychain, running or ready to be started. */
export async function hasKeychain(): Promise<boolean> {
  if (process.platform !== 'linux') return true;
  const names = ['ListNames', 'ListActivatableNames'];
  return onBus(async (call) => {
    const lists = await Promise.all(names.map((member) => call({ ...BROKER, member })));
    return lists.some(([list]) => (list as string[]).includes(SERVICE));
  }).catch(() => false);
}

/** Makes the keyring for new secrets where the user has none yet. The desktop asks for its password. */
export async function needKeyring(): Promise<void> {
  const { Variant } = await import('@jellybrick/dbus-next');
  await onBus(async (call, bus) => {
    const [found] = await call({ ...SECRETS, member: 'ReadAlias', signature: 's', body: ['default'] });
    if (found !== NONE) return;
    const label = { 'org.freedesktop.Secret.Collection.Label': new Variant('s', 'Default keyring') };
    const create = { ...SECRETS, member: 'CreateCollection', signature: 'a{sv}s', body: [label, 'default'] };
    const [, prompt] = await call(create);
    if (prompt === NONE) return;

    const { promise: answered, resolve, reject } = Promise.withResolvers<void>();
    bus.on('message', ({ member, path, body }) => {
      if (member === 'Completed' && path === prompt)
        body[0] ? reject(new Error('The question for a new keyring was dismissed.')) : resolve();
      if (member === 'NameOwnerChanged' && body[0] === SERVICE) reject(new Error('The keychain has ended.'));
    });
    for (const rule of [`path='${prompt}'`, `member='NameOwnerChanged',arg0='${SERVICE}'`])
      await call({ ...BROKER, member: 'AddMatch', signature: 's', body: [`type='signal',${rule}`] });
    const ask = { path: String(prompt), interface: 'org.freedesktop.Secret.Prompt', member: 'Prompt' };
    await call({ ...SECRETS, ...ask, signature: 's', body: [''] });
    await answered;
  });
}
