import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW, type SectionRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { DialogNumberField, DialogSelectField, MusicDialog, ToolProgress, useToolRun } from '../../dialogs/index.ts';
import { useRow, useTable } from '../../mirror/index.ts';
import { canRunMusicTools, useMissingCapability } from '../../session/index.ts';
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
      {clipped > 0 && <p className="mu-mx-note">{tx('有 {n} 个采样削波：把总线音量调低一点。', { n: clipped })}</p>}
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
const BARS = 'bars';
const nameOf = ({ type, startBar, endBar }: SectionRow) => `${type} ${startBar}–${endBar}`;

interface SectionDialogProps {
  project: ProjectClient;
  /** A section; the whole song without one. */
  target?: string | null;
  onClose: () => void;
}

/** Renders the song, or a stretch of it, and tells how loud everything is in it. */
export function SectionDialog({ project, target, onClose }: SectionDialogProps) {
  const sections = useTable(project.mirror, 'sections');
  const totalBars = useRow(project.mirror, 'project', PROJECT_ROW)?.timelineMap.totalBars ?? 1;
  const missing = useMissingCapability('probe');
  const [chosen, setChosen] = useState(target ?? WHOLE);
  const [bars, setBars] = useState({ startBar: 1, endBar: totalBars });
  const [reply, setReply] = useState<Probe | null>(null);
  const { run, cancel, progress, failure } = useToolRun<Probe>('tessik_bounce_and_probe');
  const section = sections.find(({ id }) => id === chosen);
  const listen = async () => {
    const { startBar, endBar } = section ?? bars;
    const heard = await run(chosen === WHOLE ? {} : { startBar, endBar: Math.max(startBar, endBar) });
    if (heard) setReply(heard);
  };
  const barField = (field: 'startBar' | 'endBar', label: string) => (
    <DialogNumberField
      label={label}
      value={bars[field]}
      min={1}
      max={totalBars}
      disabled={progress !== null}
      onChange={(bar) => setBars({ ...bars, [field]: Math.round(bar ?? 1) })}
    />
  );
  return (
    <MusicDialog
      name="section"
      title={tx('测量响度')}
      onClose={() => {
        cancel();
        onClose();
      }}
      foot={
        progress === null ? (
          <button
            type="button"
            className="btn p"
            disabled={!canRunMusicTools() || missing !== null}
            title={missing ?? undefined}
            onClick={() => void listen()}
          >
            {tx('测量')}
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
        options={[
          [WHOLE, tx('整首歌')],
          ...sections.map((one) => [one.id, nameOf(one)] as const),
          [BARS, tx('一段小节')],
        ]}
        disabled={progress !== null}
        onChange={setChosen}
      />
      {chosen === BARS && (
        <>
          {barField('startBar', tx('从小节'))}
          {barField('endBar', tx('到小节'))}
        </>
      )}
      <ToolProgress progress={progress} failure={failure} />
      {reply && <Findings project={project} reply={reply} />}
    </MusicDialog>
  );
}
