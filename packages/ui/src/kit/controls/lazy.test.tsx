import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { lazy } from './index.ts';

it('shows a view also when a file of it fails to load at first', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const load = vi.fn(async () => ({ default: () => 'here' }));
  load.mockRejectedValueOnce(new Error('Unable to preload CSS for /assets/a.css'));
  const addStyles = () =>
    document.head.appendChild(Object.assign(document.createElement('link'), { rel: 'stylesheet' }));
  const [broken, onItsWay] = [addStyles(), addStyles()];
  broken.dispatchEvent(new Event('error'));
  const View = lazy(load);
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(<View />));
  await act(() => vi.waitFor(() => expect(load).toHaveBeenCalledTimes(2), 3000));
  expect(place.textContent).toBe('here');
  expect([broken.isConnected, onItsWay.isConnected]).toEqual([false, true]);
  act(() => root.unmount());
});
