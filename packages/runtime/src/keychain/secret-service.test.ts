/*
 * Runs the Linux keychain functions against a D-Bus service that the test itself puts on a session
 * bus of its own. `desktop` gives back an object whose fields the replies read at each call, so a
 * test changes them between calls to decide what the keychain says next.
 */
import { Message, Variant } from '@jellybrick/dbus-next';
import { expect, it, type TestContext, vi } from 'vitest';
import { ownSessionBus } from '../../../../tests/harness/session-bus.ts';
import { offer } from '../session-bus/bus.ts';
import { hasKeychain, needKeyring, openKeyring } from './secret-service.ts';

const SECRETS = 'org.freedesktop.secrets';
const PROMPT = '/prompt';

/** A session's bus with one program on it, the desktop's keychain. */
async function desktop(test: TestContext, name: string) {
  const bus = await ownSessionBus(test);
  await bus.requestName(name, 0);
  // `path` is the default keyring's object path, where `/` means none; `asked` counts calls of
  // `Prompt`.
  const keyring = { path: '/', dismisses: false, isAway: false, asked: 0 };
  const answer = () => {
    keyring.asked++;
    // `Prompt` is answered but `Completed` never follows, which leaves `ask` waiting until its
    // patience ends.
    if (keyring.isAway) return [];
    if (!keyring.dismisses) keyring.path = '/made';
    const result = new Variant('o', keyring.path);
    bus.send(
      Message.newSignal(PROMPT, 'org.freedesktop.Secret.Prompt', 'Completed', 'bv', [keyring.dismisses, result]),
    );
    return [];
  };
  offer(bus, {
    '/org/freedesktop/secrets': {
      name: 'org.freedesktop.Secret.Service',
      properties: {},
      methods: {
        ReadAlias: ['o', () => [keyring.path]],
        CreateCollection: ['oo', () => ['/', PROMPT]],
        Unlock: ['aoo', () => [[], PROMPT]],
      },
    },
    [PROMPT]: { name: 'org.freedesktop.Secret.Prompt', properties: {}, methods: { Prompt: ['', answer] } },
    '/modules/kwalletd6': {
      name: 'org.kde.KWallet',
      properties: {},
      methods: {
        isEnabled: [
          'b',
          () => {
            // Takes the common name before the reply goes out, so `hasKeychain` finds it when it
            // lists the names again.
            void bus.requestName(SECRETS, 0);
            return [true];
          },
        ],
      },
    },
  });
  return keyring;
}

it.runIf(process.platform === 'linux')(
  'has the desktop make a keyring where there is none, and only there',
  async (test) => {
    const keyring = await desktop(test, SECRETS);
    expect(await hasKeychain()).toBe(true);
    keyring.dismisses = true;
    await expect(needKeyring()).rejects.toThrow('dismissed');
    Object.assign(keyring, { dismisses: false, isAway: true });
    await expect(needKeyring(100)).rejects.toThrow('Nobody');
    keyring.isAway = false;
    await needKeyring();
    await needKeyring();
    // Three, not four: dismissed, left unanswered and accepted. The last call finds `/made` and
    // returns before it asks.
    expect(keyring).toMatchObject({ path: '/made', asked: 3 });
  },
);

it.runIf(process.platform === 'linux')('has a locked keyring opened only where it may ask for that', async (test) => {
  const keyring = await desktop(test, SECRETS);
  expect(await openKeyring(true)).toBe(false);
  keyring.path = '/made';
  expect(await openKeyring(false)).toBe(false);
  // `Unlock` did offer a prompt, but without leave to ask it was never shown.
  expect(keyring.asked).toBe(0);
  expect(await openKeyring(true)).toBe(true);
  keyring.dismisses = true;
  expect(await openKeyring(true)).toBe(false);
});

it.runIf(process.platform === 'linux')('starts KDE’s keychain on KDE alone', async (test) => {
  await desktop(test, 'org.kde.kwalletd6');
  // GNOME has to come first: once KDE's wallet is asked, the common name stays taken and
  // `hasKeychain` is true on either desktop.
  vi.stubEnv('XDG_CURRENT_DESKTOP', 'GNOME');
  expect(await hasKeychain()).toBe(false);
  vi.stubEnv('XDG_CURRENT_DESKTOP', 'KDE');
  expect(await hasKeychain()).toBe(true);
});
