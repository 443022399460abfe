// Rolling NDJSON files. Nothing here throws: the log must not harm a shell's run.
import { appendFileSync, existsSync, mkdirSync, readdirSync, statSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { readRecord, writeRecord } from '../../records/index.ts';
import { scrub } from './scrub.ts';

/**
 * A write prunes only when it begins a new file, so the sum can pass total by about one file: with
 * file 400 and total 1000 it may reach 1400. Here file, total and entry count bytes, while str
 * counts characters of a single string.
 */
export const DIAG_LIMITS = { file: 10 * 2 ** 20, total: 200 * 2 ** 20, ageMs: 14 * 86_400_000, entry: 8192, str: 600 };

const LOG_NAME = /^diag-\d{8}-\d{6}-\d+\.ndjson$/;
const MOST_MEMBERS = 40;

export interface NdjsonOpts {
  dir: string;
  /** Asked before every write. */
  enabled(): boolean;
  limits?: Partial<typeof DIAG_LIMITS>;
  now?(): number;
  home?: string;
}

function attempt<T>(step: () => T): T | undefined {
  try {
    return step();
  } catch {
    return undefined;
  }
}

/** A setting that can't be saved holds until the application quits. */
export function createDiagConfig(file: string) {
  // Undefined until the first get or set; after that the record on disk is not read again.
  let enabled: boolean | undefined;
  return {
    get() {
      enabled ??= readRecord(file)?.enabled === true;
      return { enabled };
    },
    set(value: unknown) {
      enabled = value === true;
      attempt(() => writeRecord(file, { enabled }));
      return { enabled };
    },
  };
}

export function createNdjsonLogger({ dir, enabled, now = Date.now, home, ...options }: NdjsonOpts) {
  const limits = { ...DIAG_LIMITS, ...options.limits };
  let current: { path: string; size: number } | undefined;
  let sequence = 0;

  function clip(value: unknown): unknown {
    if (typeof value === 'string') {
      const text = scrub(value, home);
      return text.length > limits.str ? `${text.slice(0, limits.str)}…` : text;
    }
    if (Array.isArray(value)) return value.slice(0, MOST_MEMBERS).map(clip);
    if (typeof value !== 'object' || value === null) return value;
    const members = Object.entries(value).slice(0, MOST_MEMBERS);
    return Object.fromEntries(members.map(([name, member]) => [name, clip(member)]));
  }

  /** The oldest first. */
  const files = () =>
    (attempt(() => readdirSync(dir)) ?? [])
      .filter((name) => LOG_NAME.test(name))
      .sort()
      .flatMap((name) => {
        const path = join(dir, name);
        // A file that vanished since the listing is left out.
        const stats = attempt(() => statSync(path));
        return stats ? [{ path, size: stats.size, at: stats.mtimeMs }] : [];
      })
      .sort((a, b) => a.at - b.at);

  const sizeOf = (some: { size: number }[]) => some.reduce((sum, { size }) => sum + size, 0);

  function prune(): void {
    const all = files();
    let total = sizeOf(all);
    for (const { path, size, at } of all) {
      // The total shrinks with each file removed, oldest first, so deleting for size stops once
      // the rest fits. The file being written is spared whatever its age.
      if (path === current?.path || (now() - at <= limits.ageMs && total <= limits.total)) continue;
      attempt(() => {
        unlinkSync(path);
        total -= size;
      });
    }
  }

  function append(kind: string, data: object): void {
    const head = { t: new Date(now()).toISOString(), kind: kind.slice(0, 60) };
    const lineOf = (members: object) => Buffer.from(`${JSON.stringify({ ...head, ...members })}\n`);
    let line = lineOf(clip(data) as object);
    // A line cut in the middle would no longer parse, so the data gives way to a note of its size
    // in bytes.
    if (line.length > limits.entry) line = lineOf({ truncated: true, bytes: line.length });
    // The size is checked before the append, so the line that would overflow a file opens the next
    // one. A file deleted meanwhile is replaced as well.
    if (!current || current.size + line.length > limits.file || !existsSync(current.path)) {
      const stamp = head.t.slice(0, 19).replace(/[-:]/g, '').replace('T', '-');
      // The counter keeps apart two files begun within the same second.
      const path = join(dir, `diag-${stamp}-${sequence++}.ndjson`);
      mkdirSync(dir, { recursive: true, mode: 0o700 });
      appendFileSync(path, '', { mode: 0o600 });
      // Set only once the file exists, so a failure above makes the next write start over, and set
      // before prune, which must spare this path.
      current = { path, size: 0 };
      prune();
    }
    appendFileSync(current.path, line, { mode: 0o600 });
    current.size += line.length;
  }

  return {
    write: (kind: string, data: object = {}): void => attempt(() => (enabled() ? append(kind, data) : undefined)),
    list: (): string[] => files().map(({ path }) => path),
    totalBytes: (): number => sizeOf(files()),
    prune,
  };
}
