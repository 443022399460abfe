// A project's own configuration can make a shell run code as it starts, so the user must have trusted it as it is now.
import { isDeepStrictEqual } from 'node:util';
import type { ShellId } from '@lumivane/core/channels';
import { isRecord, type JsonRecord } from '@lumivane/core/formats';
import { checkPrograms } from '../../project-programs/index.ts';
import { readForChange, readRecord, writeRecord } from '../../records/index.ts';
import { realOf } from '../../workspace/index.ts';
import { metaOf } from '../catalog/index.ts';
import { readProjectConfig, scanProjectConfig } from './project-config.ts';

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

  /** Up to now a fingerprint stood alone. */
  function storedFor(key: string): JsonRecord {
    const stored = table.read()[key];
    return isRecord(stored) ? stored : { fingerprint: stored };
  }

  async function look(root: string, shell: ShellId) {
    const key = keyOf(root, shell);
    const stored = storedFor(key);
    const { fingerprint, commands } = readProjectConfig(root, scan(root, shell));
    const { changed, record } = await checkPrograms(realOf(root), commands, stored.programs);
    const isSame = fingerprint !== null && stored.fingerprint === fingerprint;
    return { key, stored, isSame, changed, now: { fingerprint, programs: record } };
  }

  return {
    /** What the shell would load: relative paths in the root, absolute ones above it. */
    scan,

    /** Whether the user has trusted the configuration, and the programs that it runs, as they are now. */
    async has(root: string, shell: ShellId): Promise<boolean> {
      const { key, stored, isSame, changed, now } = await look(root, shell);
      const isTrusted = isSame && changed.length === 0;
      if (isTrusted && !isDeepStrictEqual(stored, now)) table.set(key, now);
      return isTrusted;
    },

    /** The programs that have changed where the configuration itself has not. */
    async changedPrograms(root: string, shell: ShellId): Promise<string[]> {
      const { isSame, changed } = await look(root, shell);
      return isSame ? changed : [];
    },

    async add(root: string, shell: ShellId): Promise<void> {
      const { key, now } = await look(root, shell);
      table.set(key, now);
    },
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
