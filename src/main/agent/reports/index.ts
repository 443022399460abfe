// A page may be reloading or closing when work in the background ends, so each report is kept until a page has saved it.
import { randomUUID } from 'node:crypto';
import type { Report } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import type { AppWindow } from '@lumivane/runtime';
import { sendTo } from '../../channels/index.ts';
import { libraryOf, onLibraryChosen, resolvedVaultRoot } from '../../library/index.ts';
import { orAnotherWindow } from '../../window-list/index.ts';
import { turnOf } from '../turns/index.ts';

/** A report that no page has taken by then is not worth keeping the application open for. */
const TAKING_MS = 60_000;

interface Unconfirmed {
  sid: string;
  /** Until that is open, nobody there can take it in. */
  library: string;
  report: Report;
  window: AppWindow;
  stopWatching?(): void;
}

const unconfirmed = new Map<string, Unconfirmed>();
/** When each conversation got its last report. */
const reportedAt = new ChatMap<number>();

function offer(entry: Unconfirmed): void {
  entry.stopWatching?.();
  entry.window = orAnotherWindow(entry.window);
  if (entry.window.isDestroyed() || entry.library !== resolvedVaultRoot()) return;
  entry.stopWatching = entry.window.on('closed', () => offer(entry));
  sendTo(entry.window, 'agent:event', entry.sid, entry.report);
}

/** To one window only, since a report starts a turn there. */
export function sendReport(window: AppWindow, sid: string, fields: Omit<Report, 'type' | 'id'>): void {
  const report: Report = { type: 'sub_done', id: randomUUID(), ...fields };
  const entry: Unconfirmed = { sid, library: libraryOf(sid), window, report };
  unconfirmed.set(entry.report.id, entry);
  reportedAt.set(sid, Date.now());
  offer(entry);
}

export function confirmReport(id: string): void {
  unconfirmed.get(id)?.stopWatching?.();
  unconfirmed.delete(id);
}

/** For a page that has just loaded. */
export function repeatReports(page: number): void {
  for (const entry of unconfirmed.values()) if (entry.window.id === page || entry.window.isDestroyed()) offer(entry);
}

onLibraryChosen(() => {
  for (const entry of unconfirmed.values()) offer(entry);
});

export function forgetReports(sid: string): void {
  const library = libraryOf(sid);
  for (const [id, entry] of unconfirmed) if (entry.sid === sid && entry.library === library) confirmReport(id);
  reportedAt.delete(sid);
}

/** How many conversations are taking a report in, or go on after one. */
export const answeringReports = (): number =>
  reportedAt.keys().filter((sid) => {
    const isWaiting = [...unconfirmed.values()].some((entry) => entry.sid === sid);
    return turnOf(sid) || (Date.now() - reportedAt.get(sid)! < TAKING_MS && isWaiting);
  }).length;
