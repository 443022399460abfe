/*
 * Keeps a log of answers as one JSON object per line and reads it back newest first. `record`
 * shortens each field, reduces the detail to at most a folder and a file name, appends the line
 * and trims the file once it has grown long. The file is the only state: each call reads it
 * afresh, and a missing or unreadable file counts as an empty log.
 */
import { appendFileSync, readFileSync, rmSync } from 'node:fs';
import type { RemoteAuditEntry } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { saveFileNow } from '../save/index.ts';
import type { AuditRecord } from './windows/index.ts';

/**
 * Trimming at 4000 lines down to 2000 means the whole file is rewritten only once in about 2000
 * records.
 */
const MAX_LINES = 4000;
const KEEP_LINES = 2000;

const FILE_TOOLS = /^(write|edit|read|delete|remove|move|rename|copy|patch|multiedit|notebook)|file|path/i;

/** The folder and name of the file that a card is about; nothing for commands and search words. */
export function summarizePath(tool: string, detail: unknown): string | undefined {
  if (typeof detail !== 'string' || !FILE_TOOLS.test(tool)) return undefined;
  const line = (detail.split('\n', 1)[0] ?? '').trim();
  // Double blanks and shell characters mark a command rather than a path, so such a line is
  // dropped whole and does not reach the log.
  if (!line || line.length > 400 || /\s\s|[;&|<>`$]/.test(line)) return undefined;
  if (!/^~|[/\\]/.test(line)) return undefined;
  // `C:\work\src\a.ts` becomes `src/a.ts`, `/etc/` becomes `etc`, and a bare `/` leaves an empty
  // name and so gives undefined.
  const parts = line.replaceAll('\\', '/').replace(/\/+$/, '').split('/');
  const name = parts.at(-1) ?? '';
  const folder = parts.at(-2) ?? '';
  const summary = folder && folder !== '.' && folder !== name ? `${folder}/${name}` : name;
  return summary.slice(0, 80) || undefined;
}

const isEntry = (value: unknown): value is RemoteAuditEntry =>
  isRecord(value) && typeof value.t === 'number' && typeof value.device === 'string' && typeof value.tool === 'string';

/**
 * Returns a list so that `flatMap` drops a damaged or foreign line without losing the rest.
 */
function entryOf(line: string): RemoteAuditEntry[] {
  try {
    const value: unknown = JSON.parse(line);
    return isEntry(value) ? [value] : [];
  } catch {
    return [];
  }
}

/** Which answers were given from paired devices. It holds no command and no content, and never stands in an answer's way. */
export function createAudit(path: string, now: () => number = Date.now) {
  const lines = (): string[] => {
    try {
      return readFileSync(path, 'utf8').split('\n').filter(Boolean);
    } catch {
      return [];
    }
  };
  return {
    record(device: { id: string; name: string }, { decision, tool, detail }: AuditRecord): void {
      const summary = summarizePath(tool, detail);
      const entry: RemoteAuditEntry = {
        t: now(),
        device: String(device.id).slice(0, 40),
        name: String(device.name).slice(0, 40),
        decision,
        tool: String(tool).slice(0, 60),
        ...(summary && { path: summary }),
      };
      try {
        appendFileSync(path, `${JSON.stringify(entry)}\n`, { mode: 0o600 });
        const all = lines();
        if (all.length >= MAX_LINES) saveFileNow(path, `${all.slice(-KEEP_LINES).join('\n')}\n`, { mode: 0o600 });
      } catch (error) {
        console.error('remote-audit:', error);
      }
    },
    list: (limit = 500): RemoteAuditEntry[] => lines().flatMap(entryOf).slice(-limit).reverse(),
    clear: (): void => rmSync(path, { force: true }),
  };
}
