/*
 * Checks helpers of the page scripts on plain values, without a browser: key names, addresses, the
 * pattern for secret fields and the text of a snapshot. Accepted and refused inputs stand side by
 * side, so a rule that becomes too loose fails as surely as one that becomes too strict. The
 * snapshot test sets the language before it formats, since the lines it expects are English.
 */
import { setLang } from '@lumivane/core/i18n';
import { expect, it } from 'vitest';
import { formatSnap, keyName, normalizeBrowserUrl, parseKey, SECRET_FIELD } from './index.ts';

// A refused text is paired with undefined. A doubled modifier collapses into one, yet eight of
// them before A are refused. Plain objects inherit a property called 'constructor', so a bare
// table lookup would take that word for a key.
it.each([
  ['Shift+Tab', 'Shift+Tab'],
  ['ctrl + a', 'Ctrl+A'],
  ['Ctrl+Ctrl+A', 'Ctrl+A'],
  ['Return', 'Enter'],
  ['Arrow Down', 'Down'],
  ...['a', 'Shift+A', 'Ctrl++', '', 'constructor', `${'Ctrl+'.repeat(8)}A`].map((text) => [text, undefined]),
])('reads the key %j as %s', (text, name) => {
  const chord = parseKey(text);
  expect(chord && keyName(chord.key, chord.mods)).toBe(name);
});

it.each([
  [' example.com/a b ', 'https://example.com/a b'],
  ['localhost:3000', 'http://localhost:3000'],
  ['http://例子.中国', 'http://例子.中国'],
  ...['file:///etc/passwd', 'javascript:a.b', 'view-source:https://a.com', 'me@a.com', 'two words'].map((text) => [
    text,
    '',
  ]),
])('takes %j for the address %j', (text, url) => expect(normalizeBrowserUrl(text)).toBe(url));

it('tells secret fields from those with a similar name', () => {
  const isSecret = (name: string) => SECRET_FIELD.test(name);
  const secret = [
    'one-time-code',
    'cc-number',
    'user_pwd',
    'pin',
    'cvv2',
    'card no.',
    '短信验证码',
    'Kennwort',
    'Пароль',
    'PIN code',
    'pin_title password',
  ];
  const plain = [
    'Pin title',
    'Loyalty card number',
    'pin_description',
    'zip PIN Code',
    'PIN code postal-code',
    'q',
    'title',
    'passenger',
    'shipping',
    'postal code',
    'card note',
    'footprint',
    'Palabra clave',
  ];
  // The filter keeps the order, so one comparison catches both a secret name that was missed and a
  // plain one that matched.
  expect([...secret, ...plain].filter(isSecret)).toEqual(secret);
});

it('writes a snapshot for the model', () => {
  setLang('en');
  const items = [
    { ref: 1, role: 'checkbox', name: '', on: true, checked: false },
    { ref: 2, role: 'textbox', name: 'Password', on: false, filled: true },
    { ref: 3, role: 'textbox', name: 'City', on: false, value: 'Bern' },
  ];
  const snap = { title: '', url: 'https://a.com/', y: 900, vh: 800, h: 2000, items, more: 4, text: 'Hello' };
  expect(formatSnap('t1', true, snap).split('\n')).toEqual([
    'Tab t1 (opened by you): (untitled) — https://a.com/',
    'Position: screen 2 of 3',
    '',
    'Interactive elements ([ref]; those visible on screen come first):',
    '[1] checkbox "unnamed" (unchecked)',
    '—— The following are off screen (they will be scrolled into view when clicked) ——',
    '[2] textbox "Password" (filled)',
    '[3] textbox "City" value: Bern',
    '…4 more not listed (use full to read more, or scroll near them and read again)',
    '',
    'Page text:',
    'Hello',
  ]);
  // A page height of 0 still counts as one screen, and without items or text the notice must be
  // the last line.
  const empty = formatSnap('t1', false, { ...snap, y: 0, h: 0, items: [], more: 0, text: '' });
  expect(empty).toMatch(/screen 1 of 1[\s\S]*\n\(No interactive elements found\)$/);
});
