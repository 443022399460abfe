/*
 * Checks which programs `appBlocked` refuses by name or bundle id, and how stored desktop settings
 * are made complete. In the table an `undefined` reason means that the program may be used; any
 * other is a piece that the Chinese message must contain.
 */
import { expect, it } from 'vitest';
import { appBlocked, DESKTOP_DEFAULTS, normalizeDesktopSettings } from './index.ts';

// Near misses stand beside the hits, such as `Penpass`, `Aegisub` and `com.apple.passwordsync`, so
// that a pattern made wider by mistake fails here.
it.each([
  ['Lumivane Computer', '', 'app_'],
  ['Chromium', 'app.lumivane.desktop', 'app_'],
  ['Lumivanesque', '', undefined],
  ['1Password 7.app', '', '「1Password 7」是管密码'],
  ['Schlüssel', 'com.apple.keychainaccess', '「Schlüssel」是管密码'],
  ['Passwords', '', '管密码'],
  ['x', 'com.apple.passwords.menu', '管密码'],
  ['x', 'com.apple.passwordsync', undefined],
  ['Trousseau d’accès', '', '管密码'],
  ['Penpass', '', undefined],
  ['Authy Desktop', '', '两步验证码'],
  ['Aegis', '', '两步验证码'],
  ['Aegisub', '', undefined],
  ['计算器', 'com.apple.calculator', undefined],
  ['', '', undefined],
])('%s (%s) is blocked: %s', (name, bundle, reason) => {
  const blocked = appBlocked(name, bundle);
  if (reason === undefined) expect(blocked).toBeUndefined();
  else expect(blocked).toContain(reason);
});

it('makes whole settings of what is stored', () => {
  const usual = DESKTOP_DEFAULTS();
  expect(normalizeDesktopSettings(undefined)).toEqual(usual);
  // `'yes'` is no boolean and a name of nine spaces is blank, so both settings fall back to the
  // usual while `cursor` survives.
  const stored = { enabled: 'yes', cursor: false, screen: { name: ' '.repeat(9), width: 1234, height: 800 } };
  expect(normalizeDesktopSettings(stored)).toEqual({ ...usual, cursor: false });
  const other = { screen: { name: 'x'.repeat(100), width: 1280, height: 800, hidpi: true } };
  expect(normalizeDesktopSettings(other).screen).toEqual({
    name: 'x'.repeat(64),
    width: 1280,
    height: 800,
    hidpi: true,
  });
});
