export interface BotTray {
  running: number;
  pending: number;
  stopped: boolean;
  stopAll(): void;
  resumeAll(): void;
}

/** What can keep the application at work without a window. Each subsystem fills in its part when it registers. */
export interface Duties {
  /** An enabled scheduled task, or a conversation that waits to go on. */
  scheduled(): boolean | Promise<boolean>;
  /** Enabled tasks with their next run, soonest first. */
  upcomingTasks(): { name: string; next: number }[] | Promise<{ name: string; next: number }[]>;
  /** Conversations that wait to go on. */
  timers(): number;
  /** Background commands of the agents. */
  commands(): number;
  bots(): boolean | Promise<boolean>;
  botTray(): BotTray | null;
}

export const noDuties: Duties = {
  scheduled: () => false,
  upcomingTasks: () => [],
  timers: () => 0,
  commands: () => 0,
  bots: () => false,
  botTray: () => null,
};

/** Whether any work must go on; who cannot tell has none. */
export async function anyDuty({ scheduled, commands, bots }: Duties): Promise<boolean> {
  for (const duty of [() => commands() > 0, bots, scheduled]) {
    try {
      if (await duty()) return true;
    } catch (error) {
      console.error(error);
    }
  }
  return false;
}
