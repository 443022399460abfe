// The keychain of Linux desktops, as far as its library leaves that out.
import type { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Message, MessageBus } from '@jellybrick/dbus-next';
import { BROKER, loadSessionBus } from '../session-bus/index.ts';

const SERVICE = 'org.freedesktop.secrets';
const SECRETS = { destination: SERVICE, path: '/org/freedesktop/secrets', interface: 'org.freedesktop.Secret.Service' };
/** Milliseconds for a keychain that starts, and for a person who thinks of a password. */
const STARTING = 15_000;
const ASKING = 5 * 60_000;
/** In place of an object's path. */
const NONE = '/';

type Call = (fields: ConstructorParameters<typeof Message>[0]) => Promise<unknown[]>;

async function onBus<T>(work: (call: Call, bus: MessageBus) => Promise<T>): Promise<T> {
  const { Message, sessionBus } = await import('@jellybrick/dbus-next');
  const bus = sessionBus();
  const broken = new Promise<never>((_, reject) => (bus as EventEmitter).on('error', reject));
  const call: Call = async (fields) => (await bus.call(new Message(fields)))?.body ?? [];
  try {
    return await Promise.race([work(call, bus), broken]);
  } finally {
    bus.disconnect();
  }
}

export const onKde = (): boolean => Boolean(process.env.XDG_CURRENT_DESKTOP?.includes('KDE'));

/**
 * KDE's keychain starts by names of its own only. Asked for by the common one, another desktop's would come in its place,
 * and know none of its keys.
 */
async function startWallet(call: Call, names: string[]): Promise<void> {
  const wallet = names
    .filter((name) => /^org\.kde\.kwalletd\d$/.test(name))
    .sort()
    .at(-1);
  if (!wallet || !onKde()) return;
  const path = `/modules/${wallet.split('.').at(-1)}`;
  const started = call({ destination: wallet, path, interface: 'org.kde.KWallet', member: 'isEnabled' });
  await Promise.race([started.catch(() => {}), sleep(STARTING, undefined, { ref: false })]);
}

/** On Linux: whether the session has a keychain, running or ready to be started. */
export async function hasKeychain(): Promise<boolean> {
  if (process.platform !== 'linux') return true;
  return onBus(async (call) => {
    const list = async (member: string) => (await call({ ...BROKER, member }))[0] as string[];
    const running = await list('ListNames');
    if (running.includes(SERVICE)) return true;
    const ready = await list('ListActivatableNames');
    await startWallet(call, [...running, ...ready]);
    return [...ready, ...(await list('ListNames'))].includes(SERVICE);
  }).catch(() => false);
}

/**
 * Has the desktop put a question to the user, where it has one; rejects when they dismiss that. Somebody waits for the
 * answer: not for ever, since there may be nobody to give it.
 */
async function ask(prompt: unknown, call: Call, bus: MessageBus, patience = ASKING): Promise<void> {
  if (prompt === NONE) return;
  const { promise: answered, resolve, reject } = Promise.withResolvers<void>();
  answered.catch(() => {});
  bus.on('message', ({ member, path, body }) => {
    if (member === 'Completed' && path === prompt)
      body[0] ? reject(new Error('The keychain’s question was dismissed.')) : resolve();
    if (member === 'NameOwnerChanged' && body[0] === SERVICE) reject(new Error('The keychain has ended.'));
  });
  const { hearSignals } = await loadSessionBus();
  for (const which of [`path='${prompt}'`, `member='NameOwnerChanged',arg0='${SERVICE}'`])
    await hearSignals(bus, which);
  const question = { path: String(prompt), interface: 'org.freedesktop.Secret.Prompt', member: 'Prompt' };
  await call({ ...SECRETS, ...question, signature: 's', body: [''] });
  const timer = setTimeout(() => reject(new Error('Nobody has answered the keychain’s question.')), patience);
  await answered.finally(() => clearTimeout(timer));
}

/** The keyring for new secrets, or `NONE`. */
const keyring = async (call: Call) =>
  (await call({ ...SECRETS, member: 'ReadAlias', signature: 's', body: ['default'] }))[0];

/** Makes the keyring for new secrets where the user has none yet. The desktop asks for its password. */
export async function needKeyring(patience?: number): Promise<void> {
  const { Variant } = await import('@jellybrick/dbus-next');
  await onBus(async (call, bus) => {
    if ((await keyring(call)) !== NONE) return;
    const label = { 'org.freedesktop.Secret.Collection.Label': new Variant('s', 'Default keyring') };
    const create = { ...SECRETS, member: 'CreateCollection', signature: 'a{sv}s', body: [label, 'default'] };
    await ask((await call(create))[1], call, bus, patience);
  });
}

/** Whether there is a keyring that can be read. For one that is locked, the desktop asks for the password if it may. */
export const openKeyring = (mayAsk: boolean): Promise<boolean> =>
  onBus(async (call, bus) => {
    const found = await keyring(call);
    if (found === NONE) return false;
    const [, prompt] = await call({ ...SECRETS, member: 'Unlock', signature: 'ao', body: [[found]] });
    if (prompt !== NONE && !mayAsk) return false;
    await ask(prompt, call, bus);
    return true;
  }).catch(() => false);
