// A project's own configuration can make a shell run code as it starts, so the user must have trusted it as it is now.
import type { ShellId } from '@lumivane/core/channels';
import { isRecord, type JsonRecord } from '@lumivane/core/formats';
import { readForChange, readRecord, writeRecord } from '../../records/index.ts';
import { realOf } from '../../workspace/index.ts';
import { metaOf } from '../catalog/index.ts';
import { fingerprint, scanProjectConfig } from './project-config.ts';

/** The paths, from a project's folder, by which it configures a shell. */
export type TrustFiles = (shell: ShellId) => string[];

/** Nothing is kept in memory, and what can't be read counts as empty. */
function tableIn(file: string, member: string) {
  function tableOf(stored: unknown): JsonRecord | undefined {
    const table = isRecord(stored) && stored[member];
    return isRecord(table) ? table : undefined;
  }
  return {
    read: (): JsonRecord => tableOf(readRecord(file)) ?? {},
    set: (key: string, value: unknown) =>
      writeRecord(file, { [member]: { ...readForChange(file, tableOf), [key]: value } }),
  };
}

export type TrustStore = ReturnType<typeof createTrustStore>;

/** `configDirOf` gives the folder that the user has set as a shell's own, which is no project's. */
export function createTrustStore(
  file: string,
  trustFiles: TrustFiles = (shell) => metaOf(shell)?.trust.files ?? [],
  configDirOf?: (shell: ShellId) => string | undefined,
) {
  const table = tableIn(file, 'trusted');
  const keyOf = (root: string, shell: ShellId) => `${shell}|${realOf(root)}`;
  const scan = (root: string, shell: ShellId) => scanProjectConfig(root, trustFiles(shell), configDirOf?.(shell));
  const current = (root: string, shell: ShellId) => fingerprint(root, scan(root, shell));

  return {
    /** What the shell would load: relative paths in the root, absolute ones above it. */
    scan,
    has(root: string, shell: ShellId): boolean {
      const now = current(root, shell);
      return now !== null && table.read()[keyOf(root, shell)] === now;
    },
    add: (root: string, shell: ShellId): void => table.set(keyOf(root, shell), current(root, shell)),
  };
}

export type AckStore = ReturnType<typeof createAckStore>;

/** The risks that the user has confirmed once. */
export function createAckStore(file: string) {
  const table = tableIn(file, 'acked');
  return {
    has: (key: string): boolean => Object.hasOwn(table.read(), key),
    add: (key: string): void => table.set(key, Date.now()),
  };
}
