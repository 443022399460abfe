import { join } from 'node:path';
import { getFolder } from '@lumivane/runtime';
import { appendRecord } from './log-file.ts';

/**
 * Adds a line to the run log: by custom the conversation's id, an event word, then details. Never pass it anything
 * that was said in a conversation. It never fails.
 */
export function alog(...parts: unknown[]): void {
  try {
    appendRecord(join(getFolder('userData'), 'logs', 'agent.log'), parts);
  } catch {
    // A log that cannot be written must not disturb a conversation.
  }
}
