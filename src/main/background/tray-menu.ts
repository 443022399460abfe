/*
 * Turns what goes on in the background into the items of the tray menu. `trayState` takes a
 * snapshot of the duties, and `trayMenu` builds the rows from it without asking them again. A menu
 * therefore shows the moment of its snapshot, and needs a new one to show a change.
 */
import { clockStyle, langTag, tx } from '@lumivane/core/i18n';
import type { MenuItem } from '@lumivane/runtime';
import type { BotTray, Duties } from './duties.ts';

export interface TrayState {
  /** Enabled tasks with their next run, soonest first. */
  tasks: { name: string; next: number }[];
  timers: number;
  commands: number;
  agents?: number;
  bots: BotTray | null;
  devices?: number;
  atLogin: boolean;
}

export interface TrayActions {
  open(): void;
  setAtLogin(on: boolean): void;
  quit(): void;
}

const mostTasks = 5;
/**
 * One object stands in up to three places of a menu, so it must not be changed.
 */
const separator: MenuItem = { kind: 'separator' };
const note = (label: string): MenuItem => ({ label, disabled: true });

export async function trayState(duties: Duties, atLogin: boolean): Promise<TrayState> {
  // The only wait comes first, so the values below are all read in one go.
  const tasks = await duties.upcomingTasks();
  return {
    tasks,
    timers: duties.timerCount(),
    commands: duties.bgRunning(),
    agents: duties.agentsAtWork(),
    bots: duties.botTray(),
    devices: duties.connectableDevices(),
    atLogin,
  };
}

function timeOf(next: number, now: number): string {
  // Compares local calendar days, not a span of 24 hours: at 23:30, a run at 00:30 already shows
  // its date.
  const today = new Date(next).toDateString() === new Date(now).toDateString();
  const date = today ? {} : ({ month: 'numeric', day: 'numeric' } as const);
  return new Intl.DateTimeFormat(langTag(), { ...date, ...clockStyle() }).format(next);
}

function botRows(bots: BotTray | null, open: () => void): MenuItem[] {
  if (!bots) return [];
  const { running, pending, stopped, stopAll, resumeAll } = bots;
  const rows: MenuItem[] = [];
  if (running > 0) rows.push(note(tx('{n} 个 Bot 在跑', { n: running })));
  if (pending > 0) rows.push({ label: tx('{n} 件事等你', { n: pending }), click: open });
  // Resuming is offered even when nothing runs or waits. Stopping needs one of the rows above:
  // with 0 running and 3 pending it is offered, with 0 and 0 it isn't.
  if (stopped) rows.push({ label: tx('恢复所有 Bot'), click: resumeAll });
  else if (rows.length > 0) rows.push({ label: tx('暂停所有 Bot'), click: stopAll });
  return rows;
}

/** The menu that leads back, with what is going on in the meantime. */
export function trayMenu(state: TrayState, actions: TrayActions, now = Date.now()): MenuItem[] {
  const { tasks, timers, commands, agents = 0, bots, devices = 0, atLogin } = state;
  const work: MenuItem[] = [];
  if (tasks.length > 0) work.push(note(tx('定时任务')));
  // Relies on the order of `tasks`, as nothing is sorted here.
  for (const { name, next } of tasks.slice(0, mostTasks)) work.push(note(`${name}  ${timeOf(next, now)}`));
  if (timers > 0) work.push(note(tx('{n} 段对话等着接着做', { n: timers })));
  if (commands > 0) work.push(note(tx('{n} 个后台命令在跑', { n: commands })));
  if (agents > 0) work.push(note(tx('{n} 个智能体正在运行', { n: agents })));
  work.push(...botRows(bots, actions.open));
  if (devices > 0) work.push(note(tx('{n} 台配对的设备可以连进来', { n: devices })));
  return [
    { label: tx('打开 Lumivane'), click: actions.open },
    separator,
    ...work,
    ...(work.length > 0 ? [separator] : []),
    {
      kind: 'check',
      label: tx('开机时在后台启动'),
      checked: atLogin,
      // Asks for the opposite of the value in the snapshot, not of the current setting.
      click: () => actions.setAtLogin(!atLogin),
    },
    separator,
    { label: tx('退出 Lumivane'), click: actions.quit },
  ];
}
