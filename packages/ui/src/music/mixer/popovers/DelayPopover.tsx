/*
 * Shows the delay insert of a strip in milliseconds and stores edits in samples. The number is
 * worked out from the mirrored row on each render, so no local copy has to be kept in step.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { DialogNumberField } from '../../dialogs/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { useRow } from '../../mirror/index.ts';
import { canEditProject } from '../../session/index.ts';
import { stripDelayCommand, stripDelayIn } from './strip-delay.ts';

const MOST_MS = 1000;

/** How much later than the others a strip sounds. */
export function DelayPopover({ project, strip, titleId }: { project: ProjectClient; strip: string; titleId: string }) {
  const row = useRow(project.mirror, 'strips', strip);
  const name = useRow(project.mirror, 'tracks', strip)?.name ?? row?.name ?? strip;
  const sampleRate = useRow(project.mirror, 'project', PROJECT_ROW)?.metadata.sampleRate ?? 48_000;
  if (!row) return null;
  const node = stripDelayIn(row.inserts ?? [])?.node;
  const samples = node?.type === 'delay' ? node.samples : 0;
  const set = (ms: number) => {
    // The node holds samples, so the time is rounded to the nearest one: 10 ms at 48,000 Hz
    // becomes 480. Without a command nothing is committed.
    const command = stripDelayCommand(row, Math.round((ms * sampleRate) / 1000));
    if (command) void commitEdit([command], tx('延后'));
  };
  // Rounding before the last division by 100 keeps two decimals: 100 samples at 48,000 Hz give
  // 208, shown as 2.08 ms.
  return (
    <>
      <h3 id={titleId}>
        {tx('延后')} · {name}
      </h3>
      <DialogNumberField
        f="delay"
        label={tx('比别的晚')}
        unit="ms"
        value={Math.round((samples * 100_000) / sampleRate) / 100}
        min={0}
        max={MOST_MS}
        step={0.1}
        disabled={!canEditProject()}
        onChange={(ms) => set(ms ?? 0)}
      />
      <p className="mu-mx-note">{tx('录音比别的早到时，用它对齐；0 是不延后。')}</p>
    </>
  );
}
