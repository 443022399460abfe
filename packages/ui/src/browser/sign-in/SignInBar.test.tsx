/*
 * One sign-in is played through twice for each site: the first attempt fails and must leave the
 * bar in place, the second succeeds and must remove it and open the next address. Promises that
 * the test settles itself stand for Chrome, so every stage can be observed.
 */
import type { ChromeLoginResult } from '@lumivane/core/channels';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { SignInBar } from './SignInBar.tsx';

it.each([
  ['https://x.com/i/flow/login', { site: 'x' }, 'https://x.com/home'],
  [
    'https://accounts.google.com/?continue=https://mail.test/',
    { add: false, continueUrl: 'https://mail.test/' },
    'https://mail.test/',
  ],
])('on %s shows how a sign-in goes, stays after a failure, and goes on after success', async (url, options, next) => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  // `chromeLogin` reads this variable when it is called, so assigning a new promise prepares the
  // next attempt.
  let login = Promise.withResolvers<ChromeLoginResult>();
  let tell = (_status: string) => {};
  const extensions = {
    siteSignedIn: async () => false,
    googleSignedIn: async () => false,
    chromeLogin: vi.fn(() => login.promise),
    onChromeLoginStatus(listener: typeof tell) {
      tell = listener;
      return () => {};
    },
  };
  useAppStore.setState({ platform: { extensions } } as never);
  const open = vi.fn();
  const box = document.createElement('div');
  const click = () => act(async () => box.querySelector('button')!.click());
  const root = createRoot(box);
  await act(async () => root.render(<SignInBar url={url} loading={false} open={open} />));

  await click();
  await act(async () => tell('opened'));
  // The status and the button label run together because `textContent` joins them without a space.
  expect(box.textContent).toBe('opened等待登录…');
  await act(async () => login.reject(new Error('closed')));
  expect(box.textContent).toBe('closed用 Chrome 登录');

  login = Promise.withResolvers();
  await click();
  await act(async () => login.resolve({ ok: true, cookies: 1 }));
  expect(extensions.chromeLogin).toHaveBeenLastCalledWith(options);
  // One call in total shows that the failed attempt opened nothing.
  expect([box.textContent, open.mock.calls]).toEqual(['', [[next]]]);
  act(() => root.unmount());
});
