/*
 * Checks which protocol events the input functions send, and which keys count as pasting. A fake
 * guest records the parameters of each command instead of passing them to a page.
 */
import type { Guest } from '@lumivane/runtime/guests';
import { expect, it } from 'vitest';
import { cdpInput, hostPaste } from './input.ts';

function recorded() {
  const sent: Record<string, unknown>[] = [];
  const guest = { isDestroyed: () => false, send: async (_: string, params: (typeof sent)[0]) => sent.push(params) };
  // Fields that an event lacks are left out, while a 0 stays visible.
  const lines = (...fields: string[]) => sent.map((event) => fields.flatMap((field) => event[field] ?? []).join(' '));
  return { input: cdpInput(guest as unknown as Guest), lines };
}

// A modifier's own release no longer carries its bit, hence the final 0. Alt+a is a raw press
// without text, as a chord with Alt must not type.
it.each([
  ['Tab', ['shift'], ['rawKeyDown Shift 8', 'rawKeyDown Tab 8', 'keyUp Tab 8', 'keyUp Shift 0']],
  ['a', ['alt'], ['rawKeyDown Alt 1', 'rawKeyDown a 1', 'keyUp a 1', 'keyUp Alt 0']],
  ['Enter', [], ['keyDown Enter 0 \r', 'keyUp Enter 0']],
  ['Down', [], ['rawKeyDown ArrowDown 0', 'keyUp ArrowDown 0']],
] as const)('presses %s inside %j', async (key, mods, events) => {
  const { input, lines } = recorded();
  await input.key(key, [...mods]);
  expect(lines('type', 'key', 'modifiers', 'text')).toEqual(events);
});

// The right button is never released here. The click clears it, so its first move reports no
// button instead of going on with the drag.
it('drags with the held button, which a click lets go', async () => {
  const { input, lines } = recorded();
  await input.mouse({ kind: 'down', x: 0, y: 0, button: 'right' });
  await input.mouse({ kind: 'move', x: 1, y: 1 });
  await input.click(2, 2);
  expect(lines('type', 'button', 'buttons')).toEqual([
    ...['mousePressed right 2', 'mouseMoved right 2'],
    ...['mouseMoved none 0', 'mousePressed left 1', 'mouseReleased left 0'],
  ]);
});

it.each([
  ['V', ['control', 'shift'], 'win32', true],
  ['Insert', ['shift'], 'linux', true],
  ['v', ['meta'], 'darwin', false],
  ['v', [], 'linux', false],
] as const)('%s with %j on %s pastes the host’s clipboard: %s', (key, mods, platform, pastes) =>
  expect(hostPaste(key, undefined, [...mods], platform)).toBe(pastes),
);

// The semicolon gets its own code, 186, although it sits on KeyZ. The Cyrillic letter is no such
// sign and takes the code of its place, Z = 90.
it('takes no sign for the letter that Americans have in its place: Ctrl+; would undo on a Dvorak keyboard', async () => {
  const { input, lines } = recorded();
  for (const key of [';', 'я']) await input.keyEvent({ kind: 'down', key, code: 'KeyZ', mods: ['control'] });
  expect(lines('windowsVirtualKeyCode')).toEqual(['186', '90']);
});
