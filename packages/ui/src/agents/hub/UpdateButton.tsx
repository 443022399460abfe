/*
 * Draws one shell's update button from two parts of the updates store: the overview row, which
 * decides whether one press can update it, and the running state of its check or job. Label and
 * action are chosen as a pair on each render, so the text shown tells what a press does.
 */
import type { ShellInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { LoaderCircle } from 'lucide-react';
import { checkUpdate, isActive, runUpdate, showFallback, useUpdates } from './updates.ts';

/** The first press looks for a newer version, the second installs it. It keeps the keyboard's focus throughout. */
export function UpdateButton({ info: { id, state, version } }: { info: ShellInfo }) {
  const row = useUpdates(({ overview }) => overview?.shells.find((shell) => shell.id === id));
  const { asking, job, ...update } = useUpdates(({ byShell }) => byShell[id]) ?? {};
  if (!row || state === 'missing') return null;
  // An answer counts only for the version it was asked about. Checked at 1.0 and later detected as
  // 1.1, the shell is offered a check again.
  const latest = update.latest?.installed === version ? update.latest : undefined;
  const upToDate = latest?.upToDate && state === 'ok';
  const busy = asking !== undefined || isActive(job);

  function nextStep(): [label: string, run: () => unknown] {
    if (!row?.oneClick) return [tx('更新…'), () => showFallback(id)];
    // A failed check still leaves `latest` set, without a version in it, so the next press goes on
    // to the update.
    if (!isActive(job) && (!latest || upToDate)) return [tx('检查更新'), () => checkUpdate(id, version)];
    return [latest?.latest ? tx('更新到 {version}', { version: latest.latest }) : tx('更新'), () => runUpdate(id)];
  }
  const [label, run] = nextStep();
  const note = latest && !busy && (upToDate ? tx('已是最新版本') : !latest.latest && tx('查不到最新版本'));
  return (
    <>
      <span className="hub-marks" aria-live="polite">
        {note}
      </span>
      <button type="button" className="btn s" title={row.command} aria-disabled={busy} onClick={() => busy || run()}>
        {busy && <LoaderCircle size={14} className="spin" aria-hidden />}
        {label}
      </button>
    </>
  );
}
