/*
 * Shows the outcome of the last master export: measured levels per file, warnings drawn from them,
 * and the credits for diffusion models and samples. The report is read from the deliver view's
 * store, and nothing is drawn until there is one. The warnings also depend on the current settings
 * and preset, so they can change while the report stays the same. One button closes the loop by
 * changing a setting and exporting again.
 */
import { decimalText, tx } from '@lumivane/core/i18n';
import { DELIVERY_PRESETS, type DeliveryReport } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { TriangleAlert } from 'lucide-react';
import { ExportPathLine } from '../dialogs/index.ts';
import { useTable } from '../mirror/index.ts';
import { canRunMusicTools } from '../session/index.ts';
import { setDelivery, useDeliverView } from '../state/index.ts';
import { type DiffusionCredits, useDiffusionRecord } from './diffusion.ts';
import { deliverMaster, deliveryMarker } from './master.ts';

/**
 * Splits at both kinds of slash, so C:\songs\kick.wav and songs/kick.wav both give kick.wav.
 */
const lastOf = (path: string) => path.split(/[/\\]/).at(-1) ?? path;

/** The recordings whose rights somebody has to look at before the song is released. */
export function SampleSourcesReview({ report }: { report: DeliveryReport }) {
  // A report without credits ends up with no samples and so draws nothing.
  const { samples, needsReview = 0 } = report.credits?.samples ?? {};
  if (!Array.isArray(samples) || samples.length === 0) return null;
  return (
    <section data-sec="samples">
      <h3>
        {tx('采样来源')}{' '}
        {needsReview > 0 && <span className="mu-dl-warn">{tx('{n} 条要核对', { n: needsReview })}</span>}
      </h3>
      <ul className="mu-dl-list">
        {samples.map(({ path, trackId, origin }) => (
          <li key={`${path} ${trackId}`}>
            <span title={path}>{path ? lastOf(path) : trackId}</span>
            <em>{origin?.license ?? ''}</em>
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Functions, so that the text is looked up at drawing time and not when the module loads.
 */
const STAGES: Record<string, () => string> = {
  vocal_synth: () => tx('歌声合成'),
  voice_conversion: () => tx('换声线'),
  separation: () => tx('源分离'),
};

/** Says what of an export a diffusion model has made. */
export function DiffusionTag({ project, d: given }: { project: ProjectClient; d?: DiffusionCredits }) {
  // The record is the fallback: credits passed in as a prop win over it.
  const recorded = useDiffusionRecord(({ d }) => d);
  // The result is dropped on purpose. The names below are read straight from the mirror, and
  // without this hook a renamed track would not draw the tag again.
  useTable(project.mirror, 'tracks');
  const credits = given ?? recorded;
  if (!credits) return null;
  const entries = credits.tracks.map(({ trackId, stages }) => {
    const name = project.mirror.getRow('tracks', trackId)?.name ?? trackId;
    // The set merges repeated stages, so a track with vocal_synth twice shows the label once. A
    // stage without a label appears under its raw key.
    const labels = new Set(stages.map(({ stage }) => STAGES[stage]?.() ?? stage));
    return name + tx('：') + [...labels].join(tx('、'));
  });
  return (
    <p className="mu-dl-diffusion">
      <span className="mu-dl-warn">{tx('含扩散')}</span> {entries.join(tx('；'))}
    </p>
  );
}

/**
 * An undefined level is reported as no sound, while 0 is a real level and is printed.
 */
const level = (value: number | undefined, unit: string) =>
  value === undefined ? tx('没有声音') : `${decimalText(value, 1, { exact: true })} ${unit}`;

function Checks({ report }: { report: DeliveryReport }) {
  const { settings, exporting } = useDeliverView();
  const preset = DELIVERY_PRESETS.find(({ id }) => id === settings.preset);
  const target = settings.targetLufs ?? preset?.loudness.targetLufs;
  // The ceiling in the report goes first, so a later edit of the setting does not change the
  // verdict on a finished export. A limit of 0 counts, since only null and undefined fall through.
  const ceiling = report.maxTruePeak ?? settings.truePeak ?? preset?.loudness.maxTruePeakDbtp;
  // The highest peak of all files decides: with a ceiling of -1, peaks of -1.4 and -0.6 give -0.6,
  // which is too loud. Without files or peaks it is -Infinity, which is never above the ceiling.
  const loudest = Math.max(...(report.files ?? []).map(({ truePeak }) => truePeak ?? -Infinity));
  // Takes the first file that has a loudness; the others are not compared with the target.
  const [loudness] = (report.files ?? []).flatMap((file) => file.loudness ?? []);
  const isTooLoud = ceiling !== undefined && loudest > ceiling;
  // A miss of exactly 1 LU is still accepted: for a target of -14, a loudness of -14.8 passes and
  // -16.2 is reported as 2.2 off. A report with heldBy set skips this line, as the peak limit
  // already explains the miss.
  const warnings = [
    report.clips && tx('有削波：把总线音量调低，或选“静态增益”。'),
    isTooLoud && tx('真峰值超过了上限。'),
    report.heldBy === 'truePeak' && tx('再响真峰值就超过上限了，所以没有到目标响度。'),
    target !== undefined &&
      loudness !== undefined &&
      !report.heldBy &&
      Math.abs(loudness - target) > 1 &&
      tx('离响度目标差 {n} LU；要调到目标，选“静态增益”。', {
        n: decimalText(Math.abs(loudness - target), 1, { exact: true }),
      }),
  ].filter((one): one is string => typeof one === 'string');
  if (warnings.length === 0) return null;
  // deliverMaster takes no arguments, so the new setting has to be stored before it is called.
  // Once normalize is 'gain', the button's own condition no longer holds and it goes away.
  const again = () => {
    setDelivery({ normalize: 'gain' });
    void deliverMaster();
  };
  return (
    <>
      <ul className="mu-dl-checks">
        {warnings.map((text) => (
          <li key={text}>
            <TriangleAlert size={14} aria-hidden /> {text}
          </li>
        ))}
      </ul>
      {(report.clips || isTooLoud) && settings.normalize === 'off' && (
        <button
          type="button"
          className="btn s mu-dl-again"
          data-act="lower-and-export"
          disabled={exporting || !canRunMusicTools()}
          onClick={again}
        >
          {tx('整体调低，再导出一次')}
        </button>
      )}
    </>
  );
}

/** What became of the last export. */
export function MasterReport({ project }: { project: ProjectClient }) {
  const report = useDeliverView((view) => view.report);
  // Compared with a fresh marker on each render; when they differ, a note says that the song or
  // settings have changed, and the old report stays visible.
  const marker = useDeliverView((view) => view.marker);
  const creditsPath = useDeliverView((view) => view.creditsPath);
  if (!report) return null;
  return (
    <section data-sec="report" className="mu-dl-report">
      <h3>{tx('质检')}</h3>
      {marker !== deliveryMarker() && <p className="mu-dl-note">{tx('在这之后，歌或设置又改过。')}</p>}
      {report.files?.map(({ path, format, loudness, truePeak }) => (
        <div key={path} data-file={format}>
          <ExportPathLine path={path} />
          <small>{tx('响度 {l} · 真峰值 {p}', { l: level(loudness, 'LUFS'), p: level(truePeak, 'dBTP') })}</small>
        </div>
      ))}
      <Checks report={report} />
      <DiffusionTag project={project} />
      <SampleSourcesReview report={report} />
      {creditsPath && <ExportPathLine path={creditsPath} />}
    </section>
  );
}
