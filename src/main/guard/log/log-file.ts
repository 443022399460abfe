/*
 * Appends timed one-line records to a log file, and drops its older lines before a write once it
 * has grown too large.
 */
import { appendFileSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { redact } from '@lumivane/ai/guard';

const MAX_BYTES = 1_000_000;
const KEPT_BYTES = 500_000;
const MAX_RECORD = 800;

function dropOlderHalf(file: string): void {
  // The cut may fall inside a line or a character, so the rest up to the first newline goes too.
  const newer = readFileSync(file).subarray(-KEPT_BYTES);
  writeFileSync(file, newer.subarray(newer.indexOf('\n') + 1));
}

export function appendRecord(file: string, parts: unknown[]): void {
  const size = statSync(file, { throwIfNoEntry: false })?.size;
  if (size === undefined) mkdirSync(dirname(file), { recursive: true });
  else if (size > MAX_BYTES) dropOlderHalf(file);
  // Keys are redacted before the record is shortened, since half a key at the cut might not be
  // recognised.
  const text = parts.map((part) => (typeof part === 'string' ? part : JSON.stringify(part))).join(' ');
  // A provider's error may quote a key.
  const record = redact(text).replace(/\s+/g, ' ').slice(0, MAX_RECORD);
  appendFileSync(file, `${new Date().toISOString()} ${record}\n`);
}
