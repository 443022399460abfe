import { isRecord } from '@lumivane/core/formats';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { AuditCheck, AuditEvent } from '../ports/index.ts';

/** Computed beside the event loop, since a month may have tens of megabytes. */
async function hashOf(line: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(line));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** Null for a blank line, for one that a crash has torn, and for whatever else is no object. */
export function parseLine(text: string): Record<string, unknown> | null {
  try {
    const line: unknown = JSON.parse(text);
    return isRecord(line) ? line : null;
  } catch {
    return null;
  }
}

/** One line is hashed sooner than it is handed over. */
const hashNow = (line: string) => bytesToHex(sha256(utf8ToBytes(line)));

/** The text of a new line, which carries the hash of the good one before it: its SHA-256 in hexadecimal digits. */
export const chainLine = (previous: string | null, event: AuditEvent, hash = hashNow): string =>
  JSON.stringify({ ...event, prev: previous === null ? '' : hash(previous) });

const BATCH = 500;

async function hashesOf(lines: readonly string[]): Promise<string[]> {
  const hashes: string[] = [];
  for (let at = 0; at < lines.length; at += BATCH)
    hashes.push(...(await Promise.all(lines.slice(at, at + BATCH).map(hashOf))));
  return hashes;
}

/**
 * Finds the first line that doesn't follow from the one before it. Lines without a hash, from before there were any, are
 * good only until the first that has one.
 */
export async function verifyLines(files: readonly { name: string; lines: readonly string[] }[]): Promise<AuditCheck> {
  let chained = false;
  for (const { name, lines } of files) {
    const good = lines.flatMap((text, index) => {
      const line = parseLine(text);
      return line ? { text, index, prev: line.prev, chained: Object.hasOwn(line, 'prev') } : [];
    });
    const hashes = await hashesOf(good.slice(0, -1).map(({ text }) => text));
    const broken = good.find((line, place) => {
      if (!line.chained) return chained;
      chained = true;
      return typeof line.prev !== 'string' || (place > 0 && line.prev !== hashes[place - 1]);
    });
    if (broken) return { ok: false, file: name, line: broken.index + 1 };
  }
  return { ok: true };
}
