// The one check that content passes before a shell gets it. It reports; holding and withholding are the caller's.

import { readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { EgressSource, KvEvent, PrivacyHit } from '@lumivane/core/channels';
import { leadsToSecret, reachedFiles } from '../mentions/index.ts';
import { MAX_HITS, scan } from './scanner/index.ts';

export interface EgressCall {
  source: EgressSource;
  text?: string | string[];
  /** Found beforehand. */
  hits?: PrivacyHit[];
  send(event: KvEvent): void;
  msg?: string;
  /** The hold under which the content waits, and whether blocking was on when it began. */
  gate?: string;
  block?: boolean;
  /** Scans, and reports nothing. */
  quiet?: boolean;
}

const AT_FILE_MAX = 256 * 1024;
const TEXT_PROBE = 8192;

function orElse<T>(fallback: T, attempt: () => T): T {
  try {
    return attempt();
  } catch {
    return fallback;
  }
}

/** Never throws. A report that can't be delivered leaves the hits standing, or it would open the block. */
export function egress({
  source,
  text = [],
  hits: known = [],
  send,
  msg,
  gate,
  block,
  quiet,
}: EgressCall): PrivacyHit[] {
  const found = [text].flat().flatMap((part) => (typeof part === 'string' ? scan(part) : []));
  const hits = [...found, ...known].slice(0, MAX_HITS);
  const marks = { ...(msg && { msg }), ...(gate && { gate }), ...(gate && block && { block }) };
  if (hits.length > 0 && !quiet) orElse(undefined, () => send({ type: 'privacy_hit', source, hits, ...marks }));
  return hits;
}

/** For content that can't wait for the user: true means that it must not go out. */
export const egressOrWithhold = (call: EgressCall, block?: () => boolean): boolean =>
  egress(call).length > 0 && orElse(false, () => block?.() === true);

/** Empty for a binary file. A shell also reads UTF-16, in which PowerShell writes its files. */
function textOf(bytes: Buffer): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return bytes.toString('utf16le');
  return bytes.subarray(0, TEXT_PROBE).includes(0) ? '' : bytes.toString();
}

function scanFile(root: string, path: string): PrivacyHit[] {
  const { size } = statSync(path);
  const named: PrivacyHit[] = leadsToSecret(path, root)
    ? [{ rule: 'secret_file', len: size, head: basename(path).charAt(0) }]
    : [];
  const bytes = size > 0 && size <= AT_FILE_MAX ? orElse(undefined, () => readFileSync(path)) : undefined;
  return bytes ? [...named, ...scan(textOf(bytes))] : named;
}

/** The uploads that a message tells of, whose names may hold anything. */
const uploadedFiles = (text: string, root: string): string[] =>
  text.includes('uploads/')
    ? orElse([], () => readdirSync(join(root, 'uploads')))
        .filter((name) => text.includes(`uploads/${name}`))
        .map((name) => join(root, 'uploads', name))
    : [];

/** The hits in the files that the user's own words mention, and in those that came with them. */
export const scanAtFiles = (rawText: string, root: string): PrivacyHit[] =>
  [...new Set([...reachedFiles(rawText, root), ...uploadedFiles(rawText, root)])]
    .flatMap((file) => orElse([], () => scanFile(root, file)))
    .slice(0, MAX_HITS);

export const answerTexts = (answers: Record<string, string | string[]>): string[] => Object.values(answers).flat();
