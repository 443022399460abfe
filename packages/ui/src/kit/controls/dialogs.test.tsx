/*
 * Exercises the dialogs, menus and error boundary in a real document: who gets Escape, Enter and
 * Tab, where the focus goes, and what the callbacks receive. Each test mounts through `show`,
 * which leaves its cleanup in `unmount` for the hook after the test. Small stateful components
 * stand in for callers, because a layer goes away only when its owner stops rendering it.
 */
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ConfirmDialog, ErrorBoundary, MenuLayer, Modal, PopupMenu, PromptDialog, registerLayer } from './index.ts';

// React warns about `act` calls unless this flag is set.
(globalThis as { IS_REACT_ACT_ENVIRONMENT?: boolean }).IS_REACT_ACT_ENVIRONMENT = true;

let unmount: () => void;
const find = <E extends HTMLElement>(selector: string) => document.querySelector<E>(selector) as E;

function show(element: React.ReactNode): void {
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  // Replaced on every call, so a test that shows twice would unmount only its second root.
  unmount = () => act(() => root.unmount());
  act(() => root.render(element));
}

/**
 * The default target is looked up at each call, so successive presses follow the focus as layers
 * close.
 */
const press = (key: string, more: KeyboardEventInit = {}, target: Element = document.activeElement ?? document.body) =>
  act(() => void target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more })));

// Unmounting empties a root but leaves its container in the body, so the containers are cleared
// here.
beforeEach(() => {
  document.body.replaceChildren();
});
afterEach(() => unmount());

/**
 * Opens three layers at once. Each close records its name before removing only that layer, so the
 * record shows the closing order.
 */
function Nest({ onClosed }: { onClosed: (name: string) => void }) {
  const [open, setOpen] = useState(['outer', 'inner', 'menu']);
  const close = (name: string) => () => {
    onClosed(name);
    setOpen((names) => names.filter((other) => other !== name));
  };
  return (
    <>
      {open.includes('outer') && <Modal title="outer" onClose={close('outer')} />}
      {open.includes('inner') && <ConfirmDialog title="inner" message="" ok="ok" onDone={close('inner')} />}
      {open.includes('menu') && (
        <MenuLayer x={0} y={0} onClose={close('menu')}>
          <button type="button">item</button>
        </MenuLayer>
      )}
    </>
  );
}

function Opener() {
  const [open, setOpen] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        open
      </button>
      {open && <PromptDialog title="name" initial="" ok="ok" onDone={() => setOpen(false)} />}
    </>
  );
}

it.each([
  ['a dialog that Enter has answered is not opened again by a second press', 'Enter', true],
  ['a dialog that Escape has closed is opened again by Enter at once', 'Escape', false],
])('%s', (_, key, isIgnored) => {
  show(<Opener />);
  const opener = find('button');
  const pressed = (key: string) => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true });
    act(() => void document.activeElement!.dispatchEvent(event));
    return event;
  };
  opener.focus();
  pressed('Enter');
  // A dispatched keydown doesn't activate a button or submit a form, so the click here and the
  // submit below are made by hand.
  act(() => opener.click());
  pressed(key);
  if (key === 'Enter') act(() => find<HTMLFormElement>('form').requestSubmit());
  expect(document.activeElement).toBe(opener);
  // A prevented default means that the second Enter would not press the focused opener again. Only
  // the Enter row expects that.
  expect(pressed('Enter').defaultPrevented).toBe(isIgnored);
});

describe('layers', () => {
  it('closes only the topmost one by Escape, and none while an input method composes', () => {
    const closed: string[] = [];
    show(<Nest onClosed={(name) => closed.push(name)} />);
    press('Escape', { isComposing: true });
    press('Escape', { keyCode: 229 });
    expect(closed).toEqual([]);
    press('Escape');
    expect(closed).toEqual(['menu']);
    // Pressed outside every dialog, Escape must still reach the topmost layer.
    press('Escape', {}, document.body);
    press('Escape');
    expect(closed).toEqual(['menu', 'inner', 'outer']);
  });

  it('leaves Escape to what used it inside a dialog, and keeps its keys from the view behind', () => {
    const onClose = vi.fn();
    const behind = vi.fn();
    // React events bubble from a portal through the component tree, so this handler would hear the
    // dialog's keys although the dialog lies elsewhere in the document.
    show(
      // biome-ignore lint/a11y/noStaticElementInteractions: stands for a view with keys of its own
      <div onKeyDown={behind}>
        <Modal title="" onClose={onClose}>
          <input onKeyDown={(event) => event.key === 'Escape' && event.preventDefault()} />
        </Modal>
      </div>,
    );
    press('Escape', {}, find('input'));
    press('Backspace', {}, find('input'));
    expect(onClose).not.toHaveBeenCalled();
    expect(behind).not.toHaveBeenCalled();
  });

  it('passes over layers that are not open', () => {
    // Gives the hook after this test a root of its own to unmount.
    show(null);
    const [open, shut] = [vi.fn(), vi.fn()];
    // The shut layer is registered last, so Escape has to pass over it to reach the open one.
    const ends = [registerLayer(null, () => true, open), registerLayer(null, () => false, shut)];
    press('Escape', {}, document.body);
    expect([open.mock.calls.length, shut.mock.calls.length]).toEqual([1, 0]);
    // These layers belong to no component, so unmounting wouldn't remove them and they could take
    // Escape in later tests.
    for (const end of ends) end();
  });
});

/**
 * The menu calls `onClose` before `run`, so `at` is set to null and then to 'question'. The last
 * update wins; in the reverse order the question would never appear.
 */
function Question() {
  const [at, setAt] = useState<'menu' | 'question' | null>(null);
  return (
    <>
      <button type="button" id="opener" onClick={() => setAt('menu')} />
      {at === 'menu' && (
        <PopupMenu
          x={0}
          y={0}
          onClose={() => setAt(null)}
          items={[{ id: 'a', label: '', run: () => setAt('question') }]}
        />
      )}
      {at === 'question' && <ConfirmDialog title="" message="" ok="ok" onDone={() => setAt(null)} />}
    </>
  );
}

it('lets Enter confirm a question that a menu asked, and then gives the focus back to where the menu was opened', () => {
  show(<Question />);
  find('#opener').focus();
  act(() => find('#opener').click());
  act(() => find('.menu-item').click());
  // The confirming button holds the focus, which is what lets Enter answer.
  expect(document.activeElement?.textContent).toBe('ok');
  press('Escape');
  expect(document.activeElement).toBe(find('#opener'));
});

it('closes a menu with Tab, and gives the focus back', () => {
  show(<Question />);
  find('#opener').focus();
  act(() => find('#opener').click());
  press('Tab');
  expect(find('.menu')).toBeNull();
  expect(document.activeElement).toBe(find('#opener'));
});

describe('PromptDialog', () => {
  const answer = (text: string) => {
    const onDone = vi.fn();
    show(<PromptDialog title="" initial="old" ok="ok" onDone={onDone} />);
    expect(document.activeElement).toBe(find('input'));
    // The field is uncontrolled and the form reads its value on submit, so setting it directly is
    // enough.
    find<HTMLInputElement>('input').value = text;
    act(() => find('button[type=submit]').click());
    return onDone.mock.calls;
  };
  it('gives the trimmed text', () => expect(answer(' new ')).toEqual([['new']]));
  it('gives null for blanks', () => expect(answer('  ')).toEqual([[null]]));
});

/**
 * Reads a mutable object while rendering, so a test can repair it without passing new props.
 */
function Panel({ state }: { state: { broken: boolean } }) {
  if (state.broken) throw new Error('out of order');
  return <p>fine</p>;
}

describe('ErrorBoundary', () => {
  it('shows one panel’s failure in its place, and tries again', () => {
    // Keeps the expected error out of the test output while recording the calls for the check
    // below.
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    const state = { broken: true };
    show(
      <>
        <ErrorBoundary label="阅读器">
          <Panel state={state} />
        </ErrorBoundary>
        <p id="other">other</p>
      </>,
    );
    const box = find('[data-crashed="阅读器"]');
    expect(box.textContent).toContain('阅读器出了点问题');
    expect(box.textContent).toContain('out of order');
    expect(find('#other')).toBeTruthy();
    expect(logged.mock.calls.some(([first]) => first === '[阅读器]')).toBe(true);
    // Repaired before the retry, since rendering again would otherwise throw again.
    state.broken = false;
    act(() => box.querySelector('button')?.click());
    // The panel stands before `#other`, so the first paragraph found is the recovered one.
    expect(find('p').textContent).toBe('fine');
    logged.mockRestore();
  });
});
