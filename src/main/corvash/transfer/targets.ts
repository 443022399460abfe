// Whether a chat may be moved at all, where to, and in which form.
import type {
  Blocked,
  CanTransfer,
  FallbackReason,
  ShellInfo,
  TargetOption,
  TransferReq,
} from '@lumivane/core/channels';
import { statOf } from '../../regular-files/index.ts';
import { capsOf, type ShellAdapter } from '../adapter/index.ts';
import { transferCompat } from '../catalog/index.ts';
import { isProjectRoot } from '../processes/index.ts';
import { isUsable } from '../turns/index.ts';
import { infoOf, type TransferDeps } from './deps.ts';

/** The target that stands for Revazez, which is no shell. */
export const ZAZEDUZ = 'zazeduz';

export type CanReq = Pick<TransferReq, 'root' | 'from' | 'readOnly'>;

/**
 * The first reason that applies wins. The project folder is looked at before the history, so a
 * chat without either reports `noCwd`.
 */
export function blocked({ root, from, readOnly }: CanReq): Blocked | undefined {
  if (readOnly) return 'readOnly';
  if (process.platform === 'linux' && (process.env.WSL_DISTRO_NAME || process.env.WSL_INTEROP)) return 'wsl';
  if (!isProjectRoot(root) || !statOf(root)?.isDirectory()) return 'noCwd';
  // Either a session or a non-empty record will do for a hub chat, as `readSource` can work from
  // the record alone.
  const hasHistory = 'zazeduz' in from ? from.zazeduz.transcript?.length : from.session || from.record?.length;
  return hasHistory ? undefined : 'noSession';
}

export const isTested = ({ meta }: ShellAdapter, version?: string): boolean =>
  transferCompat(meta.id, version, [meta]) === 'tested';

/**
 * Needs both the method and the native capability. `toSession` calls `injectHistory` without
 * checking for it, so its targets have to pass this first.
 */
export const canInject = (adapter: ShellAdapter, info: ShellInfo): boolean =>
  !!adapter.injectHistory && capsOf(adapter, info).injectHistory === 'native';

/** Why the shell must get text; nothing if it can take a session file. */
export function fallbackOf(adapter: ShellAdapter, info: ShellInfo): Exclude<FallbackReason, 'provider'> | undefined {
  const compat = transferCompat(adapter.meta.id, info.version, [adapter.meta]);
  // Comes before the other version cases: an unsupported version counts as having no writer at
  // all, while an unknown or merely untested one is reported as such.
  if (!canInject(adapter, info) || compat === 'unsupported') return 'noWriter';
  if (compat === 'tested') return undefined;
  return compat === 'unknown' ? 'versionUnknown' : 'version';
}

export async function can(deps: TransferDeps, request: CanReq): Promise<CanTransfer> {
  const reason = blocked(request);
  if (reason) return { ok: false, reason, targets: [] };
  const source = 'zazeduz' in request.from ? undefined : request.from.shell;

  async function optionOf(adapter: ShellAdapter): Promise<TargetOption> {
    const { id: shell, name } = adapter.meta;
    // A source from Revazez leaves `source` undefined, so no shell is refused as the same one.
    if (shell === source) return { shell, name, mode: 'portable', ok: false, reason: 'same' };
    const info = await infoOf(deps, shell);
    if (!isUsable(info)) return { shell, name, mode: 'portable', ok: false, reason: 'unavailable' };
    const fallback = fallbackOf(adapter, info);
    // A fallback only changes the mode; the target stays ok. `noWriter` is left out of the option,
    // so there the mode `portable` comes without a reason.
    return {
      ...{ shell, name, mode: fallback ? 'portable' : 'session', ok: true },
      ...(fallback && fallback !== 'noWriter' && { fallback }),
      ...(info.version && { version: info.version }),
    };
  }

  const targets = await Promise.all(deps.registry.list().map(optionOf));
  // Offered to hub chats only. It is ok without any check, so a hub chat that gets past `blocked`
  // has a target even if every shell is refused.
  if (source) targets.push({ shell: ZAZEDUZ, name: 'Revazez', mode: 'session', ok: true });
  return { ok: targets.some(({ ok }) => ok), targets };
}
