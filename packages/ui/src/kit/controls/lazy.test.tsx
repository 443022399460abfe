/*
 * Checks that code loaded on demand outlasts failed downloads, and what a pane shows meanwhile.
 * The `remote` class on the root element makes the loader act as on a phone, so the tests that set
 * it take it off again. The first test waits in real time, the others move a fake clock.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import { lazy, loadPatiently, PaneWaiting } from './index.ts';

it('shows a view also when a file of it fails to load at first', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const load = vi.fn(async () => ({ default: () => 'here' }));
  // The wording matters: an error that doesn't match the loader's pattern is thrown on at once,
  // without a second try.
  load.mockRejectedValueOnce(new Error('Unable to preload CSS for /assets/a.css'));
  const addStyles = () =>
    document.head.appendChild(Object.assign(document.createElement('link'), { rel: 'stylesheet' }));
  const [broken, onItsWay] = [addStyles(), addStyles()];
  // This event doesn't bubble, but the loader's capturing listener on the document hears it.
  broken.dispatchEvent(new Event('error'));
  const View = lazy(load);
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(<View />));
  await act(() => vi.waitFor(() => expect(load).toHaveBeenCalledTimes(2), 3000));
  expect(place.textContent).toBe('here');
  // The failed link gave way to a copy of itself; the other one stayed in place.
  expect([broken.isConnected, onItsWay.isConnected]).toEqual([false, true]);
  act(() => root.unmount());
});

it('lets a phone wait for its line, however often a file fails meanwhile', async () => {
  vi.useFakeTimers();
  document.documentElement.classList.add('remote');
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
    document.documentElement.classList.remove('remote');
  });
  let isDown = true;
  const reach = async (result: string) => {
    if (isDown) throw new Error(`Failed to fetch dynamically imported module: ${result}`);
    return result;
  };
  vi.stubGlobal('fetch', () => reach('any answer'));
  const loaded = loadPatiently(() => reach('here'));
  // The load fails at 0 ms, and from 500 ms on a probe fails every 2000. The next is due at
  // 100,500, within the 3000 ms that follow.
  await vi.advanceTimersByTimeAsync(100_000);
  isDown = false;
  await vi.advanceTimersByTimeAsync(3000);
  expect(await loaded).toBe('here');
});

it.each([
  ['a phone, which may have no line,', ['remote'], '正在等电脑传来这一页…'],
  ['a window', [], ''],
])('says why a pane stays empty on %s', async (_, classes, expected) => {
  vi.useFakeTimers();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  document.documentElement.classList.add(...classes);
  const place = document.createElement('div');
  const root = createRoot(place);
  onTestFinished(() => {
    act(() => root.unmount());
    vi.useRealTimers();
    document.documentElement.classList.remove('remote');
  });
  act(() => root.render(<PaneWaiting />));
  expect(place.textContent).toBe('');
  await act(() => vi.advanceTimersByTimeAsync(3000));
  expect(place.textContent).toBe(expected);
});
