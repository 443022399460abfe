/*
 * Checks the rows that `trayMenu` builds from a state, and how `anyDuty` treats a duty that
 * throws. `labels` lays a partial state over `idle`, passes the fixed `now` so that times don't
 * depend on the clock, and reduces the items to their labels.
 */
import { expect, it, vi } from 'vitest';
import { anyDuty, noDuties } from './duties.ts';
import { trayMenu } from './tray-menu.ts';

const now = new Date(2026, 4, 6, 9, 0).getTime();
const actions = { open: vi.fn(), setAtLogin: vi.fn(), quit: vi.fn() };
const idle = { tasks: [], timers: 0, commands: 0, bots: null, atLogin: false };
const bots = { running: 0, pending: 0, stopped: false, stopAll: vi.fn(), resumeAll: vi.fn() };
const labels = (state: Partial<Parameters<typeof trayMenu>[0]>) =>
  trayMenu({ ...idle, ...state }, actions, now).map(({ kind, label }) => (kind === 'separator' ? '—' : label));

it('lists the five next tasks and what else is going on', () => {
  const hours = [1, 2, 3, 4, 25, 26];
  const tasks = hours.map((hour) => ({ name: `T${hour}`, next: now + hour * 3_600_000 }));
  const listed = labels({ tasks, timers: 2, commands: 1, devices: 1, bots: { ...bots, running: 1, pending: 3 } });
  expect(listed.slice(0, 3)).toEqual(['打开 Lumivane', '—', '定时任务']);
  expect(listed[3]).toBe('T1  10:00');
  // 25 hours after 9:00 on 6 May is 10:00 on 7 May, so the date shows too. T26 would be the sixth
  // task and gets no row.
  expect(listed[7]).toMatch(/^T25 {2}.*5.*7.*10:00$/);
  expect(listed.slice(8)).toEqual([
    '2 段对话等着接着做',
    '1 个后台命令在跑',
    '1 个 Bot 在跑',
    '3 件事等你',
    '暂停所有 Bot',
    '1 台配对的设备可以连进来',
    '—',
    '开机时在后台启动',
    '—',
    '退出 Lumivane',
  ]);
});

it('offers to stop bots only while they have something to do', () => {
  const short = ['打开 Lumivane', '—', '开机时在后台启动', '—', '退出 Lumivane'];
  // No bot row means no work at all, so the separator after it goes as well.
  expect(labels({ bots })).toEqual(short);
  expect(labels({ bots: { ...bots, stopped: true, running: 1 } })).toContain('恢复所有 Bot');
});

it('counts a duty that cannot tell as none', async () => {
  const broken = () => {
    throw new Error('unknown');
  };
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await anyDuty({ ...noDuties, botDuties: broken })).toBe(false);
  // One duty that throws must not hide another that answers true.
  expect(await anyDuty({ ...noDuties, botDuties: broken, scheduleDuties: async () => true })).toBe(true);
  log.mockRestore();
});
