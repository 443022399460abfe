/*
 * Hooks scheduling into the app when it is imported: a start step, a question layer for desktop,
 * the page tools, the loop command and two chat views. Apart from the wiring, which is imported
 * directly, the code behind each registration comes through a dynamic import.
 */
import { tx } from '@lumivane/core/i18n';
import { registerStartStep, registerView, useAppStore } from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { registerChatView, registerSlashCommand } from '../chat-places/index.ts';
import { registerPageTools } from '../page-tools/index.ts';
import { wireSchedules } from './wire.ts';

registerStartStep('ready', wireSchedules);
registerView('layer', {
  id: 'held-tasks',
  label: () => tx('定时任务'),
  component: lazy(async () => ({ default: (await import('./HeldTasks.tsx')).HeldTasksQuestion })),
  when: ({ platform, vault }) => platform?.shell === 'desktop' && platform.schedules !== undefined && vault !== null,
});

// Any tool name with this prefix lands here. One that runScheduleTool does not know gets an error
// reply instead of an exception.
registerPageTools(/^schedule_/, async ({ key, name, args }) =>
  (await import('./tools.ts')).runScheduleTool(key, name, args),
);

registerSlashCommand({
  name: 'loop',
  desc: () => tx('每隔一段时间重复做一件事：/loop 10m 要做的事；/loop stop 停'),
  takesText: true,
  // Reads the store on each call, so the answer follows the platform set at that moment.
  when: () => useAppStore.getState().platform?.schedules !== undefined,
  run: async (key, text) => (await import('./loop.ts')).runLoopCommand(key, text),
});

registerChatView('sidebar', {
  id: 'schedules',
  component: lazy(async () => ({ default: (await import('./ScheduleMenuButton.tsx')).ScheduleMenuButton })),
});
registerChatView('bar', {
  id: 'timer',
  component: lazy(async () => ({ default: (await import('./TimerBar.tsx')).TimerBar })),
});
