/*
 * Tracks one installation as a `current` job whose output lines, error and abort controller
 * `status()` condenses for display. Each change to the job in view is followed by `onChange`,
 * while `onEnd` runs after success and failure alike.
 */
import type { LocalStatus } from '@lumivane/core/channels';

interface Job {
  lines: string[];
  error?: string;
  controller: AbortController;
}

interface InstallPorts {
  install(onLine: (line: string) => void, signal: AbortSignal): Promise<void>;
  onChange(): void;
  onEnd(): Promise<void>;
}

/** Runs one installation at a time. A failed one stays in view until it is replaced or dismissed. */
export function createInstallJob({ install, onChange, onEnd }: InstallPorts) {
  let current: Job | undefined;
  /** A cancelled installation may still be ending. */
  let ended = Promise.resolve();

  async function run(job: Job): Promise<void> {
    try {
      await install((line) => {
        job.lines.push(line);
        onChange();
      }, job.controller.signal);
      // After a cancel, `current` may already be a newer job, which the end of this one must not
      // clear.
      if (current === job) current = undefined;
    } catch (error) {
      job.error = (error as Error).message;
    }
    await onEnd();
  }

  return {
    async start(): Promise<void> {
      if (current && !current.error) return;
      const job: Job = { lines: [], controller: new AbortController() };
      current = job;
      onChange();
      // Queued behind a cancelled run that is still ending, so two installations never write at
      // once.
      ended = ended.then(() => run(job));
      await ended;
    },
    cancel(): void {
      current?.controller.abort();
      current = undefined;
      onChange();
    },
    status: (): LocalStatus['installing'] =>
      current ? { lines: current.lines.slice(-4), error: current.error ?? null, running: !current.error } : null,
  };
}
