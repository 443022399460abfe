/*
 * The dialog has a tool measure a range of bars and shows the reply as a list of facts and a table
 * of tracks. `useToolRun` supplies the run, its progress and the cancelling; a non-null progress
 * marks a run under way. The last reply stays in state, and `Result` copes with any part of it
 * being absent.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { DialogNumberField, MusicDialog, ToolProgress, useToolRun } from '../dialogs/index.ts';
import { readMixProbe } from '../mixer/dialogs/index.ts';
import { canRunMusicTools, useMissingCapability } from '../session/index.ts';

interface ProbeReply {
  loudness?: number;
  range?: number;
  truePeak?: number;
  trackTelemetry?: Record<string, { name: string; loudness?: number; relativeToMixLu?: number | null }>;
  mixQuality?: { clipping?: { clippingSamples?: number } };
}

/**
 * Tests for the type and not for truth, because 0 is a real reading: 0 gives "0.0 LU", -14.26
 * gives "-14.3 LUFS", and null or undefined gives a dash.
 */
const level = (value: number | null | undefined, unit: string) =>
  typeof value === 'number' ? `${value.toFixed(1)} ${unit}` : '—';

function Result({ reply }: { reply: ProbeReply }) {
  const probe = readMixProbe(reply);
  // A reply without this count is treated as zero, so no warning is shown.
  const clipped = reply.mixQuality?.clipping?.clippingSamples ?? 0;
  const facts: [string, string][] = [
    [tx('响度'), level(reply.loudness, 'LUFS')],
    [tx('真峰值'), level(reply.truePeak, 'dBTP')],
    [tx('动态范围'), level(reply.range, 'LU')],
  ];
  // The loose comparison skips both null and undefined but lets 0 through. Unlike the three facts
  // above, this one is left out when absent and shows no dash.
  if (probe?.vocalRelLu != null) facts.push([tx('人声相对整混'), level(probe.vocalRelLu, 'LU')]);
  for (const { bus, lu } of probe?.reverbByBus ?? []) facts.push([tx('混响 {bus}', { bus }), level(lu, 'LU')]);
  const tracks = Object.entries(reply.trackTelemetry ?? {});
  return (
    <section data-sec="probe">
      <dl className="mu-probe-facts">
        {facts.map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      {clipped > 0 && <p className="mu-dl-warn">{tx('有 {n} 个采样削波：把总线音量调低一点。', { n: clipped })}</p>}
      <table className="mu-probe-tracks">
        <thead>
          <tr>
            <th>{tx('轨道')}</th>
            <th>{tx('响度')}</th>
            <th>{tx('相对整混')}</th>
          </tr>
        </thead>
        <tbody>
          {tracks.map(([id, { name, loudness, relativeToMixLu }]) => (
            <tr key={id}>
              <td>{name}</td>
              <td>{level(loudness, 'LUFS')}</td>
              <td>{level(relativeToMixLu, 'LU')}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </section>
  );
}

/** Renders the song, or a stretch of it, and tells how loud everything is in it. */
export function ProbeDialog({ project, onClose }: { project: ProjectClient; onClose: () => void }) {
  // Without a project row the song counts as one bar, and both fields are limited to bar 1.
  const totalBars = project.mirror.getRow('project', '_')?.timelineMap.totalBars ?? 1;
  const missing = useMissingCapability('probe');
  const [startBar, setStartBar] = useState(1);
  // Only the initial value follows the song. If its length changes while the dialog is open, the
  // field's limit moves but the chosen bar does not.
  const [endBar, setEndBar] = useState(totalBars);
  const [reply, setReply] = useState<ProbeReply | undefined>();
  const { run, progress, cancel } = useToolRun<ProbeReply>('tessik_bounce_and_probe');
  const measure = async () => {
    // The two fields are edited independently, so the end may lie before the start. It is then
    // raised to it: from 9 to 4 is sent as 9 to 9.
    const answer = await run({ startBar, endBar: Math.max(startBar, endBar) });
    // A run that brings no answer leaves the earlier result on screen.
    if (answer) setReply(answer);
  };
  // While a run is under way, the cancel button appears and the measure button is disabled, so
  // runs from this dialog don't overlap. The text in `missing` both blocks the button and explains
  // why, as its tooltip.
  const foot = (
    <>
      <ToolProgress progress={progress} />
      {progress !== null && (
        <button type="button" className="btn s" onClick={cancel}>
          {tx('取消')}
        </button>
      )}
      <button
        type="button"
        className="btn p"
        disabled={progress !== null || !canRunMusicTools() || missing !== null}
        title={missing ?? undefined}
        onClick={() => void measure()}
      >
        {tx('测量')}
      </button>
    </>
  );
  return (
    <MusicDialog title={tx('测量响度')} name="probe" onClose={onClose} foot={foot}>
      <DialogNumberField
        label={tx('从小节')}
        value={startBar}
        min={1}
        max={totalBars}
        onChange={(bar) => bar !== null && setStartBar(Math.round(bar))}
      />
      <DialogNumberField
        label={tx('到小节')}
        value={endBar}
        min={1}
        max={totalBars}
        onChange={(bar) => bar !== null && setEndBar(Math.round(bar))}
      />
      {reply && <Result reply={reply} />}
    </MusicDialog>
  );
}
