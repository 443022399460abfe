/*
 * Checks how key events become the names of shortcuts, when Option on a Mac types a sign instead,
 * and which signs the interface has to call by another name. The keyboards are written as short
 * strings, which each test splits into events or layout pairs before it calls the function.
 */
import { expect, it } from 'vitest';
import { keyName, signsOnKeys, writesSign } from './index.ts';

// As Chromium reports the keys of these keyboards: code, key, keyCode.
it.each([
  ['American', 'KeyZ z 90 Z | Comma , 188 , | Backslash \\ 220 \\ | Equal = 187 = | Digit7 7 55 7'],
  ['French', 'KeyW z 90 Z | KeyZ w 87 W | KeyM , 188 , | Comma ; 190 ; | Digit1 & 49 1 | Backslash * 220 \\'],
  ['German', 'KeyY z 90 Z | KeyZ y 89 Y | Slash - 189 - | BracketRight + 187 = | BracketLeft ü 186 ['],
  ['Dvorak', "KeyI c 67 C | KeyJ h 72 H | KeyW , 188 , | KeyQ ' 222 ' | Minus [ 219 ["],
  ['Russian', 'KeyZ я 90 Z | KeyW ц 87 W | Comma б 188 ,'],
  ['Greek', 'KeyZ ζ 90 Z | KeyW ς 87 W'],
  ['Hebrew', "KeyW ' 87 W | KeyQ / 81 Q"],
  ['Turkish', 'Quote i 73 I'],
  ['Chinese, with an input method', 'KeyZ Process 229 Z | Comma Process 229 ,'],
  ['Mac, with Option', 'KeyL @ 76 L | Digit5 [ 53 5 | KeyN Dead 78 N | KeyQ æ 65 A'],
  ['number pad', 'Numpad7 7 103 7 | NumpadAdd + 107 = | NumpadDivide / 111 NumpadDivide | NumpadEnter Enter 13 Enter'],
  ['keys without letters', 'F12 F12 123 F12 | ArrowLeft ArrowLeft 37 ArrowLeft | Delete Delete 46 Backspace'],
])('a key is named by what stands on it: %s', (_, keys) => {
  // Blanks part the fields, so none may hold one. The code stands in both pairs only to tell which
  // key failed.
  for (const [code, key, keyCode, name] of keys.split(' | ').map((one) => one.split(' ')))
    expect([code, keyName({ code, key: key!, keyCode: Number(keyCode) })]).toEqual([code, name]);
});

it.each([
  ['Comma', '<', ','],
  ['Backslash', '|', '\\'],
  ['Backslash', "'", '\\'],
  // French and Dvorak keys, whose places are those of M and W.
  ['KeyM', '?', '/'],
  ['KeyW', '<', ','],
])('with Shift %s, which types %s, keeps the name of its sign', (code, key, name) => {
  // 188 lies outside 65 to 90, so no letter is taken from it and the sign decides: `<` is at index
  // 3 of the shifted signs, where the plain ones have the comma.
  expect(keyName({ code, key, keyCode: 188, shiftKey: true })).toBe(name);
});

it.each([
  ['a German quote', { code: 'Digit2', key: '“' }, true],
  ['the euro of a British Mac', { code: 'Digit2', key: '€' }, true],
  ['a bracket', { code: 'Digit5', key: '[' }, true],
  ['a German @', { code: 'KeyL', key: '@' }, true],
  ['what Americans never miss', { code: 'Digit2', key: '™' }, false],
  ['a letter of a shortcut that somebody chose', { code: 'KeyS', key: 'ß' }, false],
  ['a command', { code: 'Digit5', key: '[', metaKey: true }, false],
])('on a Mac Option writes %s: %#', (_, key, writes) => {
  // The same event must write nothing where there is no Mac.
  expect([writesSign({ altKey: true, ...key }, true), writesSign({ altKey: true, ...key }, false)]).toEqual([
    writes,
    false,
  ]);
});

it.each([
  ['American', 'Backslash \\ Equal = BracketLeft [ Digit6 6', {}],
  ['German', 'Backslash # BracketRight + Equal ´ BracketLeft ü Slash -', { '\\': '#', '=': '+', '[': 'Ü' }],
  ['French', 'Backslash * BracketLeft ^ BracketRight $ Digit6 - Minus ) Equal =', { '\\': '*', '[': '^', ']': '$' }],
])('signs of an American keyboard are called what stands on a %s one', (_, keys, names) => {
  const parts = keys.split(' ');
  // Even places hold codes and the next ones what they type; odd places add nothing.
  const layout = parts.flatMap((code, at): [string, string][] => (at % 2 ? [] : [[code, parts[at + 1]!]]));
  // On the German keyboard both `+` and `´` lie on keys named `=`, and `+` stays. Its Slash key
  // types `-`, which is a sign of that keyboard itself and so gets no entry.
  expect(signsOnKeys(layout)).toEqual(names);
});
