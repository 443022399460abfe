import { renderToString } from 'react-dom/server';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { SyncGuardNotice } from './SyncGuardNotice.tsx';
import { formatSyncTime } from './sync-time.ts';

beforeEach(() => vi.useFakeTimers({ now: new Date(2026, 5, 20, 10, 0) }));
afterEach(() => vi.useRealTimers());

it.each([
  [new Date(2026, 5, 20, 9, 5), '今天 09:05'],
  [new Date(2026, 5, 19, 23, 59), '昨天 23:59'],
  [new Date(2026, 2, 3, 7, 30), '3 月 3 日 07:30'],
])('%s is %s', (time, text) => {
  expect(formatSyncTime(time.getTime())).toBe(text);
});

it.each([
  ['local', 8, '云盘上少了 9 个文件，这台设备上还有', ' 等。', '把这台设备上的传回云盘'],
  ['remote', 3, '这台设备上少了 9 个文件，云盘上还有', '个。', '从云盘取回这台设备'],
  ['backup', 3, '恢复的备份：有 9 个文件在云盘上后来改过或者删掉了', '个。', '留下这个书库里的'],
] as const)('names the side that lacks files and what brings them back: %s', (kind, count, title, end, restore) => {
  const groups = Array.from({ length: count }, (_, index) => ({ name: `s${index}`, n: 1 }));
  const guard =
    kind === 'backup' ? ({ where: 'local', n: 9, groups, replaced: 4 } as const) : { where: kind, n: 9, groups };
  const text = renderToString(
    <SyncGuardNotice guard={guard} time={Date.now()} remoteName="云盘" onResolve={() => {}} />,
  ).replace(/<[^>]*>/g, '');
  for (const part of [title, `「s${count - 1}」1 个${end}`.replace('个个', '个'), restore])
    expect(text).toContain(part);
  expect(text).toContain(`选「${restore}」`);
});
