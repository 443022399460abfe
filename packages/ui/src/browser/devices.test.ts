import { afterEach, beforeEach, expect, it, vi } from 'vitest';

const DAY = 86_400_000;
const NOW = new Date(2026, 2, 10, 0, 1).getTime();
const files = new Map<string, string>();
let writes = 0;
/** No file can be read. */
let isAway = false;

/** A new page; with `device`, on a computer whose storage is still empty. */
async function openWindow(device?: string) {
  vi.resetModules();
  if (device) {
    localStorage.clear();
    localStorage.setItem('kq:browser-device', JSON.stringify(device));
  }
  const fs = {
    list: async () => [...files.keys()].map((path) => ({ name: path.split('/')[1] })),
    readText: async (path: string) => (isAway ? null : files.get(path)),
    writeText: async (path: string, text: string, expected: string | null) =>
      (files.get(path) ?? null) === expected && files.set(path, text) && writes++,
  };
  const ignore = () => () => {};
  let count = 0;
  const guests = {
    onNews: ignore,
    onFrame: ignore,
    open: async () => ++count,
    order: async () => {},
    selection: async () => ` a\n ${'b'.repeat(3000)}`,
  };
  const { useAppStore, useLibraryFolder } = await import('../frame/app/index.ts');
  useAppStore.setState({ vault: {}, platform: { fs, guests }, mode: 'browser' } as never);
  return {
    ...(await import('./bookmarks/bookmarks.ts')),
    ...(await import('./bookmarks/quick-sites.ts')),
    ...(await import('./history/history.ts')),
    ...(await import('./history/suggest.ts')),
    ...(await import('./history/day-label.ts')),
    ...(await import('./tabs/shared-groups.ts')),
    ...(await import('./tabs/index.ts')),
    useAppStore,
    useLibraryFolder,
  };
}

const site = (name: string) => ({ url: `https://${name}.test/`, title: name });
const put = (name: string, content: object) => files.set(`.browser/${name}.json`, JSON.stringify(content));
const read = (name: string) => JSON.parse(files.get(`.browser/${name}.json`)!);
const titles = (list: { title: string }[]) => list.map(({ title }) => title).join('');

beforeEach(() => {
  files.clear();
  vi.useFakeTimers({ now: NOW, toFake: ['Date', 'setTimeout', 'clearTimeout'] });
});
afterEach(() => void vi.useRealTimers());

it('carries bookmarks, their order, deletions and favourite sites between devices', async () => {
  const a = await openWindow('a');
  expect(a.addBookmarks([site('x'), site('y'), site('x'), site('z'), { url: 'file:///a', title: '' }])).toEqual({
    added: 3,
    skipped: 2,
  });
  await a.syncBookmarks();
  expect(read('bookmarks-a').items.map(({ added }: { added: number }) => NOW - added)).toEqual([0, 1, 2]);
  expect(read('bookmarks-a').quick).toBeUndefined();

  // Its clock is behind.
  vi.setSystemTime(NOW - DAY / 2);
  files.set('.browser/bookmarks-broken.json', '{');
  const b = await openWindow('b');
  await b.syncBookmarks();
  b.removeBookmark(site('y').url);
  b.moveBookmark(site('z').url, -1);
  b.addBookmarks([site('w')]);
  b.setQuickSites([{ name: 'q', url: site('q').url }]);
  await b.syncBookmarks();

  await a.syncBookmarks();
  expect(titles(a.bookmarks().sort((x, y) => x.o! - y.o!))).toBe('zxw');
  expect(read('bookmarks-a')).toEqual({ ...read('bookmarks-b'), device: 'a' });
  expect(read('bookmarks-a')).toMatchObject({ sort: { v: 'custom' }, quick: { v: [{ name: 'q' }] } });
  const before = writes;
  await Promise.all([a.syncBookmarks(), b.syncBookmarks()]);
  expect(writes).toBe(before);

  a.addBookmarks([site('y')]);
  await a.syncBookmarks();
  await b.syncBookmarks();
  expect(titles(b.bookmarks())).toContain('y');
});

it('removes and clears visits on every device, and suggests by bookmark, age and beginning', async () => {
  const visits = [7, 7.000001, 7.000002].map((age) => ({
    url: 'https://www.abc.test/',
    title: 'old',
    t: NOW - age * DAY,
  }));
  put('history-b', {
    visits: [...visits, { url: 'javascript:abc', t: NOW }],
    gone: [{ url: site('x').url, t: NOW - 200 * DAY }],
  });
  const a = await openWindow('a');
  a.recordVisit('https://me:secret@x.test/abc');
  a.addBookmarks([{ url: site('y').url, title: 'ABC' }]);
  await a.syncHistory();
  expect(a.suggestUrls(' Abc').map(({ url, w }) => [url, Math.round(w)])).toEqual([
    [site('y').url, 1000],
    ['https://www.abc.test/', 30],
    ['https://x.test/abc', 10],
  ]);
  expect(read('history-a')).toMatchObject({ visits: [{ url: 'https://x.test/abc' }], gone: [] });

  a.removeVisit(visits[0]!);
  put('history-c', { clears: [{ since: NOW - 1000, at: NOW }] });
  await a.syncHistory();
  await a.syncHistory();
  expect(a.allVisits()).toEqual(visits.slice(1));
  expect(read('history-a')).toMatchObject({ visits: [], gone: [{ t: visits[0]!.t }], clears: [{ at: NOW }] });
  // A clock without its battery.
  vi.setSystemTime(NOW + 1500 * DAY);
  await a.syncHistory();
  expect(a.allVisits()).toEqual(visits.slice(1));
  expect(read('history-a')).toMatchObject({ gone: [{ t: visits[0]!.t }], clears: [{ at: NOW }] });
  vi.setSystemTime(NOW);
  expect([NOW, NOW - 120_000, new Date(2025, 11, 28).getTime()].map(a.dayLabel)).toEqual([
    '今天',
    '昨天',
    '12 月 28 日（2025） 星期日',
  ]);
});

it('keeps a pinned group after its tabs have closed, and never undoes another device’s edit', async () => {
  const a = await openWindow('a');
  const [first, second] = ['x', 'y'].map((name) => a.openTab(site(name).url, { title: name })) as [string, string];
  const id = a.groupTab(first);
  a.setTabGroup(second, id);
  a.pinGroup(id, true);
  a.closeGroup(id);
  await a.syncTabGroups();
  const [shared] = read('tab-groups-a').items;
  expect([a.useTabs.getState().groups, titles(shared.tabs)]).toEqual([[], 'xy']);

  a.openTabGroup(shared);
  a.openTabGroup(shared);
  expect(a.useTabs.getState().tabs.map(({ title }) => title)).toEqual(['x', 'y']);

  const edited = { ...shared, name: 'B', tabs: [site('z')], changed: shared.changed + 5 };
  put('tab-groups-b', { items: [edited, { id: 'old', del: true, changed: 1 }] });
  await a.syncTabGroups();
  vi.setSystemTime(NOW + 60_000);
  a.patchTab(a.activeTab().id, { title: '(1) x' });
  a.openTab();
  await a.syncTabGroups();
  expect(read('tab-groups-a').items).toEqual([edited]);
  expect(a.useTabs.getState().groups).toMatchObject([{ name: 'B', fixed: true }]);

  put('tab-groups-b', { items: [{ id, del: true, changed: edited.changed + 1 }] });
  await a.syncTabGroups();
  expect(a.useTabs.getState().groups).toMatchObject([{ fixed: false }]);
});

it('gives a library only what was done while it was open, and takes nothing from it into another', async () => {
  const own = await openWindow('a');
  own.useLibraryFolder.setState({ path: '/own' });
  own.recordVisit(site('private').url);
  own.addBookmarks([site('x')]);
  const id = own.groupTab(own.openTab(site('x').url, { title: 'x' }));
  own.pinGroup(id, true);
  await Promise.all([own.syncHistory(), own.syncBookmarks(), own.syncTabGroups()]);
  const kept = new Map(files);

  files.clear();
  const AHEAD = NOW + 2 * DAY;
  put('history-s', { clears: [{ since: 0, at: AHEAD }], visits: [{ ...site('s'), t: NOW - 1 }] });
  put('bookmarks-s', {
    items: [site('x'), site('y')].map((one) => ({ ...one, del: true, changed: 1e300 })),
    quick: { v: [{ name: 'bank', url: 'javascript:1' }], changed: NOW },
    sort: { v: 'name', changed: AHEAD },
  });
  put('tab-groups-s', { items: [{ id, del: true, changed: AHEAD }] });
  own.useLibraryFolder.setState({ path: '/strange' });
  own.recordVisit(site('here').url);
  await Promise.all([own.syncHistory(), own.syncBookmarks(), own.syncTabGroups()]);
  expect([read('history-a').visits, read('history-a').clears]).toMatchObject([[{ url: site('here').url }], []]);
  expect(read('bookmarks-a')).toMatchObject({ items: [], sort: { v: 'added' }, quick: { v: [] } });
  expect(read('tab-groups-a').items).toEqual([]);
  expect(own.allVisits().map(({ url }) => url)).toEqual([site('here').url, site('s').url]);

  const lists = () => [own.allVisits().map(({ url }) => url), titles(own.bookmarks()), own.quickSitesState().changed];
  own.useLibraryFolder.setState({ path: '/own' });
  expect(lists()).toEqual([[site('private').url], 'x', 0]);
  expect(own.useTabs.getState().groups).toMatchObject([{ id, fixed: true }]);

  // Its folder was renamed.
  files.clear();
  for (const [path, text] of kept) files.set(path, text);
  own.useLibraryFolder.setState({ path: '/renamed' });
  vi.setSystemTime(NOW + 60_000);
  own.recordVisit(site('new').url);
  isAway = true;
  await Promise.all([own.syncHistory(), own.syncBookmarks()]);
  isAway = false;
  await Promise.all([own.syncHistory(), own.syncBookmarks()]);
  expect(lists()).toEqual([[site('new').url, site('private').url], 'x', 0]);
  expect(read('history-a').visits).toHaveLength(2);
});

it('saves the tabs of two windows, and brings back a closed one in its place', async () => {
  const one = await openWindow('a');
  one.closeBrowserTab(one.activeTab().id);
  expect(one.useTabs.getState().tabs).toMatchObject([{ url: '' }]);
  const [, y] = ['x', 'y', 'z'].map((name) => one.openTab(site(name).url, { title: name }));
  const two = await openWindow();
  two.openTab(site('w').url, { title: 'w' });
  one.activateTab(y!);
  one.closeBrowserTab(y!);
  expect(one.activeTab().title).toBe('x');
  expect(titles((await openWindow()).useTabs.getState().tabs)).toBe('xzw');
  one.reopenTab();
  expect(titles(one.useTabs.getState().tabs)).toBe('xyz');
});

it('keeps the page that a tab has come to in another window', async () => {
  const one = await openWindow('a');
  const tab = one.openTab(site('x').url);
  const two = await openWindow();
  one.patchTab(tab, site('y'));
  two.openTab(site('z').url);
  expect((await openWindow()).tabById(tab)).toMatchObject(site('y'));
});

it('gives a conversation its own tabs, and tells it what the user sees', async () => {
  const a = await openWindow('a');
  const blank = a.activeTab().id;
  const own = (await a.openAiTab('chat', site('x').url))!;
  expect(await a.openAiTab('chat', site('y').url)).toEqual(own);
  const second = (await a.openAiTab('chat', site('z').url, true))!;
  a.activateTab(blank);
  expect(await a.showAiTab('other')).toEqual({ error: expect.stringContaining('空白页') });
  expect(await a.showAiTab('other', own.id)).toEqual({ error: `没有标签页 ${own.id}` });
  expect(a.listAiTabs('other')).toMatchObject([{ id: blank, active: true, mine: false }]);
  expect(await a.showAiTab('chat')).toEqual({ ...second, mine: true });
  const users = a.openTab(site('bank').url, { background: true });
  expect(await a.showAiTab('chat', users)).toEqual({ hidden: site('bank').url });
  expect(await a.showAiTab('chat', users)).toEqual({ hidden: site('bank').url });
  expect(await a.showAiTab('chat', users, true)).toMatchObject({ id: users, mine: false });
  a.closeBrowserTab(users);
  await a.showAiTab('chat');

  const third = a.openTab(site('shop').url, { background: true });
  expect(await a.browserContext('other')).toContain(own.id);
  a.useAppStore.setState({ mode: 'zarize' });
  expect(a.listAiTabs('other').map(({ id }) => id)).toEqual(expect.arrayContaining([own.id, second.id, third]));
  expect(await a.showAiTab('other', own.id)).toEqual({ hidden: expect.any(String) });
  expect(await a.showAiTab('other', own.id, true)).toMatchObject({ id: own.id, mine: false });
  expect(await a.showAiTab('later', own.id)).toEqual({ error: `没有标签页 ${own.id}` });
  a.useAppStore.setState({ mode: 'browser' });
  a.closeBrowserTab(third);
  await a.showAiTab('chat');

  for (let n = 0; n < 15; n++) a.openTab(site(`n${n}`).url, { background: true });
  const lines = (await a.browserContext('chat')).split('\n');
  expect(lines[1]).toBe(`当前标签页（tab 填 ${second.id}）：加载中… — https://z.test/`);
  expect(lines[2]).toBe(`用户在网页上选中了：「a ${'b'.repeat(1998)}」`);
  expect(lines.filter((line) => line.startsWith('- '))).toHaveLength(12);
});
