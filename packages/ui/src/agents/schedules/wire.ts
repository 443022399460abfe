// All that runs at start. The chat's code loads only when the main process speaks of a task or a timer.
import type { ChatTimers } from '@lumivane/core/channels';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';

let wired = false;
let loadingTimers: Promise<typeof import('./timers.ts')> | undefined;
/** One promise for all messages, so that they take effect in the order in which they came. */
const timers = () => (loadingTimers ??= import('./timers.ts'));

function adopt(handed: ChatTimers): void {
  if (Object.keys(handed).length > 0) void timers().then(({ adoptChatTimers }) => adoptChatTimers(handed));
}

function connect(schedules: NonNullable<Platform['schedules']>): void {
  schedules.onTimer((...change) => void timers().then(({ followTimer }) => followTimer(...change)));
  schedules.onTimers(adopt);
  const claim = () => schedules.timers().then(adopt, console.warn);
  void claim();
  useAppStore.subscribe(({ vault }, before) => {
    if (vault === before.vault) return;
    if (loadingTimers) void timers().then(({ forgetTimers }) => forgetTimers());
    void claim();
  });
  schedules.onDue((...due) => void import('./run-task.ts').then(({ runDueSchedule }) => runDueSchedule(...due)));
}

/** Offers this page for due tasks and chat timers as soon as it has a library, once and for the page's life. */
export function wireSchedules({ schedules, agent }: Platform): undefined {
  if (wired || !schedules || !agent) return;
  wired = true;
  const check = () => {
    if (!useAppStore.getState().vault) return;
    stop();
    connect(schedules);
  };
  const stop = useAppStore.subscribe(check);
  check();
}
