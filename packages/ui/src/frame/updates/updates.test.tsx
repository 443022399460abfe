/*
 * Exercises the update banner and the update section side by side, over a fake platform updater
 * whose answers live in module variables. The setup resets the store and those variables, mounts
 * both components in one element and runs a first check, so a test begins with 0.2.0 already on
 * offer. Tests then swap `info` and check again, click buttons by label, and read the banner's
 * text, the `done` log or the captured `report` handler.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { Platform } from '../../kit/platform/index.ts';
import { useAppStore } from '../app/index.ts';
import { UpdateBanner } from './UpdateBanner.tsx';
import { UpdateSection } from './UpdateSection.tsx';
import { checkForUpdate, useUpdateStore } from './update-store.ts';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

const start = useUpdateStore.getInitialState();
let info: object;
let done: string[];
let install: PromiseWithResolvers<void>;
let report: ((got: number, total: number) => void) | null;
let place: HTMLElement;

const updater = {
  check: async () => info,
  looks: async () => true,
  page: async () => void done.push('page'),
  // The download stays pending until a test settles the shared promise, which leaves time to send
  // progress in between.
  install: (commit = '') => {
    done.push(`install ${commit}`);
    return install.promise;
  },
  // Unsubscribing sets `report` back to null, so a test can tell that the listener was removed
  // after a failure.
  onProgress: (handler: typeof report) => {
    report = handler;
    return () => {
      report = null;
    };
  },
};
useAppStore.setState({ platform: { shell: 'desktop', updater } as unknown as Platform });

/**
 * Undefined while no banner is shown. The texts of its parts run together: '新版本 0.2.0更新' is the
 * message followed by the button's label.
 */
const banner = () => place.querySelector('.update-banner')?.textContent;
const press = (label: string) =>
  act(async () => {
    const buttons = [...place.querySelectorAll('button')];
    // The section is rendered before the banner, so the last match is the banner's button when
    // both have one with this label. A label that matches nothing clicks nothing, without an
    // error.
    buttons.findLast((button) => [button.textContent, button.title].includes(label))?.click();
  });

beforeEach(async () => {
  localStorage.clear();
  // `true` replaces the whole state instead of merging, so nothing that an earlier test added
  // stays behind.
  useUpdateStore.setState(start, true);
  info = { current: '0.1.0', latest: '0.2.0', newer: true, canInstall: true, size: 2_500_000 };
  done = [];
  install = Promise.withResolvers();
  place = document.createElement('div');
  const root = createRoot(place);
  onTestFinished(() => act(() => root.unmount()));
  await act(async () =>
    root.render(
      <>
        <UpdateSection />
        <UpdateBanner />
      </>,
    ),
  );
  await act(() => checkForUpdate(false));
});

it('shows how far a download is, and offers another try and the page when it fails', async () => {
  expect(banner()).toBe('新版本 0.2.0更新');
  await press('更新');
  act(() => report?.(500_000, 2_500_000));
  expect(banner()).toBe('20%');
  expect(place.textContent).toContain('正在下载 500 kB / 2.5 MB');
  // All bytes have arrived but the install promise is still pending, so the banner must stop
  // showing a percentage.
  act(() => report?.(2_500_000, 2_500_000));
  expect(banner()).toBe('正在安装…');
  // The message has the wrapping that Electron puts around errors of the main process; only the
  // last part may reach the user.
  await act(async () => install.reject(new Error("Error invoking remote method 'update:install': Error: 没能启动")));
  expect([banner(), report]).toEqual(['没能启动去官网下载重试', null]);
});

it('never mentions a skipped version again, but the next one', async () => {
  await press('这个版本不再提示');
  await act(() => checkForUpdate(true));
  expect(banner()).toBeUndefined();
  expect(place.textContent).toContain('有新版本 0.2.0');
  info = { ...info, latest: '0.3.0' };
  await act(() => checkForUpdate(false));
  expect(banner()).toContain('0.3.0');
});

it('leads to the download page where the application can’t replace itself', async () => {
  info = { ...info, latest: '0.4.0', canInstall: false };
  await act(() => checkForUpdate(false));
  await press('下载');
  await press('去官网下载');
  expect(done).toEqual(['page', 'page']);
  vi.spyOn(updater, 'page').mockRejectedValueOnce(new Error('没有网页'));
  await press('下载');
  expect(banner()).toContain('没有网页');
});

it('shows the changes of a clone before the click, and installs just those', async () => {
  info = {
    ...info,
    latest: '0.5.0',
    notes: '1 new change',
    commit: 'c0ffee',
    comparison: 'https://code.example/compare',
  };
  await act(() => checkForUpdate(false));
  expect(banner()).toContain('1 new change查看全部改动');
  // Changed without another check: the click must install the commit whose changes were shown, not
  // the one that the updater would report now.
  info = { ...info, commit: 'decaf' };
  await press('更新');
  expect(done).toEqual(['install c0ffee']);
});
