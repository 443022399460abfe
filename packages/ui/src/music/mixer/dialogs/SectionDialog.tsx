import { tx } from '@lumivane/core/i18n';
import type { SectionRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { DialogSelectField, MusicDialog, ToolProgress, useToolRun } from '../../dialogs/index.ts';
import { useTable } from '../../mirror/index.ts';
import { canRunMusicTools } from '../../session/index.ts';
import { closeMixDialog } from '../../state/index.ts';
import { useStripList } from '../model/index.ts';
import { readMixProbe, readMixQuality } from './readers.ts';

interface Probe {
  loudness?: number;
  truePeak?: number;
  range?: number;
  trackTelemetry?: Record<string, { name?: string; loudness?: number; relativeToMixLu?: number; truePeak?: number }>;
}

const shown = (value: number | null | undefined, unit: string) =>
  typeof value === 'number' && Number.isFinite(value) ? `${value.toFixed(1).replace('-', '−')} ${unit}` : '—';

function Findings({ project, reply }: { project: ProjectClient; reply: Probe }) {
  const strips = useStripList(project);
  const nameOf = (id: string) => strips.find((strip) => strip.id === id)?.name ?? id;
  const probe = readMixProbe(reply);
  const quality = readMixQuality(reply);
  const clipped = quality?.clipping ?? 0;
  const facts: [label: string, value: string, bad?: boolean][] = [
    [tx('响度'), shown(reply.loudness, 'LUFS')],
    [tx('真峰值'), shown(reply.truePeak, 'dBTP'), (reply.truePeak ?? -1) > 0],
    [tx('响度范围'), shown(reply.range, 'LU')],
    [tx('过载的采样'), String(clipped), clipped > 0],
    ...(probe?.vocalRelLu == null ? [] : [[tx('人声相对整体'), shown(probe.vocalRelLu, 'LU')] as [string, string]]),
    ...(probe?.reverbByBus ?? []).map(({ bus, lu }): [string, string] => [nameOf(bus), shown(lu, 'LU')]),
  ];
  return (
    <>
      <dl className="mu-mx-facts">
        {facts.map(([label, value, bad]) => (
          <div key={label} className={bad ? 'bad' : undefined}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <table className="mu-mx-table">
        <thead>
          <tr>
            <th>{tx('轨道')}</th>
            <th>{tx('响度')}</th>
            <th>{tx('相对整体')}</th>
            <th>{tx('真峰值')}</th>
          </tr>
        </thead>
        <tbody>
          {Object.entries(reply.trackTelemetry ?? {}).map(([id, track]) => (
            <tr key={id}>
              <th>{track.name ?? id}</th>
              <td>{shown(track.loudness, 'LUFS')}</td>
              <td>{shown(track.relativeToMixLu, 'LU')}</td>
              <td>{shown(track.truePeak, 'dBTP')}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </>
  );
}

const WHOLE = '';
const nameOf = ({ type, startBar, endBar }: SectionRow) => `${type} ${startBar}–${endBar}`;

/** Measures the mix of the whole song or of a section. */
export function SectionDialog({
  project,
  target,
  label,
}: {
  project: ProjectClient;
  target: string | null;
  label: string;
}) {
  const sections = useTable(project.mirror, 'sections');
  const [chosen, setChosen] = useState(target ?? WHOLE);
  const [reply, setReply] = useState<Probe | null>(null);
  const { run, cancel, progress } = useToolRun<Probe>('tessik_bounce_and_probe');
  const section = sections.find(({ id }) => id === chosen);
  const listen = async () => {
    const bars = section && { startBar: section.startBar, endBar: section.endBar };
    const heard = await run({ ...bars });
    if (heard) setReply(heard);
  };
  return (
    <MusicDialog
      name="section"
      title={`${tx('混音检查')} · ${section ? nameOf(section) : label}`}
      onClose={() => {
        cancel();
        closeMixDialog();
      }}
      foot={
        progress === null ? (
          <button type="button" className="btn p" disabled={!canRunMusicTools()} onClick={() => void listen()}>
            {tx('听一遍')}
          </button>
        ) : (
          <button type="button" className="btn s" onClick={cancel}>
            {tx('取消')}
          </button>
        )
      }
    >
      <DialogSelectField
        f="target"
        label={tx('范围')}
        value={chosen}
        options={[[WHOLE, tx('整首歌')], ...sections.map((one) => [one.id, nameOf(one)] as const)]}
        disabled={progress !== null}
        onChange={setChosen}
      />
      <ToolProgress progress={progress} />
      {reply && <Findings project={project} reply={reply} />}
    </MusicDialog>
  );
}
