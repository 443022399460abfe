import { randomUUID } from 'node:crypto';
import type { Report } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import type { AppWindow } from '@lumivane/runtime';
import { isLeftToPage, leaveToPage } from '../../open-chats/index.ts';
import { turnOf } from '../turns/index.ts';

/** A report that no page has taken by then is not worth keeping the application open for. */
const TAKING_MS = 60_000;

/** When each conversation got its last report. */
const reportedAt = new ChatMap<number>();

/** To one page only, since a report starts a turn there. */
export function sendReport(window: AppWindow | undefined, sid: string, fields: Omit<Report, 'id'>): void {
  const report: Report = { id: randomUUID(), ...fields };
  reportedAt.set(sid, Date.now());
  leaveToPage(window, sid, report, report.id);
}

export const forgetReports = (sid: string): void => void reportedAt.delete(sid);

/** How many conversations are taking a report in, or go on after one. */
export const answeringReports = (): number =>
  reportedAt.keys().filter((sid) => turnOf(sid) || (Date.now() - reportedAt.get(sid)! < TAKING_MS && isLeftToPage(sid)))
    .length;
