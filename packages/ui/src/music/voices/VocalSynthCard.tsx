/*
 * Shows how the vocal tracks of a song turned out, from two sources. One is the report in the
 * produce panel's state, parsed by `readVocalSynth`. The other is a check that the user starts
 * here, which asks the engine about each vocal track and lives in this component's state until it
 * unmounts. Both end in the same figures, whose buttons select the notes concerned in the piano
 * roll.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import type { VoiceMetrics } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { useRow } from '../mirror/index.ts';
import { canRunMusicTools, runProjectTool, stageRequest, useMissingCapability } from '../session/index.ts';
import { currentRoll, showEditor, useArrangeView, usePianoRoll, useProducePanel } from '../state/index.ts';
import { IssueList } from './IssueList.tsx';
import { longNoteSpans, readVocalSynth, voiceQuality } from './synth-check.ts';

/**
 * Also decides which verdicts need no acceptance: one without an entry reads as having problems
 * left and can bring up the accept button. Adding a verdict here therefore hides that button for
 * it.
 */
const VERDICTS: Record<string, () => string> = {
  clean: () => tx('无需修改'),
  fixed: () => tx('改好了'),
};

/**
 * Takes a share between 0 and 1 and gives whole percent: 0.256 becomes 26.
 */
const percent = (share: number) => percentText(Math.round(share * 100));

/** Shows the notes in the piano roll, selected. */
function selectNotes(trackId: string, ids: readonly string[]): void {
  // Both stores have to point at the track before the editor opens, since the roll is later asked
  // to select only if it shows this track.
  useArrangeView.setState({ selTrack: trackId });
  usePianoRoll.setState({ rollTrack: trackId });
  showEditor('roll');
  // The roll is there once it has been drawn.
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      // Looked up only now, two frames later. By then the user may have gone to another track,
      // where these ids would mean nothing, so the selection is skipped.
      const roll = currentRoll();
      if (roll?.trackId === trackId) roll.select(ids);
    }),
  );
}

function Metrics({ trackId, title, metrics }: { trackId: string; title: string; metrics: VoiceMetrics }) {
  // The ratios give the shares shown as percent; the lists hold the note ids behind them, and an
  // empty list gets no button.
  const { longNotes, flatRatio, offsetRatio, flatNotes, offsetNotes } = metrics;
  return (
    <div data-track={trackId}>
      <strong>{title}</strong> <small>{tx('{n} 个长音', { n: longNotes })}</small>
      <p className="mu-dl-note">
        {tx('过平长音')} {percent(flatRatio)} · {tx('音高偏离')} {percent(offsetRatio)}
      </p>
      {flatNotes.length > 0 && (
        <button type="button" className="btn s sm" onClick={() => selectNotes(trackId, flatNotes)}>
          {tx('选中过平的音')}
        </button>
      )}
      {offsetNotes.length > 0 && (
        <button type="button" className="btn s sm" onClick={() => selectNotes(trackId, offsetNotes)}>
          {tx('选中偏离的音')}
        </button>
      )}
    </div>
  );
}

/** How the synthesised voices of a song came out. */
export function VocalSynthCard({ project }: { project: ProjectClient }) {
  const report = readVocalSynth(useProducePanel((panel) => panel.orch));
  // Until the project row is there, the order is empty and the card stays away.
  const order = useRow(project.mirror, 'project', '_')?.trackOrder ?? [];
  // Null means that the engine can sing; otherwise this is the reason to show, and the button for
  // a check of one's own is left out.
  const missing = useMissingCapability('singing');
  const [own, setOwn] = useState<(VoiceMetrics & { trackId: string })[]>([]);
  const [busy, setBusy] = useState(false);
  const voices = order.filter((id) => project.mirror.getRow('tracks', id)?.kind === 'vocal');
  // Has to stay below the hooks, which React needs in the same order on each render, also when the
  // first vocal track appears.
  if (voices.length === 0) return null;
  // A report can outlive a track, in which case the id stands in for the name.
  const nameOf = (id: string) => project.mirror.getRow('tracks', id)?.name ?? id;
  // Asks for one track after the other and shows the findings together at the end. Until then the
  // former ones stay on screen.
  const listen = async () => {
    setBusy(true);
    const found: typeof own = [];
    for (const trackId of voices) {
      const reply = await runProjectTool('tessik_list_blobs', { trackId, every: 1 });
      // The note spans and the version are read after the reply has come in, not when the request
      // went out. A track without a usable answer yields nothing and is passed over.
      const quality = voiceQuality(trackId, reply, longNoteSpans(project, trackId), project.version);
      if (quality) found.push(quality);
    }
    setOwn(found);
    setBusy(false);
  };
  // Failed export checks are turned into issues, as warnings or errors depending on `warn`. The
  // accept button needs a conclusion that has no entry in `VERDICTS` and wasn't reached by a
  // human, so it doesn't ask a person to confirm twice.
  return (
    <section className="mu-br-card" data-sec="vocal-synth">
      <h3>{tx('歌声检查')}</h3>
      {missing !== null && <p className="mu-dl-note">{tx('{why}，没有歌声可检查。', { why: missing })}</p>}
      {report && (
        <>
          <p>
            {report.conclusion && (VERDICTS[report.conclusion.verdict]?.() ?? tx('还有问题'))}{' '}
            {tx('听诊 {a} 次 · 调教 {b} 次', { a: report.diagnoses, b: report.edits })}
          </p>
          {report.conclusion?.note && <p className="mu-dl-note">{report.conclusion.note}</p>}
          {report.quality.map(({ trackId, metrics, warnings }) => (
            <div key={trackId}>
              <Metrics trackId={trackId} title={`${tx('听诊')} · ${nameOf(trackId)}`} metrics={metrics} />
              <IssueList issues={warnings} />
            </div>
          ))}
          {report.items.some(({ ok }) => !ok) && <h4>{tx('出口检查')}</h4>}
          <IssueList
            issues={report.items
              .filter(({ ok }) => !ok)
              .map(({ warn, ok: _, ...item }) => ({ ...item, severity: warn ? 'warn' : 'error' }))}
          />
          {report.renderWarnings.length > 0 && <h4>{tx('渲染警告')}</h4>}
          <IssueList issues={report.renderWarnings} />
          {report.conclusion && !VERDICTS[report.conclusion.verdict] && report.conclusion.by !== 'human' && (
            <button
              type="button"
              className="btn s sm"
              disabled={!canRunMusicTools()}
              onClick={() => void stageRequest({ action: 'arbitrate', decision: 'accept' })}
            >
              {tx('确认接受')}
            </button>
          )}
        </>
      )}
      {own.map((quality) => (
        <Metrics
          key={quality.trackId}
          trackId={quality.trackId}
          title={`${tx('我的听诊')} · ${nameOf(quality.trackId)}`}
          metrics={quality}
        />
      ))}
      {missing === null && (
        <button type="button" className="btn s sm" disabled={busy || !canRunMusicTools()} onClick={() => void listen()}>
          {busy ? tx('正在听…') : tx('我的听诊')}
        </button>
      )}
    </section>
  );
}
