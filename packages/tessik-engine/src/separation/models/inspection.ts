import { stat } from 'node:fs/promises';
import { newSeparator } from '../process.ts';
import type { Inspected } from '../tasks.ts';

export interface Findings {
  /** What files were found to be, by path. */
  files: Record<string, Inspected & { version: string }>;
  /** The computer has to do without the quick runtime. */
  isSlow?: boolean;
}

/** Another one once a file has changed. */
export const versionOf = (path: string): Promise<string | undefined> =>
  stat(path).then(
    ({ size, mtimeMs }) => `${size} ${mtimeMs}`,
    () => undefined,
  );

/** Opens each new or changed file once, in a process that a broken one may take along. */
export async function inspectFiles(paths: readonly string[], findings: Findings, signal: AbortSignal): Promise<void> {
  const versions = new Map<string, string>();
  for (const path of paths) versions.set(path, (await versionOf(path)) ?? '');
  // What could not be read is tried again: it may have been the system's fault.
  const known = Object.entries(findings.files).filter(
    ([path, { version, error }]) => versions.get(path) === version && error === undefined,
  );
  findings.files = Object.fromEntries(known);
  // A separation may be running meanwhile, which a broken file must not end.
  const inspector = newSeparator();
  for (;;) {
    const waiting = paths.filter((path) => findings.files[path]?.version !== versions.get(path));
    if (waiting.length === 0) return;
    let opening: Inspected | undefined;
    const keep = (file: Inspected) => {
      findings.files[file.path] = { ...file, version: versions.get(file.path)! };
    };
    const news = (told: unknown) => {
      const said = told as Inspected | { opening: Inspected };
      opening = 'opening' in said ? said.opening : undefined;
      if (!('opening' in said)) keep(said);
    };
    try {
      findings.isSlow = (await inspector.ask('inspect', { paths: waiting }, { signal, news })).isSlow;
      await inspector.stop();
    } catch (error) {
      signal.throwIfAborted();
      if (!opening) throw error;
      keep({ ...opening, error: (error as Error).message });
    }
  }
}
