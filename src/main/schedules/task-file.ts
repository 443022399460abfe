/*
 * Loads and saves the scheduled tasks of one JSON file. Loading notes whether anything in the file
 * was unusable, and the next save acts on that note, so load has to come first.
 */
import { existsSync, readFileSync } from 'node:fs';
import type { ScheduledTask } from '@lumivane/core/channels';
import { saveFile, setAside } from '../save/index.ts';

/**
 * Days may be absent from a daily task, but if present they must be a list.
 */
const isTask = (task: Partial<ScheduledTask> | null): task is ScheduledTask =>
  typeof task?.id === 'string' &&
  typeof task.spec?.kind === 'string' &&
  (task.spec.kind !== 'daily' || (typeof task.spec.time === 'string' && Array.isArray(task.spec.days ?? [])));

/** A file that is damaged, whole or in part, is copied aside before the first save replaces it. */
export function taskFile(path: string) {
  let damaged = false;
  return {
    load(): ScheduledTask[] {
      let text: string;
      try {
        text = readFileSync(path, 'utf8');
      } catch (error) {
        // No file yet means no tasks; other read errors go to the caller.
        if ((error as { code?: string }).code === 'ENOENT') return [];
        throw error;
      }
      try {
        const { tasks } = JSON.parse(text);
        // A missing or non-list `tasks` throws here and lands in the catch.
        damaged = !tasks.every(isTask);
        return tasks.filter(isTask);
      } catch {
        damaged = true;
        return [];
      }
    },
    async save(tasks: ScheduledTask[]): Promise<void> {
      if (damaged && existsSync(path)) setAside(path);
      damaged = false;
      await saveFile(path, JSON.stringify({ tasks }, null, 1));
    },
  };
}
