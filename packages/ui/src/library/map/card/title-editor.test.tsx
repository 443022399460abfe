/*
 * Mounts the title editor inside a small parent, drives it with DOM events and checks which titles
 * reach `onDone` and `onRest`. The parent hands a rested title back as `initial`, which closes the
 * loop that merging and taking back depend on. `edit` leaves its root to `afterEach` for
 * unmounting, so a test mounts one editor at most.
 */
import { setLang } from '@lumivane/core/i18n';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { NodeTitleEditor } from './NodeTitleEditor.tsx';

(globalThis as { IS_REACT_ACT_ENVIRONMENT?: boolean }).IS_REACT_ACT_ENVIRONMENT = true;

let unmount = () => {};
const done = vi.fn();
const rested = vi.fn();
/**
 * Set anew on each render of `Card`; call it inside `act`, and only after `edit`.
 */
let changeTitle: (title: string) => void;

function Card({ title }: { title: string }) {
  const [initial, setTitle] = useState(title);
  changeTitle = setTitle;
  const rest = (next: string) => {
    rested(next);
    setTitle(next);
  };
  return <NodeTitleEditor card="Book/a" initial={initial} onDone={done} onRest={rest} />;
}
/**
 * Hears the keys that bubble past the editor, as the canvas would.
 */
const outside = vi.fn();

function edit(initial: string): HTMLInputElement {
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  unmount = () => act(() => root.unmount());
  act(() =>
    root.render(
      // biome-ignore lint/a11y/noStaticElementInteractions: stands for the canvas
      <div onKeyDown={outside}>
        <Card title={initial} />
      </div>,
    ),
  );
  return place.querySelector('input') as HTMLInputElement;
}
const press = (field: HTMLInputElement, key: string, more: KeyboardEventInit = {}) =>
  act(() => void field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, ...more })));

beforeEach(() => {
  // Answers as a device that can hover, so the editor selects the whole title on focus.
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  vi.clearAllMocks();
});
afterEach(() => {
  unmount();
  vi.useRealTimers();
  setLang('zh');
});

describe('NodeTitleEditor', () => {
  it.each([
    ['新主题', '', 'Enter', null],
    ['New card', '', 'Enter', null],
    ['新主题', ' 纸 ', 'Enter', '纸'],
    ['纸', '', 'Enter', ''],
    ['纸', '墨', 'Escape', null],
    ['新主题', '墨', 'Escape', '墨'],
    ['纸', '墨', 'blur', '墨'],
  ])('%s, then "%s" and %s', (initial, typed, key, result) => {
    // The interface is English while some titles are Chinese: a placeholder must be known whatever
    // language is set.
    setLang('en');
    const field = edit(initial);
    expect(document.activeElement).toBe(field);
    // Placeholders start as an empty field; other titles stand in it as they are.
    expect(field.value).toBe(result === null && key === 'Enter' ? '' : initial === '新主题' ? '' : initial);
    field.value = typed;
    if (key === 'blur') act(() => field.blur());
    else press(field, key);
    // The parent keeps the editor mounted after `onDone`, so this blur ends it a second time and
    // must not report again.
    act(() => field.blur());
    expect(done).toHaveBeenCalledExactlyOnceWith(result);
    expect(outside).not.toHaveBeenCalled();
  });

  it('saves the title whenever the typing rests, and takes that back on Escape', () => {
    vi.useFakeTimers();
    const field = edit('墨');
    field.value = ' 纸 ';
    act(() => void field.dispatchEvent(new Event('input', { bubbles: true })));
    act(() => void vi.advanceTimersByTime(5000));
    expect(rested).toHaveBeenCalledExactlyOnceWith('纸');
    expect(done).not.toHaveBeenCalled();
    // By now '纸' is both the last saved text and `initial`, so nobody else has changed it and
    // Escape gives back the former '墨'.
    press(field, 'Escape');
    expect(done).toHaveBeenCalledExactlyOnceWith('墨');
  });

  it('goes on after a look at another window', () => {
    const field = edit('纸');
    field.value = '纸与';
    // The event is only dispatched, so the field stays the active element, as when the whole
    // window loses focus.
    act(() => void field.dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
    expect(rested).toHaveBeenCalledExactlyOnceWith('纸与');
    expect(done).not.toHaveBeenCalled();
  });

  it.each([
    ['', 'Escape', null],
    ['', 'Enter', null],
    ['Old red fox', 'Escape', null],
    ['Old red fox', 'Enter', null],
    ['Old red fox runs', 'Enter', 'Young red fox runs'],
  ])('leaves what others make of the title: after "%s" and %s', (typed, key, result) => {
    vi.useFakeTimers();
    const field = edit('Old fox');
    if (typed) {
      field.value = 'Old red fox';
      act(() => void field.dispatchEvent(new Event('input', { bubbles: true })));
      act(() => void vi.advanceTimersByTime(5000));
      field.value = typed;
    }
    // Somebody else's change comes after the save. Escape no longer takes anything back, as
    // `initial` isn't what was saved; Enter on unchanged text gives null. Only ' runs', typed
    // since 'Old red fox' was saved, is merged into 'Young red fox'.
    act(() => changeTitle('Young red fox'));
    press(field, key);
    expect(done).toHaveBeenCalledExactlyOnceWith(result);
  });

  it.each(['Enter', 'Tab'])('stays open while the %s that has opened it is still held', (key) => {
    // Without `cancelable`, `defaultPrevented` would stay false whatever the editor does.
    const held = new KeyboardEvent('keydown', { key, repeat: true, bubbles: true, cancelable: true });
    const field = edit('新主题');
    act(() => void field.dispatchEvent(held));
    expect(held.defaultPrevented).toBe(true);
    expect(done).not.toHaveBeenCalled();
  });

  it('goes on while an input method composes', () => {
    const field = edit('纸');
    press(field, 'Enter', { isComposing: true });
    // Key code 229 marks a key that an input method handles, even when `isComposing` is not set.
    press(field, 'Enter', { keyCode: 229 });
    expect(done).not.toHaveBeenCalled();
  });
});
