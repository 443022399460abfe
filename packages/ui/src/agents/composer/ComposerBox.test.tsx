/*
 * Tests the composer box as mounted in a real document: when it takes the keyboard, what becomes
 * of a message that comes back, and how Shift+Tab walks through the permission levels. The tests
 * share one page, one app store and one session key, so each mounts its own box with `showBox` and
 * unmounts it. They act through DOM events and the session store, and read the result from there.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { patchSession, sessionOf } from '../chat/index.ts';
import { ComposerBox } from './ComposerBox.tsx';
import { draftOf, setDraftText } from './drafts.ts';
import { focusComposer } from './index.ts';
import { cyclePerm } from './PermPicker.tsx';

const key = '.vibe::a';

async function showBox() {
  // React looks for this global flag before it accepts `act` without warnings.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  useAppStore.setState({ platform: { agent: {} } as Platform });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  // The async form also lets effects and the promises they start settle before the test goes on.
  await act(async () =>
    root.render(<ComposerBox sessionKey={key} placeholder="" suggestions={[]} onPick={() => {}} onSend={() => {}} />),
  );
  return root;
}

it('takes the keyboard when asked, but leaves the selection of who writes there already', async () => {
  setDraftText(key, 'taken back');
  const root = await showBox();
  const box = document.querySelector('textarea')!;
  const selected = () => [document.activeElement === box, box.selectionStart, box.selectionEnd];
  await act(async () => focusComposer(key));
  // "taken back" has 10 characters, so the caret stands at its end with nothing selected.
  expect(selected()).toEqual([true, 10, 10]);
  box.select();
  await act(async () => focusComposer(key));
  // The second request finds the box focused already and must leave the selection from 0 to 10
  // alone.
  expect(selected()).toEqual([true, 0, 10]);
  // Without this the next test's `querySelector('textarea')` would find this box first.
  act(() => root.unmount());
});

it('takes the keyboard late only from a field in which nobody has written since the last command', async () => {
  const root = await showBox();
  const search = document.body.appendChild(document.createElement('input'));
  search.focus();
  // Counts as writing in the search field, so the request that follows is refused; the Enter
  // further down ends that state.
  search.dispatchEvent(new InputEvent('input', { bubbles: true }));
  await act(async () => focusComposer(key));
  expect(document.activeElement).toBe(search);
  search.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await act(async () => focusComposer(key));
  expect(document.activeElement).toBe(document.querySelector('textarea'));
  // An editable text with a link in it: a press on the text keeps the keyboard there, a press on
  // the `data-target` element gives it up to the composer.
  const note = document.body.appendChild(document.createElement('div'));
  note.innerHTML = '<div contenteditable="true" tabindex="0">See <span data-target="Plan">Plan</span></div>';
  for (const [pressed, keeps] of [
    ['[contenteditable]', true],
    ['[data-target]', false],
  ] as const) {
    const text = note.querySelector<HTMLElement>('[contenteditable]')!;
    text.focus();
    note.querySelector(pressed)!.dispatchEvent(new Event('pointerdown', { bubbles: true }));
    await act(async () => focusComposer(key));
    expect(document.activeElement === text).toBe(keeps);
  }
  act(() => root.unmount());
});

it('keeps what comes back to a conversation that shows nowhere, as it keeps any draft', async () => {
  const root = await showBox();
  // Unmounted before the message comes back, so no box is on the page to take it.
  act(() => root.unmount());
  const other = '.vibe::b';
  patchSession(other, { loaded: true, created: 'then', restore: 'never sent' });
  await vi.waitFor(() => expect(draftOf(other).text).toBe('never sent'));
  // The spread copies the stored entries, so the text is found without knowing under which key it
  // was saved.
  expect(Object.values({ ...localStorage }).join()).toContain('never sent');
});

it('never reaches the level that asks nothing by Shift+Tab, and tells each change', async () => {
  const root = await showBox();
  // Whatever method is asked for, this agent has one that resolves to null, so a change of level
  // never fails here.
  const agent = new Proxy({}, { get: () => async () => null });
  const told: string[] = [];
  useAppStore.setState({ platform: { agent } as Platform, showToast: (text) => told.push(text) });
  const box = document.querySelector('textarea')!;
  const press = async () => {
    const event = new KeyboardEvent('keydown', { key: 'Tab', shiftKey: true, bubbles: true, cancelable: true });
    await act(async () => void box.dispatchEvent(event));
    return sessionOf(key).perm;
  };
  patchSession(key, { loaded: true, perm: 'manual' });
  // The presses run in order, each from the level the last one left: four steps lead round to
  // "manual" again without touching "bypass".
  expect([await press(), await press(), await press(), await press()]).toEqual(['edits', 'plan', 'auto', 'manual']);
  expect(told).toEqual(['接受编辑', '计划', '自动', '手动'].map((level) => `权限改为「${level}」`));
  patchSession(key, { perm: 'bypass' });
  // From "bypass", which is outside that round, a press leads back into it at "auto".
  expect(await press()).toBe('auto');
  patchSession(key, { perm: 'edits' });
  // With `false` for planning, "edits" steps over "plan" straight to "auto".
  cyclePerm(key, false);
  expect(sessionOf(key).perm).toBe('auto');
  act(() => root.unmount());
});
