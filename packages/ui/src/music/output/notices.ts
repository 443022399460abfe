import { fromEnglish, tx } from '@lumivane/core/i18n';

export interface OutputDevice {
  id: string;
  name: string;
}

/** What the engine says when outputs come, go or change. */
export interface OutputReport {
  all?: OutputDevice[];
  removed?: OutputDevice[];
  added?: OutputDevice[];
  /** The output that went away, and the one that the system plays on instead. */
  lost?: string;
  rerouted?: string;
  switched?: { to?: { deviceName?: string }; reason?: string; fallback?: boolean };
  switchFailed?: { running?: boolean; error: string };
  recordingLatencyShifted?: boolean;
}

export interface OutputNotices {
  devices: OutputDevice[] | null;
  toasts: string[];
  /** Only worth telling if no switch follows. */
  deferred: string | null;
  settles: boolean;
  refresh: true;
}

function listAfter({ all, removed = [], added = [] }: OutputReport, before: readonly OutputDevice[] | null) {
  if (all) return all;
  if (!before) return null;
  const rest = before.filter(({ id }) => !removed.some((gone) => gone.id === id));
  return [...rest, ...added.filter(({ id }) => !rest.some((known) => known.id === id))];
}

/** What the user is told of a report, and the outputs that there are now. */
export function outputDeviceNotices(report: OutputReport, before: readonly OutputDevice[] | null): OutputNotices {
  const { all = [], removed = [], added = [], lost, rerouted, switched, switchFailed } = report;
  const known = [...(before ?? []), ...removed, ...all, ...added];
  const nameOf = (wanted: string) => known.find(({ id }) => id === wanted)?.name ?? wanted;
  const settles = switched !== undefined || switchFailed !== undefined;
  const toasts: string[] = [];
  if (rerouted !== undefined) toasts.push(tx('系统默认输出换成了「{name}」，已跟过去', { name: nameOf(rerouted) }));
  const name = switched?.to?.deviceName ?? '';
  if (switched?.reason === 'recover') toasts.push(tx('输出设备回来了，已恢复到「{name}」', { name }));
  else if (switched?.fallback) toasts.push(tx('已退回系统默认输出「{name}」', { name }));
  if (switchFailed) {
    const { running } = switchFailed;
    const error = fromEnglish(switchFailed.error);
    toasts.push(
      running
        ? tx('换输出设备没成功（{error}），还在原来的设备上', { error })
        : tx('输出设备停了（{error}），设备回来时会自动重开', { error }),
    );
  }
  if (report.recordingLatencyShifted) toasts.push(tx('录音途中输出设备换了，这一遍的延迟补偿不准，可以重录'));
  const deferred =
    lost === undefined || settles ? null : tx('输出设备「{name}」没了，换到系统默认', { name: nameOf(lost) });
  return { devices: listAfter(report, before), toasts, deferred, settles, refresh: true };
}
