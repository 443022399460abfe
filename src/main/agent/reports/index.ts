import { randomUUID } from 'node:crypto';
import type { Report } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import type { AppWindow } from '@lumivane/runtime';
import { winOf } from '../../guard/index.ts';
import { addReport, isLeftToPage, leaveToPage, waitingReports } from '../../open-chats/index.ts';
import { turnOf } from '../turns/index.ts';

/** A report that no page has taken by then is not worth keeping the application open for. */
const TAKING_MS = 60_000;

/** When each conversation got its last report. */
const reportedAt = new ChatMap<number>();
/** How many reports are on their way into their conversations. */
let arriving = 0;

/** It waits in the conversation until a turn has it. One page brings it into the running one, or begins another. */
export function sendReport(window: AppWindow | undefined, sid: string, fields: Omit<Report, 'id'>): void {
  const report: Report = { id: randomUUID(), ...fields };
  reportedAt.set(sid, Date.now());
  arriving++;
  function leave(): void {
    arriving--;
    leaveToPage(window, sid, report, report.id);
  }
  addReport(sid, report).catch(console.warn).then(leave);
}

/** For the end of a turn: what that has not taken begins the next one. */
export function sendLeftReport(sid: string): void {
  const [report] = waitingReports(sid);
  if (report) leaveToPage(winOf.get(sid), sid, report, report.id);
}

export const forgetReports = (sid: string): void => void reportedAt.delete(sid);

/** How many conversations are taking a report in, or go on after one. */
export const answeringReports = (): number =>
  arriving +
  reportedAt.keys().filter((sid) => turnOf(sid) || (Date.now() - reportedAt.get(sid)! < TAKING_MS && isLeftToPage(sid)))
    .length;
