/*
 * Checks what people get to read about syncing: short times, the notice shown when many files are
 * missing or differ, and paths turned into names. The clock is faked because the expected texts
 * depend on today's date. The notice is rendered to a string, while the run rows are mounted in a
 * real root so that one page can be shown several statuses in turn.
 */
import type { SyncStatus } from '@lumivane/core/channels';
import { cardPath } from '@lumivane/core/formats';
import { createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { Dav } from '@lumivane/core/sync';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { renderToString } from 'react-dom/server';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Sync } from './connections.tsx';
import { RunRows } from './RunRows.tsx';
import { SyncGuardNotice } from './SyncGuardNotice.tsx';
import { formatSyncTime } from './sync-time.ts';

// Months count from zero, so this is 20 June 2026 at 10:00 local time.
beforeEach(() => vi.useFakeTimers({ now: new Date(2026, 5, 20, 10, 0) }));
afterEach(() => vi.useRealTimers());

// One case for each branch: the same day, the day before, and a date further back.
it.each([
  [new Date(2026, 5, 20, 9, 5), '今天 09:05'],
  [new Date(2026, 5, 19, 23, 59), '昨天 23:59'],
  [new Date(2026, 2, 3, 7, 30), '3 月 3 日 07:30'],
])('%s is %s', (time, text) => {
  expect(formatSyncTime(time.getTime())).toBe(text);
});

const shown = (guard: Parameters<typeof SyncGuardNotice>[0]['guard']) =>
  renderToString(<SyncGuardNotice guard={guard} time={Date.now()} remoteName="云盘" onResolve={() => {}} />);

it.each([
  ['local', 8, '云盘上少了 9 个文件，这台设备上还有', ' 等。', '把这台设备上的传回云盘'],
  ['remote', 3, '这台设备上少了 9 个文件，云盘上还有', '个。', '从云盘取回这台设备'],
] as const)('names the side that lacks files and what brings them back: %s', (where, count, title, end, restore) => {
  // Eight groups expect the closing text that says there are more, three expect a plain full stop.
  // Both cases look for the last group, so none may be left out.
  const groups = Array.from({ length: count }, (_, index) => ({ name: `s${index}`, n: 1 }));
  const html = shown({ where, n: 9, groups });
  // Without the tags, a sentence that is spread over several elements can be matched as one text.
  const text = html.replace(/<[^>]*>/g, '');
  // For three groups the pieces join to `1 个个。`, and the replacement removes the doubled word.
  // With eight groups it finds nothing to change.
  for (const part of [title, `「s${count - 1}」1 个${end}`.replace('个个', '个'), `选「${restore}」`])
    expect(text).toContain(part);
  expect(html).toContain(`class="btn p">${restore}`);
});

// With `since` the notice speaks of a restored backup, without it of a copy from elsewhere.
it.each([
  [new Date(2025, 11, 24).getTime(), '恢复的备份：有 9 个文件在云盘上后来改过或者删掉了'],
  [undefined, '这个书库是别处的副本：有 9 个文件和云盘上的不一样'],
])('names files that differ with both dates, and highlights neither side', (since, title) => {
  const [here, there] = [new Date(2025, 11, 23).getTime(), new Date(2026, 5, 19).getTime()];
  const files = [{ path: 'Herbs/sources/sage.md', here, there }];
  const versions = { since, cards: 0, files };
  const html = shown({ where: 'local', n: 9, groups: [{ name: 'Herbs', n: 9 }], replaced: 8, versions });
  // Eight files are replaced and one is listed by name, which leaves the 7 in the last text.
  for (const part of [title, 'sage.md', '2025年12月23日', '2026年6月19日', '还有 7 项']) expect(html).toContain(part);
  expect(html).not.toContain('btn p');
});

it('names cards by their words and collections by their titles', async () => {
  // React expects this flag wherever `act` is used, and warns without it.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const vault = new Vault(new MemoryFS(), false);
  const { id: set } = await vault.createSet('Oil: Water?');
  const card = await vault.edit('', (overlay) => createCard(overlay, { set, kind: 'topic', title: 'Why they part' }));
  // Names are looked up in the vault of the app store, so it must be there before the first
  // render.
  useAppStore.setState({ vault });
  // A card, a whole collection, and a path outside the collections, which has to come out
  // unchanged.
  const conflicts = [`${cardPath(card)} — kept twice`, `${set} — kept whole`, '.bots/a/b.md — not synced'];
  const guard = { where: 'local', n: 9, total: 9, groups: [{ name: set, n: 9 }] };
  const status = { provider: 'webdav', conflictCount: 0, last: { time: 5, ok: false, conflicts, guard } };
  const page = document.createElement('div');
  const root = createRoot(page);
  const show = (shown: object) =>
    act(() => root.render(<RunRows sync={{} as Sync} status={shown as SyncStatus} onError={() => {}} />));
  show(status);
  expect([...page.querySelectorAll('.sync-conflicts li')].map((line) => line.textContent)).toEqual([
    'Why they part · Oil: Water? — kept twice',
    'Oil: Water? — kept whole',
    '.bots/a/b.md — not synced',
  ]);
  expect(page.querySelector('.sync-guard')!.textContent).toContain('「Oil: Water?」9 个');

  // Answers each request with 403, so the real client writes the error texts that are checked
  // below.
  const refusing = async () => ({ status: 403, headers: {}, body: new Uint8Array() });
  const drive = new Dav(refusing, { url: 'http://drive', user: 'me', password: '', folder: 'Library' });
  const failed: [Promise<unknown>, string][] = [
    [drive.get(cardPath(card)), '从网盘下载失败（403）：Why they part · Oil: Water?'],
    [drive.walkIn([`${set}/cards`]), '读网盘目录失败（403）：Oil: Water?'],
  ];
  for (const [run, says] of failed) {
    // Keeps just the message, with raw paths still in it; turning them into names is left to the
    // rendering under test.
    const error = await run.catch(({ message }) => message);
    show({ ...status, last: { time: 5, ok: false, error } });
    expect(page.querySelector('.sync-bad')!.textContent).toBe(says);
  }
  act(() => root.unmount());
});
