/*
 * The real pipeline runs here against a fake phone bridge placed in the app store, with IndexedDB
 * kept in memory. Whether that bridge has `adblockCompile` decides which path a test takes:
 * compiled lists with ids, or one cached rule set. The last test renders the settings section and
 * watches the text of a running update and the toast of a failed one.
 */
import 'fake-indexeddb/auto';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { AdblockBridge, Platform } from '../../kit/platform/index.ts';
import { PhoneAdblockSection } from '../extensions/index.ts';
import { phoneAdblock, useAdblockWork } from './index.ts';

const LIST = '[Adblock Plus 2.0]\n||ads.com^\n##.广告\n';
/**
 * `btoa` takes only characters up to U+00FF, so the text is first turned into one character per
 * UTF-8 byte: "广" becomes the three bytes E5 B9 BF.
 */
const answer = (text: string, status = 200) => ({ status, body64: btoa(unescape(encodeURIComponent(text))) });

function phone(own: Omit<AdblockBridge, 'request'> = {}) {
  const bridge = {
    request: vi.fn<NonNullable<AdblockBridge['request']>>(async () => answer(LIST)),
    adblockApply: vi.fn(async () => ({})),
    ...own,
  };
  useAppStore.setState({ platform: { shell: 'mobile', adblock: bridge } as unknown as Platform });
  return bridge;
}

// Hoisted above the imports, so the flag is set before any React module is evaluated.
vi.hoisted(() => vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true));
beforeEach(() => localStorage.removeItem('kq:phone-adblock'));

it('compiles, applies and prunes the lists of an iPhone, and keeps the old ones when a download fails', async () => {
  const compiled: string[] = [];
  const bridge = phone({
    adblockCompile: async (id) => void compiled.push(id),
    adblockPrune: vi.fn(async () => Promise.reject(new Error('busy'))),
  });
  // The first call marks itself busy before it awaits anything, so the second returns at once.
  // That is why three requests are expected below and not six.
  const [state] = await Promise.all([phoneAdblock.update(), phoneAdblock.update()]);
  expect(state).toMatchObject({ on: true, ready: true, updatedAt: expect.any(Number) });
  expect(bridge.request).toHaveBeenCalledTimes(3);
  expect(compiled).toEqual([expect.stringMatching(/^jx-ab-[0-9a-z]+-0$/), expect.stringMatching(/-1$/)]);
  expect(bridge.adblockApply).toHaveBeenLastCalledWith(true, { ids: compiled });
  expect(bridge.adblockPrune).toHaveBeenCalledWith(compiled);

  // The second answer has status 200 but holds a login page, which must count as a failed download
  // too. Only the first request of each update gets the bad answer, so the error names EasyList.
  for (const bad of [answer(LIST, 404), answer('<html>Log in</html>')]) {
    bridge.request.mockResolvedValueOnce(bad);
    await expect(phoneAdblock.update()).rejects.toThrow(`EasyList 下载失败（${bad.status}）`);
  }
  expect(useAdblockWork.getState().busy).toBeUndefined();
  expect(await phoneAdblock.get()).toEqual(state);
  await phoneAdblock.set(false);
  expect(bridge.adblockApply).toHaveBeenLastCalledWith(false, { ids: compiled });
});

it('gives an Android phone its rules from the cache, and downloads them only once', async () => {
  const bridge = phone();
  const data = expect.objectContaining({ hosts: expect.objectContaining({ any: ['ads.com'] }) });
  await phoneAdblock.set(false);
  // Switching off needs no rules, so nothing is fetched. The first switch to on finds an empty
  // cache and fetches three lists; the last one reads the cache and leaves the count at three.
  expect(bridge.request).not.toHaveBeenCalled();
  await phoneAdblock.set(true);
  await phoneAdblock.set(false);
  expect(bridge.adblockApply).toHaveBeenLastCalledWith(false, {});
  await phoneAdblock.set(true);
  expect(bridge.adblockApply).toHaveBeenLastCalledWith(true, { data });
  expect(bridge.request).toHaveBeenCalledTimes(3);
});

it('shows in the settings what an update does', async () => {
  // The reply is held back so that the busy text can be seen before the download fails.
  const replies = Promise.withResolvers<ReturnType<typeof answer>>();
  phone().request.mockReturnValue(replies.promise);
  const place = document.createElement('div');
  const root = createRoot(place);
  await act(async () => root.render(<PhoneAdblockSection />));
  expect(place.textContent).toContain('规则更新于');
  await act(async () => place.querySelector('button')!.click());
  expect(place.textContent).toContain('正在下载规则…');
  await act(async () => replies.resolve(answer('', 503)));
  await vi.waitFor(() => expect(useAppStore.getState().toast).toMatchObject({ text: 'EasyList 下载失败（503）' }));
  root.unmount();
});
