import { tx } from '@lumivane/core/i18n';

export interface BotTray {
  running: number;
  pending: number;
  stopped: boolean;
  stopAll(): void;
  resumeAll(): void;
}

/** What can keep the application at work without a window. Each feature fills in its part when it registers. */
export interface Duties {
  /** An enabled scheduled task, or a conversation that waits to go on. */
  scheduleDuties(): boolean | Promise<boolean>;
  /** Enabled tasks with their next run, soonest first. */
  upcomingTasks(): { name: string; next: number }[] | Promise<{ name: string; next: number }[]>;
  /** Conversations that wait to go on. */
  timerCount(): number;
  /** Running background commands of the agents. */
  bgRunning(): number;
  /** Subagents and workflows in the background, and the conversations that go on with their reports. */
  agentsAtWork(): number;
  botDuties(): boolean | Promise<boolean>;
  botTray(): BotTray | null;
  /** Bots in the middle of a run, and their background commands. */
  botsAtWork(): number;
  /** Paired devices that may connect at any moment. */
  connectableDevices(): number;
  /** Conversations whose answer is on its way. */
  answering(): number;
  /** What runs in the terminals, by name. */
  programs(): string[];
  /** Files and videos that are being fetched. */
  downloading(): number;
}

export const noDuties: Duties = {
  scheduleDuties: () => false,
  upcomingTasks: () => [],
  timerCount: () => 0,
  bgRunning: () => 0,
  agentsAtWork: () => 0,
  botDuties: () => false,
  botTray: () => null,
  botsAtWork: () => 0,
  connectableDevices: () => 0,
  answering: () => 0,
  programs: () => [],
  downloading: () => 0,
};

/** What the user is in the middle of, a line each. Only they can say whether it may end. */
export function openWork({ answering, programs, downloading }: Duties): string[] {
  const names = [...new Set(programs())].join(', ');
  return [
    ...(answering() > 0 ? [tx('{n} 段对话还在回答', { n: answering() })] : []),
    ...(names ? [tx('终端里还在运行 {names}', { names })] : []),
    ...(downloading() > 0 ? [tx('{n} 个文件还在下载', { n: downloading() })] : []),
  ];
}

/** Whether any work must go on; who cannot tell has none. */
export async function anyDuty(duties: Duties): Promise<boolean> {
  const { scheduleDuties, bgRunning, agentsAtWork, botDuties, connectableDevices } = duties;
  for (const duty of [() => bgRunning() + agentsAtWork() + connectableDevices() > 0, botDuties, scheduleDuties]) {
    try {
      if (await duty()) return true;
    } catch (error) {
      console.error(error);
    }
  }
  return false;
}
