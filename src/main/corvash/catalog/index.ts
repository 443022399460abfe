// The shells as plain data, and what is known of their versions. Only this and the adapters name a shell.
import type { ShellId } from '@lumivane/core/channels';
import { ANTIGRAVITY, CURSOR, DEEPSEEK } from './acp-shells.ts';
import type { ShellMeta } from './meta.ts';
import { CLAUDE, CODEX } from './native-shells.ts';
import { type CompatEntry, type CompatVerdict, cmpVersion, compatOf, compatStore } from './versions.ts';

export { ACK_AGY } from './acp-shells.ts';
export { MODEL_FLAGS, metaTexts, type OneClickSpec, OPT_KEYS, type ShellMeta } from './meta.ts';
export { type CompatEntry, type CompatVerdict, cmpVersion, compatOf, parseVersion } from './versions.ts';

export const BUILTIN_META: ShellMeta[] = [CLAUDE, CODEX, ANTIGRAVITY, DEEPSEEK, CURSOR];

/** Meant by records of the Agent Client Protocol that name no shell. */
export const LEGACY_ACP_ID = ANTIGRAVITY.id;

/** The unstable interfaces that the hub relies on, to be verified again with each upgrade. It uses no others. */
export const EXPERIMENTAL_USE = [
  {
    shell: CODEX.id,
    since: 'M8.3',
    needs: 'initialize.capabilities.experimentalApi',
    uses: [
      'turn/start.collaborationMode',
      'thread/settings/update',
      'thread/backgroundTerminals/list',
      'thread/backgroundTerminals/terminate',
    ],
    testedVersion: '0.171.0',
  },
];

export const metaOf = (id: ShellId, metas = BUILTIN_META): ShellMeta | undefined =>
  metas.find((meta) => meta.id === id);

export const compatEntryOf = (meta: ShellMeta): CompatEntry =>
  (BUILTIN_META.includes(meta) && compatStore.get(meta.id)) || meta.compat;

export function compat(id: ShellId, version: string, metas = BUILTIN_META): CompatVerdict {
  const meta = metaOf(id, metas);
  return compatOf(meta ? compatEntryOf(meta) : { depth: 2 }, version);
}

export type TransferCompat = 'tested' | 'untested' | 'unknown' | 'unsupported';

/** Whether a session file may be written for this version. */
export function transferCompat(id: ShellId, version?: string, metas = BUILTIN_META): TransferCompat {
  const meta = metaOf(id, metas);
  const tested = meta && compatEntryOf(meta).transferTested;
  if (!tested) return 'unsupported';
  if (!version) return 'unknown';
  return cmpVersion(version, tested) === 0 ? 'tested' : 'untested';
}
